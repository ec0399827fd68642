// To put a folder's functions into the game's hands: include the folder's builtin_tables.h here and add its
// tables to the list. The order of this list means nothing, ids come from function_order.cpp.
#include "runner/registration/function_tables.h"

#include "audio/builtin_tables.h"
#include "builtins/builtin_tables.h"
#include "collision/builtin_tables.h"
#include "data/builtin_tables.h"
#include "debug/builtin_tables.h"
#include "files/builtin_tables.h"
#include "graphics/builtin_tables.h"
#include "input/builtin_tables.h"
#include "motion/builtin_tables.h"
#include "network/builtin_tables.h"
#include "object/builtin_tables.h"
#include "particle/builtin_tables.h"
#include "physics/builtin_tables.h"
#include "rollback/builtin_tables.h"
#include "room/builtin_tables.h"
#include "runner/builtin_tables.h"
#include "script/intrinsics/builtin_tables.h"
#include "sequence/builtin_tables.h"
#include "skeleton/builtin_tables.h"
#include "sprite/builtin_tables.h"
#include "system/builtin_tables.h"
#include "text/builtin_tables.h"
#include "vm/upcalls.h"

std::vector<BuiltinTable> Function_Tables() {
    return {
        // builtins
        Maths_Builtins(),
        Vector_Builtins(),
        Type_Builtins(),
        Random_Builtins(),
        String_Builtins(),
        Array_Builtins(),
        Date_Builtins(),
        Variable_Builtins(),
        Method_Builtins(),
        Geometry_Builtins(),
        // script
        Intrinsic_Builtins(),
        Script_Builtins(),
        Callstack_Builtins(),
        // data
        DsTable_Builtins(),
        DsList_Builtins(),
        DsMap_Builtins(),
        DsGrid_Builtins(),
        DsQueue_Builtins(),
        DsTextForm_Builtins(),
        Buffer_Builtins(),
        // files
        File_Builtins(),
        FileName_Builtins(),
        FileSearch_Builtins(),
        TextFile_Builtins(),
        BinaryFile_Builtins(),
        Ini_Builtins(),
        BufferFile_Builtins(),
        Json_Builtins(),
        SecureMap_Builtins(),
        Import_Builtins(),
        Highscore_Builtins(),
        // graphics
        GpuState_Builtins(),
        Matrix_Builtins(),
        Light_Builtins(),
        Texture_Builtins(),
        Surface_Builtins(),
        SurfaceBuffer_Builtins(),
        Draw_Builtins(),
        Colour_Builtins(),
        Shader_Builtins(),
        VertexFormat_Builtins(),
        VertexBuffer_Builtins(),
        VertexBytes_Builtins(),
        ImageSaving_Builtins(),
        // network
        BufferAsync_Builtins(),
        Http_Builtins(),
        Network_Builtins(),
        // audio
        Audio_Builtins(),
        // sprite
        Sprite_Builtins(),
        SpriteEditing_Builtins(),
        NineSlice_Builtins(),
        SpriteDrawing_Builtins(),
        Background_Builtins(),
        // text
        Font_Builtins(),
        Text_Builtins(),
        // object
        Instance_Builtins(),
        Object_Builtins(),
        Event_Builtins(),
        Timeline_Builtins(),
        TimeSource_Builtins(),
        // skeleton
        Skeleton_Builtins(),
        SkeletonDrawing_Builtins(),
        // collision
        Collision_Builtins(),
        // motion
        Path_Builtins(),
        Motion_Builtins(),
        Planning_Builtins(),
        // room
        LayerEffect_Builtins(),
        Room_Builtins(),
        Camera_Builtins(),
        Layer_Builtins(),
        LayerElement_Builtins(),
        Tilemap_Builtins(),
        // sequence
        Sequence_Builtins(),
        AnimCurve_Builtins(),
        LayerSequence_Builtins(),
        // input
        Keyboard_Builtins(),
        Mouse_Builtins(),
        Gamepad_Builtins(),
        Gesture_Builtins(),
        VirtualKey_Builtins(),
        InputPlayback_Builtins(),
        // physics
        Physics_Builtins(),
        Joint_Builtins(),
        Liquid_Builtins(),
        // particle
        Particle_Builtins(),
        // debug
        Debug_Builtins(),
        // system
        Dialog_Builtins(),
        Extension_Builtins(),
        Window_Builtins(),
        Display_Builtins(),
        Machine_Builtins(),
        Url_Builtins(),
        Digest_Builtins(),
        Service_Builtins(),
        Video_Builtins(),
        // rollback
        Rollback_Builtins(),
        // runner
        CommandLine_Builtins(),
        Asset_Builtins(),
        GameControl_Builtins(),
    };
}

const QuickForm* Function_FindQuickForm(BuiltinRoutine routine, int argumentCount) {
    for (QuickFormTable table :
         {Maths_QuickForms(), Vector_QuickForms(), Random_QuickForms(), Type_QuickForms(),
          String_QuickForms(), Array_QuickForms(), Variable_QuickForms(), DsList_QuickForms(),
          DsMap_QuickForms(), DsGrid_QuickForms(), Buffer_QuickForms(), DsQueue_QuickForms(),
          Geometry_QuickForms(), Colour_QuickForms()})
        for (const QuickForm& form : table)
            if (std::ssize(form.parameters) == argumentCount && form.routine == routine) return &form;
    return nullptr;
}
