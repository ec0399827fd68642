// The functions that this folder offers to game code.
#pragma once

#include "script/builtin_row.h"
#include "script/quick_forms.h"

BuiltinTable GpuState_Builtins(); // gpu_*, draw_flush, draw_texture_flush
BuiltinTable Draw_Builtins();     // shapes, the draw colour
BuiltinTable Colour_Builtins();   // arithmetic with colours
BuiltinTable Matrix_Builtins();
BuiltinTable Light_Builtins();
BuiltinTable Texture_Builtins();       // texture_*, texturegroup_*
BuiltinTable SurfaceBuffer_Builtins(); // buffer_get_surface, buffer_set_surface
BuiltinTable Surface_Builtins();       // surface_*, draw_surface*
BuiltinTable Shader_Builtins();        // with texture_set_stage
BuiltinTable VertexFormat_Builtins();
BuiltinTable VertexBuffer_Builtins();
BuiltinTable VertexBytes_Builtins(); // between vertex buffers and byte buffers
BuiltinTable ImageSaving_Builtins(); // screen_save*, gif_*

// Whether the functions that write and draw vertices, once registered, say what is wrong with their
// arguments.
void SetVertexWriterFunctions(bool validating);

QuickFormTable Colour_QuickForms();
