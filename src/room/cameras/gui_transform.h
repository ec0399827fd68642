// The GUI is drawn in units of its own, laid over the window whatever the room's views show. Here is where
// game code's wishes for these units are kept, and what follows from them.
#pragma once

#include <cstdint>
#include <optional>

#include "graphics/view/matrices.h"
#include "graphics/view/view.h"

struct GuiSettings {
    int32_t guiWidth = -1, guiHeight = -1; // below 1: as large as the application surface
    bool guiMaximise = false; // over the whole window, from its upper left corner, at the scales below
    std::optional<float> guiOffsetX, guiOffsetY;
    float guiScaleX = 1, guiScaleY = 1;
};
extern GuiSettings Gui; // after a change, call GUI_UpdateBounds while InGuiPass is set

struct GuiTransform {
    Matrix view;          // from units of the GUI to pixels around the middle of the window
    Matrix inverse;       // from pixels of the window to units of the GUI
    CullRectangle window; // in units of the GUI
};
GuiTransform GUI_ComputeTransform();
extern Matrix GUIInverseMatrix; // the last inverse, which finds the mouse in the GUI

void GUI_UpdateBounds(); // draws with the settings as they are now
