#include "runner/registration/argument_counts.h"

#include <unordered_map>

#include "runner/registration/function_tables.h"

namespace {

using CountsByName = std::unordered_map<std::string_view, ArgumentCounts>;

// What works although the tables say something else. Some take an argument more that they never look at.
const CountsByName OTHER_THAN_IN_THE_TABLES = {
    {"@@NewObject@@", {0, ANY_NUMBER}},
    {"@@NewProperty@@", {0, 2}},
    {"@@NewZVLArray@@", {0, ANY_NUMBER}},
    {"@@NewZVLObject@@", {0, ANY_NUMBER}},
    {"@@new@@", {1, ANY_NUMBER}},
    {"Wuzu_OpenURL_ext", {1, 2}},
    {"Wuzu_OpenURL_full", {1, 3}},
    {"array_get", {2, 3}},
    {"asset_add_tags", {2, 3}},
    {"asset_clear_tags", {1, 2}},
    {"asset_get_tags", {1, 2}},
    {"asset_has_any_tag", {2, 3}},
    {"asset_has_tags", {2, 3}},
    {"asset_remove_tags", {2, 3}},
    {"audio_free_play_queue", {1, 1}},
    {"audio_get_listener_info", {1, 1}},
    {"audio_play_in_sync_group", {2, 4}},
    {"camera_create_view", {4, 10}},
    {"debug_get_callstack", {0, 1}},
    {"display_reset", {1, 2}},
    {"display_set_gui_maximise", {0, 4}},
    {"display_set_gui_maximize", {0, 4}},
    {"draw_roundrect_color_ext", {9, 9}},
    {"draw_roundrect_colour_ext", {9, 9}},
    {"draw_roundrect_ext", {7, 7}},
    {"ds_grid_read", {2, 3}},
    {"ds_list_read", {2, 3}},
    {"ds_map_create", {0, 1}},
    {"ds_map_read", {2, 3}},
    {"ds_priority_read", {2, 3}},
    {"ds_queue_read", {2, 3}},
    {"ds_stack_read", {2, 3}},
    {"font_get_uvs", {1, 2}},
    {"game_get_speed", {1, 2}},
    {"gc_get_target_frame_time", {0, 1}},
    {"gif_add_surface", {3, 6}},
    {"gpu_get_tex_max_aniso", {0, 0}},
    {"gpu_get_tex_max_aniso_ext", {1, 1}},
    {"instance_create_depth", {4, 5}},
    {"instance_create_layer", {4, 5}},
    {"layer_create", {1, ANY_NUMBER}},
    {"layer_tile_exists", {1, 2}},
    {"matrix_stack_push", {0, 1}},
    {"mp_grid_to_ds_grid", {2, 2}},
    {"os_is_network_connected", {0, 1}},
    {"part_system_create_layer", {1, 2}},
    {"physics_particle_group_add_point", {2, 3}},
    {"physics_particle_group_box", {2, 3}},
    {"physics_particle_group_circle", {1, 2}},
    {"physics_particle_group_polygon", {0, 1}},
    {"place_empty", {2, 3}},
    {"rollback_define_mock_input", {2, 2}},
    {"rollback_display_events", {0, 1}},
    {"rollback_get_input", {0, 1}},
    {"rollback_join_game", {0, 1}},
    {"rollback_leave_game", {0, 1}},
    {"rollback_start_game", {1, 2}},
    {"shader_reset", {0, 1}},
    {"show_error", {1, 2}},
    {"skeleton_animation_get", {0, 1}},
    {"skeleton_animation_get_ext", {0, 1}},
    {"skeleton_attachment_get", {1, 2}},
    {"skeleton_skin_get", {0, 2}},
    {"skeleton_skin_set", {1, 2}},
    {"sprite_add", {6, 8}},
    {"sprite_create_from_surface", {9, 11}},
    {"sprite_replace", {7, 9}},
    {"url_get_domain", {0, 1}},
    {"url_open_ext", {1, 2}},
    {"url_open_full", {1, 3}},
};

CountsByName CollectCounts() {
    CountsByName counts = OTHER_THAN_IN_THE_TABLES;
    for (BuiltinTable table : Function_Tables())
        for (const BuiltinRow& row : table)
            if (row.argumentCount >= 0)
                counts.try_emplace(row.name, ArgumentCounts{row.argumentCount, row.argumentCount});
    return counts;
}

} // namespace

std::optional<ArgumentCounts> Function_ArgumentCounts(std::string_view name) {
    static const CountsByName counts = CollectCounts();
    const auto found = counts.find(name);
    return found == counts.end() ? std::nullopt : std::optional(found->second);
}
