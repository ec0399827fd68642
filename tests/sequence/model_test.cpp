// Curves, searches and parameter tracks, what is read from the data file, and all of it as game code sees it.
#include <gmock/gmock.h>

#include "room/live_room.h"
#include "sequence/model/parameter_tracks.h"
#include "sequence/sequence_game.h"
#include "sequence/sequence_loading.h"
#include "support/runtime_error.h"

namespace {

using packer::CurveShape;
using testing::HasSubstr;

packer::Curve Ramp(float from, float to, const char* name = "") {
    return {name, {{"y", {{0, from}, {1, to}}}}};
}

float RowAt(int track, float position, int row = 0) {
    float value = -99;
    Track_GetRowHolder(*Track_Get(track))->EvaluateRow(row, position, 60, value);
    return value;
}

TEST(Curves, EachShapeHasItsValues) {
    packer::GameBuilder game = SequenceGame();
    game.curves = {{"curve",
                    {{"line", {{0, 0}, {1, 10}}},
                     {"step", {{0, 0}, {1, 3}, {1, 4}}},
                     {"short", {{0.25, 1}, {0.5, 2}}, CurveShape(7)},
                     {"bezier", {{0, 0, 0, 0, 0.5, 0}, {1, 8, -0.5, 0}}, CurveShape::bezier, 2},
                     {"smooth", {{0, -5}, {0.5, -3}, {1, -5}}, CurveShape::smooth, 8},
                     {"single", {{0.5, 7}}},
                     {"too few", {{0.5, 7}}, CurveShape::smooth},
                     {"coarse", {{0, 1}, {1, 2}}, CurveShape::bezier, -4},
                     {"fine", {{0, 1}, {1, 2}}, CurveShape::bezier, INT32_MAX}}}};
    PlayedGame played(game);
    const struct {
        const char* channel;
        double x, value;
    } cases[] = {{"line", 0.25, 2.5},
                 {"line", -5, 0},
                 {"line", 7, 10},
                 {"step", 1, 3},
                 {"short", 0, 0},
                 {"short", 1, 4},
                 {"bezier", 0.296875, 1.25},
                 {"bezier", 0.5, 4},
                 {"smooth", 0, -5},
                 {"smooth", 0.5, -3},
                 {"single", 0, 7},
                 {"too few", 0, 0},
                 {"coarse", 0, 2},
                 {"fine", 1, 2}};
    for (const auto& one : cases)
        EXPECT_NEAR(
            Call("animcurve_channel_evaluate", {Call("animcurve_get_channel", {0, one.channel}), one.x}).real,
            one.value, 1e-4)
            << one.channel << " at " << one.x;

    CAnimCurveChannel& smooth = *AnimCurve_Get(0)->channels[4];
    EXPECT_EQ(smooth.CurrentSamples().size(), 17u);
    EXPECT_TRUE(std::ranges::is_sorted(smooth.CurrentSamples(), {}, &CurveSample::x));
    EXPECT_GT(smooth.Evaluate(0.4f), -3.4f + 0.05f); // rounder than the straight line
    EXPECT_NEAR(smooth.Evaluate(0.4f), smooth.Evaluate(0.6f), 1e-3);
}

TEST(Curves, GameCodeMakesEditsAndDestroysThem) {
    packer::GameBuilder game = SequenceGame();
    game.curves = {Ramp(0, 1, "ramp")};
    PlayedGame played(game);
    const Value curve = Call("animcurve_create"), channel = Call("animcurve_channel_new");
    const Value first = Call("animcurve_point_new"), last = Call("animcurve_point_new");
    Set(last, "posx", 1);
    Set(channel, "points", ArrayOf({first, last}));
    Set(curve, "channels", ArrayOf({channel}));
    for (const double value : {4, 8, 2}) { // every edit is seen, also one that a new name follows
        Set(last, "value", value);
        if (value == 8) Set(channel, "name", "y");
        EXPECT_EQ(Call("animcurve_channel_evaluate", {channel, 0.5}).real, value / 2);
    }
    EXPECT_EQ(Set(channel, "points", ArrayOf({first, "x"})),
              "Entry 1 in array passed to points property is not a point");
    Check({
        {"animcurve_channel_evaluate", {channel, 1}, "2"},
        {"animcurve_get_channel_index", {curve, "y"}, "0"},
        {"animcurve_get_channel", {curve, "x"}, "-1"},
        {"animcurve_get_channel", {9, 0}, "-1"},
        {"animcurve_get_channel",
         {1, 5},
         "error: animcurve_get_channel() - specified channel index out of range"},
        {"animcurve_channel_evaluate",
         {curve, 0},
         "error: animcurvechannel_evaluate() - first parameter is not valid animation curve channel"},
        {"animcurve_destroy", {0}, "error: animcurve_destroy() - can't delete a curve created in the IDE"},
        {"animcurve_exists", {curve}, "1"},
        {"animcurve_destroy", {curve}, "-1"},
        {"animcurve_exists", {curve}, "0"},
        {"animcurve_get", {1}, "error: animcurve_get() - specified curve not valid"},
        {"asset_get_index", {"ramp"}, "0"},
        {"asset_get_type", {"ramp"}, "12"},
    });
}

TEST(Keyframes, SearchesKnowWhereEachBeginsAndEnds) {
    PlayedGame played(
        SequenceGame({{.tracks = {{.keys = {{20, 5}, {0, 10}, {0, 3}, {30, 1, {}, {}, true}, {50, 10}}}}}}));
    const CKeyFrameStore& store = *Track_Get(0)->keyframes;
    ASSERT_EQ(store.GetKeyframeCount(), 4); // sorted, and one for each frame
    for (const auto& [position, index] :
         {std::pair{-1, -1}, {0, 0}, {10, -1}, {24, 1}, {49, 2}, {50, 3}, {60, 3}, {61, -1}})
        EXPECT_EQ(KeyframeStore_FindKeyAt(store, float(position), 60), index) << position;
    EXPECT_EQ(KeyframeStore_GetKeyLength(store, 2, 60), 19);

    const struct {
        int mode;
        HeadTravel travel;
        const char* passed;
    } cases[] = {{PLAY_ONCE, {5, 21}, "0-1 "},
                 {PLAY_ONCE, {10, 20}, "0-0 "},
                 {PLAY_ONCE, {21, 5, -1}, "1-0 "},
                 {PLAY_ONCE, {11, 19}, ""},
                 {PLAY_LOOP, {55, 5, 1, true}, "3-3 0-0 "},
                 {PLAY_BACK_AND_FORTH, {2, 2.3, 1, false, 0.5}, "0-0 0-0 "},
                 {7, {0, 60}, ""}};
    for (const auto& one : cases) {
        std::string passed;
        for (const auto& range : store.FindKeyframeRange(one.mode, 60, one.travel))
            if (range) passed += std::to_string(range->first) + "-" + std::to_string(range->last) + " ";
        EXPECT_EQ(passed, one.passed) << one.travel.from << " to " << one.travel.to;
    }
}

TEST(ParameterTracks, KeysAndCurvesBecomeValues) {
    packer::GameBuilder game = SequenceGame(
        {{.tracks = {
              {.keys = {{0, 1, {1, 10}}, {10, 5, {5, 20}}, {25, 1, {7}}}},
              {.keys = {{0, 1, {1}}, {10, 1, {5}}}, .interpolated = false},
              {.keys = {{10, 20, {}, "ramp"}, {.frame = 40, .stretch = true, .curve = Ramp(0, 21)}}},
              {TrackKind::colour, "", {{0, 1, {0xFF0000FF}}, {10, 1, {0x00FF0000}}}},
              {TrackKind::colour, "", {{.length = 10, .curve = Ramp(-255, 510)}}},
              {.link = 0},
              {.link = 7},
              {.link = 6},
          }}});
    game.curves = {Ramp(0, 100, "ramp")};
    PlayedGame played(game);
    const struct {
        int track, row;
        float position, value;
    } cases[] = {{0, 0, -3, 1},  {0, 0, 5, 3},   {0, 0, 14, 5},  {0, 0, 20, 6},  {0, 0, 99, 7},
                 {0, 1, 5, 15},  {0, 1, 99, 20}, {0, 2, 0, -99}, {1, 0, 9.5, 1}, {1, 0, 10, 5},
                 {2, 0, 15, 25}, {2, 1, 15, 25}, {2, 0, 50, 10}, {5, 0, 5, 3},   {6, 0, 0, -99}};
    for (const auto& one : cases)
        EXPECT_FLOAT_EQ(RowAt(one.track, one.position, one.row), one.value)
            << one.track << " at " << one.position;

    const auto colourAt = [](int track, float position) {
        uint32_t colour = 1;
        Track_GetRowHolder(*Track_Get(track))->EvaluateColour(position, 60, colour);
        return colour;
    };
    EXPECT_EQ(colourAt(3, 5), 0x7F7F007Fu);
    EXPECT_EQ(colourAt(4, 0), 0u);
    EXPECT_EQ(colourAt(4, 10), 0xFFFFFFFFu);

    float area = 0;
    Track_GetRowHolder(*Track_Get(0))->IntegrateRow(0, 5, 12, 60, area);
    EXPECT_FLOAT_EQ(area, 4 * 5 + 5 * 2);
    Track_GetRowHolder(*Track_Get(1))->IntegrateRow(0, 12, 14, 60, area); // all of it behind the last key
    EXPECT_FLOAT_EQ(area, 10);

    // Edits of a key, of a keyframe and of a curve's point all reach rows that were evaluated before.
    const Value keyframe = Get(StructOf(Track_Get(1)), "keyframes", 1);
    Set(Get(keyframe, "channels", 0), "value", 8);
    EXPECT_EQ(RowAt(1, 10), 8);
    Set(keyframe, "frame", 20);
    EXPECT_EQ(RowAt(1, 10), 1);
    Set(Get(Call("animcurve_get_channel", {0, 0}), "points", 1), "value", 200);
    EXPECT_EQ(RowAt(2, 15), 50);
    Set(Get(keyframe, "channels", 0), "curve", 0);
    EXPECT_EQ(RowAt(1, 21), 200);
    Set(Get(StructOf(Track_Get(0)), "keyframes", 1), "channels", Get(keyframe, "channels")); // now shared
    for (const int value : {3, 4}) {
        Set(Get(keyframe, "channels", 0), "value", value);
        EXPECT_EQ(RowAt(0, 10), value);
        EXPECT_EQ(RowAt(1, 20), value);
    }
}

packer::GameBuilder GameOfAllKeys() {
    return SequenceGame(
        {{.name = "all",
          .playback = Playback::loop,
          .tracks =
              {{TrackKind::graphic,
                "hero",
                {{2, 3, {}, "spr_block", true}},
                {Steady("position", {1, 2}), Steady("scale", {3})}},
               {TrackKind::text, "", {{.text = "hello", .wraps = true, .alignment = 0x102}}},
               {.kind = TrackKind::truth, .keys = {{0, 1, {1}}}, .visible = false, .curves = {Ramp(0, 1)}},
               {TrackKind::string, "", {{.text = "word"}}},
               {TrackKind::instance,
                "",
                {{0, 1, {}, "obj_double"}, {5, 1, {}, "obj_actor"}, {9, 1, {}, "obj_double"}}},
               Showing(TrackKind::sequence, "all", 0, 60),
               Grouping({}, TrackKind::clip)},
          .messages = {{59.9999f, {"end"}}, {59.9f, {"near", "by"}}}}});
}

TEST(SequenceFunctions, TellWhatTheFileHolds) {
    for (int launch = 0; launch < 2; ++launch) { // tracks are counted anew for each game
        PlayedGame played(GameOfAllKeys());
        const auto entry = [](int track, const char* name) {
            return Show(Call("ds_map_find_value", {Call("sequence_track_get_keyframe", {track, 0}), name}));
        };
        EXPECT_EQ(entry(0, "key") + entry(0, "length") + entry(0, "stretch") + entry(0, "sprite_index"),
                  "2310");
        EXPECT_EQ(entry(3, "text") + entry(3, "wrap") + entry(3, "alignmentV") + entry(3, "alignmentH"),
                  "'hello'112");
        EXPECT_EQ(entry(2, "value") + entry(2, "curve_index") + entry(4, "value") + entry(5, "value"),
                  "3-11'word'");
        const Value end = Get(Call("sequence_get", {"all"}), "messageEventKeyframes").array->items[1];
        EXPECT_EQ(Show(Get(end, "frame")) + Show(Get(end, "length")) +
                      Show(Get(Get(end, "channels", 0), "events")),
                  "600['end']");
        Check({
            {"sequence_get_tracks", {0}, "[8 7 6 5 4 3 0]"},
            {"sequence_track_get_tracks", {0}, "[2 1]"},
            {"sequence_track_get_name", {0}, "'hero'"},
            {"sequence_track_get_type", {8}, "8"},
            {"sequence_track_get_animcurves", {4}, "[0]"},
            {"sequence_track_get_numkeyframes", {6}, "3"},
            {"sequence_track_get_numkeyframes", {99}, "0"},
            {"sequence_track_get_name", {99}, "-1"},
            {"sequence_track_get_keyframe", {8, 0}, "-1"},
            {"sequence_get_objects", {"all"}, "[2 1]"},
            {"sequence_get_loopmode", {0}, "1"},
            {"sequence_length", {0, 12.9}, "-1"},
            {"sequence_get_length", {0}, "12"},
            {"sequence_fps", {0, -5}, "-1"},
            {"sequence_get_fps", {0}, "0"},
            {"sequence_get_name", {5}, "-1"},
            {"sequence_exists", {1}, "0"},
            {"asset_get_type", {"all"}, "11"},
            {"sequence_get", {"none"}, "error: sequence_get() - specified sequence not valid"},
            {"sequence_destroy",
             {0},
             "error: sequence_destroy() - can't delete a sequence created in the IDE"},
            {"sequence_track_new", {12}, "error: Unsupported track type"},
            {"sequence_track_new", {15}, "error: Unsupported track type"},
            {"sequence_keyframe_new", {8}, "error: Unsupported keyframe type"},
            {"sequence_keyframedata_new",
             {},
             "error: sequencekeyframedata_new() - requires a type parameter"},
            {"layer_sequence_create",
             {"Stage", 0, 0, 4},
             "error: layer_sequence_create() - couldn't find specified sequence\n"},
            {"layer_sequence_get_headdir", {999}, "1"},
            {"layer_sequence_is_paused", {999}, "-1"},
        });
    }
}

TEST(SequenceLoading, ARecordThatIsCutShortKeepsItsPlace) {
    PlayedGame played(SequenceGame());
    const std::vector<uint8_t> file = GameOfAllKeys().Pack();
    const size_t body =
        std::string_view(reinterpret_cast<const char*>(file.data()), file.size()).find("SEQN") + 8;
    const ByteReader whole(file, "file");
    const size_t length = whole.At(body - 4).ReadUInt32();
    testing::internal::CaptureStdout();
    for (size_t place = body + 12; place < body + length; place += 4) {
        std::vector<uint8_t> damaged = file;
        std::fill_n(&damaged[place], 4, 0x7F);
        const ByteReader reader(damaged, "file");
        Sequence_FreeAll();
        ASSERT_TRUE(Sequence_Load(reader.Range(body, length, "SEQN"), reader));
        const Value element = Play(0);
        {
            const ErrorSuppression objectsThatAreNotThere;
            SequenceInstances_Advance(Room_Current());
        }
        Call("layer_sequence_destroy", {element});
    }
    testing::internal::GetCapturedStdout();
}

TEST(SequenceLoading, TheGamesCurvesComeFirstWhateverTheOrderOfTheChunks) {
    PlayedGame played(SequenceGame());
    packer::GameBuilder game = GameOfAllKeys(); // one of its tracks has a curve
    game.curves = {Ramp(0, 1, "first"), Ramp(0, 1, "second")};
    const std::vector<uint8_t> file = game.Pack();
    const ByteReader reader(file, "file");
    const auto chunk = [&](const char* name) {
        const size_t body =
            std::string_view(reinterpret_cast<const char*>(file.data()), file.size()).find(name) + 8;
        return reader.Range(body, reader.At(body - 4).ReadUInt32(), name);
    };
    for (const bool curvesFirst : {true, false}) {
        Sequence_FreeAll();
        if (curvesFirst) AnimCurve_Load(chunk("ACRV"), reader);
        Sequence_Load(chunk("SEQN"), reader);
        if (!curvesFirst) AnimCurve_Load(chunk("ACRV"), reader);
        Check({{"animcurve_get_channel_index", {1, "y"}, "0"},
               {"asset_get_index", {"second"}, "1"},
               {"sequence_track_get_animcurves", {4}, "[2]"}});
    }
}

TEST(SequenceStructs, PropertiesConvertClampAndRefuse) {
    PlayedGame played(GameOfAllKeys());
    const Value element = Play(0), sequence = Call("sequence_create");
    played.Frames(3);
    const Value group = Call("sequence_track_new", {11}), clip = Call("sequence_track_new", {8});
    const Value real = Call("sequence_track_new", {3}), keyframe = Call("sequence_keyframe_new", {3});
    const auto key = [](int type) { return Call("sequence_keyframedata_new", {type}); };
    const Value colour = key(4), text = key(17), instance = StructOf(&InstanceOf(element));
    const Value node = Get(instance, "activeTracks", 4);
    const struct {
        Value holder;
        const char* property;
        Value written;
        const char* answer; // what is read afterwards, or the error
    } cases[] = {
        {sequence, "loopmode", 3, "0"},
        {sequence, "volume", -0.5, "0"},
        {sequence, "name", 12, "'12'"},
        {sequence, "tracks", 5, "[]"},
        {sequence, "tracks", ArrayOf({real, sequence}),
         "Entry 1 in array passed to tracks property is not a track"},
        {sequence, "momentKeyframes", ArrayOf({real}),
         "Invalid value found in keyframe array passed to keyframes property"},
        {real, "interpolation", 2, "0"},
        {real, "visible", false, "0"},
        {real, "type", 1, "Unable to set property"},
        {group, "keyframes", ArrayOf({keyframe}), "Track data is corrupted"},
        {group, "tracks", ArrayOf({group}),
         "Entry 0 in array passed to tracks property contains the track itself"},
        {clip, "mask", group, "Attempting to set mask track to an invalid value"},
        {keyframe, "channels", ArrayOf({real}),
         "Entry 0 in array passed to channels property is not an keyframe channel"},
        {colour, "color", ArrayOf({1, 1, 0, 0}), "[1 1 0 0]"},
        {colour, "colour", 0xFF00FF00, "[1 0 1 0]"},
        {colour, "color", ArrayOf({1}), "Invalid array passed to color property"},
        {colour, "curve", 7, "Invalid curve passed to curve property of keyframe channel"},
        {key(7), "sequence", 7, "Invalid sequence passed to sequence property of keyframe channel"},
        {key(15), "events", ArrayOf({"a", "b"}), "['a' 'b']"},
        {key(15), "events", ArrayOf({1}), "Entry 0 in array passed to events property is not a string"},
        {instance, "headPosition", 1000, "60"},
        {instance, "headDirection", -0.2, "-1"},
        {instance, "headDirection", 0, "-1"},
        {instance, "paused", 1, "Unable to set property"},
        {node, "coloradd", ArrayOf({0.125, 0.25, 0.5, 1}), "[1 0.125 0.25 0.5]"},
        {node, "frameSizeX", 10, "-1"},
        {node, "matrix", 1, "Invalid array passed to matrix property"},
        {node, "posx", 11, "11"},
    };
    for (const auto& one : cases) {
        const std::string error = Set(one.holder, one.property, one.written);
        EXPECT_EQ(error.empty() ? Show(Get(one.holder, one.property)) : error, one.answer) << one.property;
    }
    EXPECT_EQ(Show(Get(node, "matrix", 12)) + Show(Get(node, "spriteIndex")) + Show(Get(node, "instanceID")),
              "80-4");
    EXPECT_EQ(Set(sequence, "length", 1, 0), "trying to index a property which is not an array");
    EXPECT_EQ(Set(sequence, "tracks", real, 0),
              "Can't currently set an individual element of the tracks property");
    EXPECT_EQ(ErrorOf([&] { Get(sequence, "tracks", 2); }),
              "trying to access index 2 from an array with 0 elements");
    EXPECT_THAT(RValue_GetText(Call("string", {real})), HasSubstr("interpolation : 0"));

    Set(text, "alignmentV", 2);
    Set(text, "alignmentH", 511);
    EXPECT_EQ(static_cast<CTextTrackKey*>(text.object)->alignment, 767);
    Set(real, "name", "Image_Angle");
    EXPECT_EQ(Get(real, "subType").real, PARAMETER_ROTATION);
    for (const Value& holder : {sequence, group}) { // only the tracks of a sequence are turned round
        Set(holder, "tracks", ArrayOf({real, clip}));
        EXPECT_EQ(Get(holder, "tracks", 0).object, holder.object == group.object ? real.object : clip.object);
    }
}

} // namespace
