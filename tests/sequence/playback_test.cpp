// Sequences that play: their heads, nodes, events, sounds and instances, and the sprites that carry one.
#include <set>

#include <gmock/gmock.h>

#include "audio/emitters.h"
#include "audio/voices.h"
#include "object/instance.h"
#include "sequence/sequence_game.h"
#include "support/fake_sound.h"
#include "support/wave_file.h"

namespace {

using packer::SequenceEventKind;

int Count(int object) { return int(Call("instance_number", {object}).real); }

std::string Repeated(const std::string& text, int times) {
    std::string all = text;
    while (--times > 0)
        all += " " + text;
    return all;
}

TEST(SequencePlayback, HeadsAndMessagesFollowTheMode) {
    const struct {
        Playback mode;
        double start, direction, scale;
        const char* heads;
        const char* messages;
    } cases[] = {
        {Playback::once, 0, 1, 1, "1 2 3 4 4 4", "a b c d"},
        {Playback::once, 4, -1, 1.5, "2.5 1 0 0", "d b c a"},
        {Playback::loop, 0, 1, 1, "1 2 3 0 1 2 3 0 1", "a b c d a b c d a"},
        {Playback::loop, 3, -1, 1, "2 1 0 3 2 1 0", "b c a d b c a"},
        {Playback::loop, 3, 1, -1.5, "1.5 0 2.5 1", "b c a d b c"},
        {Playback::loop, 0, 1, 4, "0 0", "a b c d a b c d"},
        {Playback::bounce, 0, 1, 1, "1 2 3 4 3 2 1 0 1 2", "a b c d b c a"},
        {Playback::bounce, 1, 1, 2, "3 3 1 1 3", "b c d b c a b c"},
        {Playback::bounce, 2, 1, 0, "2 2 2", ""},
        {Playback::bounce, 1, 1, -1, "0 1 2 3 4 3 2", "a b c d"},
        {Playback::once, 1, 1, -1, "0 0 0", "a"},
    };
    packer::GameBuilder game = SequenceGame();
    for (const Playback mode : {Playback::once, Playback::loop, Playback::bounce})
        game.sequences.push_back(
            {.length = 4, .playback = mode, .messages = {{0, {"a"}}, {2, {"b", "c"}}, {4, {"d"}}}});
    game.sequences.push_back({.name = "empty", .length = 0, .playback = Playback::bounce});
    PlayedGame played(game);
    for (const auto& one : cases) {
        const Value element = Play(int(one.mode));
        Call("layer_sequence_headpos", {element, one.start});
        Call("layer_sequence_headdir", {element, one.direction});
        Call("layer_sequence_speedscale", {element, one.scale});
        std::string heads;
        while (heads.size() < strlen(one.heads)) {
            played.Frames(1);
            heads += (heads.empty() ? "" : " ") + Show(Call("layer_sequence_get_headpos", {element}));
        }
        EXPECT_EQ(heads, one.heads);
        EXPECT_EQ(played.TakeNotes(), one.messages) << one.heads;
        Call("layer_sequence_destroy", {element});
    }

    const Value once = Play(0), empty = Play("empty");
    played.Frames(5);
    Check({{"layer_sequence_get_headpos", {empty}, "0"},
           {"layer_sequence_is_finished", {once}, "1"},
           {"layer_sequence_headdir", {once, -7}, "-1"},
           {"layer_sequence_play", {once}, "-1"},
           {"layer_sequence_get_headpos", {once}, "3"},
           {"layer_sequence_is_finished", {once}, "0"},
           {"sequence_instance_exists", {0}, "true"},
           {"sequence_instance_exists", {1}, "false"}});
}

TEST(SequencePlayback, AHeadThatIsEasedToAStopPassesNothing) {
    PlayedGame played(
        SequenceGame({{.length = 60, .playback = Playback::bounce, .messages = {{10, {"bounce"}}}},
                      {.length = 60, .playback = Playback::loop, .messages = {{10, {"loop"}}}}}));
    const Value bouncing = Play(0), looping = Play(1);
    Call("layer_sequence_headpos", {bouncing, 40});
    Call("layer_sequence_speedscale", {looping, -1e-6});
    for (double scale = 1; scale > 1e-7; scale /= 2) {
        Call("layer_sequence_speedscale", {bouncing, scale});
        played.Frames(1);
    }
    EXPECT_EQ(played.TakeNotes(), "");
}

TEST(SequencePlayback, EventsComeInTheOrderOfTheFrame) {
    packer::GameBuilder game = SequenceGame({{.messages = {{0, {"message"}}}, .moments = {{0, "moment"}}}});
    int kind = 0;
    for (const char* name : {"create", "destroy", "clean", "step", "begin", "end", "system", "moment"}) {
        game.scripts.push_back({name, Note(name)});
        if (kind < 7) game.sequences[0].events.push_back({SequenceEventKind(kind++), name});
    }
    for (const char* event : {"BeginStep", "Step", "EndStep"})
        game.objects[0].events.push_back({event, Note(event)});
    game.rooms[0].layers[0].sequences = {{.name = "placed"}};
    PlayedGame played(game);
    Value element = -1;
    Set(Call("sequence_get", {0}), "event_broadcast_message", MethodOf([&](const Value& self) {
            element = Get(self, "elementID");
            Check({{"ds_map_find_value", {Get(self, "event_data"), "element_id"}, Show(element)},
                   {"ds_map_find_value", {Get(self, "event_data"), "event_type"}, "'sequence event'"}});
        }));
    EXPECT_EQ(played.FrameNotes(), "create begin BeginStep message moment step Step system end EndStep");
    EXPECT_EQ(Show(Get(StructOf(&InstanceOf(element)), "event_data")), "-1");
    Call("layer_sequence_pause", {element});
    EXPECT_EQ(played.FrameNotes(), "BeginStep Step EndStep");
    Call("layer_sequence_destroy", {element});
    EXPECT_EQ(played.TakeNotes(), "destroy clean");
}

TEST(SequencePlayback, AMethodIsItsOwnersAgainAfterTheEvent) {
    PlayedGame played(SequenceGame({{}}));
    const Value owner = Call("instance_create_depth", {0, 0, 0, ACTOR}), element = Play(0);
    const WZObjectBase* self = nullptr;
    const Value method = MethodOf([&](const Value& caller) {
        self = caller.object;
        Error_Raise("oh");
    });
    RValue& bound = RValue_GetMethod(method)->boundSelf;
    bound = StructOf(CInstance_FindById(RValue_ToInt32(owner)));
    Set(Call("sequence_get", {0}), "event_destroy", method);
    const CSequenceInstance* instance = &InstanceOf(element);
    Check({{"layer_sequence_destroy", {element}, "error: oh"}});
    EXPECT_EQ(self, instance);
    EXPECT_EQ(bound.object, CInstance_FindById(RValue_ToInt32(owner)));
}

// Everything that the nodes below one say, in their order.
std::vector<float> Flatten(const TrackEvalNode* node) {
    std::vector<float> values;
    for (; node; node = node->nextSibling) {
        values.insert(values.end(), node->matrix.begin(), node->matrix.end());
        values.insert(values.end(), node->colormultiply.begin(), node->colormultiply.end());
        values.insert(values.end(),
                      {node->gain, node->imageFrames, float(node->spriteIndex), float(node->sequenceID)});
        if (node->track->type == TRACK_SEQUENCE && !node->sequence) continue;
        const std::vector<float> below = Flatten(node->firstChild);
        values.insert(values.end(), below.begin(), below.end());
    }
    return values;
}

packer::GameBuilder NestedGame(Playback mode) {
    const Track glide{TrackKind::real, "position", {{0, 1, {0, 0}}, {20, 1, {40, 20}}}};
    Track once = glide;
    once.applyOnce = true;
    return SequenceGame(
        {{.name = "outer",
          .length = 20,
          .playback = mode,
          .speed = 30,
          .tracks = {Grouping({Showing(TrackKind::graphic, "spr_block", 2, 10,
                                       {glide, Steady("blend_multiply", {0xFF7F7F7F}),
                                        Steady("image_speed", {2})}),
                               Steady("origin", {5, 5}), Steady("blend_multiply", {0xFF0000FF}),
                               Steady("gain", {0.5})}),
                     {TrackKind::sequence, "", {{5, 1, {}, "inner", true}}, {Steady("rotation", {90})}}}},
         {.name = "inner",
          .length = 20,
          .playback = mode,
          .originX = 3,
          .tracks = {Showing(TrackKind::instance, "obj_actor", 0, 12, {glide, Steady("scale", {-2, 1})}),
                     Showing(TrackKind::sequence, "outer", 0, 20)}},
         {.name = "held", .tracks = {Grouping({once})}}});
}

TEST(SequenceNodes, ValuesAreThoseWorkedOutByHand) {
    PlayedGame played(NestedGame(Playback::loop));
    const Value element = Play("outer", 100, 50), held = Play("held");
    played.Frames(20); // to frame 10, where the inner sequence is at (10 - 5) x 2
    const TrackEvalNode &nested = *InstanceOf(element).firstNode, &sprite = *nested.nextSibling->firstChild;
    EXPECT_EQ(sprite.matrix[12], 20 - 1 + 5); // less its sprite's origin, and from its parent's
    EXPECT_EQ(sprite.matrix[13], 10 - 2 + 5);
    EXPECT_THAT(sprite.colormultiply, testing::ElementsAre(testing::FloatNear(0.498f, 0.005f), 0, 0, 1));
    EXPECT_EQ(sprite.gain, 0.5f);
    EXPECT_EQ(sprite.imageFrames, 16);
    EXPECT_EQ(nested.firstChild->sequenceID, -1); // the outer one does not play within itself
    EXPECT_EQ(InstanceOf(held).firstNode->posx, 2);

    const CInstance& actor = *CInstance_FindById(nested.firstChild->nextSibling->instanceID);
    EXPECT_NEAR(actor.x, 100 + 10, 1e-4); // (20, 10) turned by 90 degrees
    EXPECT_NEAR(actor.y, 50 - 20, 1e-4);
    EXPECT_NEAR(std::fmod(actor.image_angle + 360, 360), 90, 1e-3);
    EXPECT_FLOAT_EQ(actor.image_xscale, -2);
    EXPECT_TRUE(actor.Has(INSTANCE_VISIBLE) && actor.Has(INSTANCE_IN_SEQUENCE));
    played.Frames(2);
    EXPECT_FALSE(actor.Has(INSTANCE_VISIBLE));
    Call("layer_sequence_pause", {element});
    EXPECT_FALSE(actor.Has(INSTANCE_IN_SEQUENCE));
}

TEST(SequenceNodes, EveryStepIsWhatAFreshSequenceComesTo) {
    for (const Playback mode : {Playback::once, Playback::loop, Playback::bounce}) {
        PlayedGame played(NestedGame(mode));
        for (const double direction : {1, -1}) {
            const Value element = Play("outer");
            Call("layer_sequence_headpos", {element, direction > 0 ? 0 : 19});
            Call("layer_sequence_headdir", {element, direction});
            Call("layer_sequence_speedscale", {element, 2.5});
            for (int step = 0; step < 40; ++step) {
                played.Frames(1);
                const std::vector<float> values = Flatten(InstanceOf(element).firstNode);
                const Value fresh = Play("outer");
                Call("layer_sequence_headpos", {fresh, Call("layer_sequence_get_headpos", {element})});
                for (const Value& resting : {element, fresh})
                    Call("layer_sequence_pause", {resting});
                Call("layer_sequence_x", {element, 0}); // evaluates it where it stands, which changes nothing
                played.Frames(1);
                EXPECT_EQ(Flatten(InstanceOf(fresh).firstNode), values) << int(mode) << " step " << step;
                EXPECT_EQ(Flatten(InstanceOf(element).firstNode), values);
                Call("layer_sequence_destroy", {fresh});
                SequenceInstance_Resume(InstanceOf(element));
            }
        }
    }
}

TEST(SequenceInstances, KeysCanBeGivenToOtherObjectsAndInstances) {
    PlayedGame played(SequenceGame(
        {{.tracks = {Showing(TrackKind::instance, "obj_actor", 0, 60, {Steady("position", {7, 8})})}},
         {.tracks = {Showing(TrackKind::instance, "obj_actor", 0, 60)}}}));
    const Value element = Play(0), playing = StructOf(&InstanceOf(element));
    played.Frames(1);
    EXPECT_EQ(Count(ACTOR), 1);
    Check({{"sequence_instance_override_object",
            {playing, ACTOR, -4},
            "error: sequence_instance_override_object() - specified replacement is not valid"}});
    Call("sequence_instance_override_object", {playing, ACTOR, DOUBLE});
    played.Frames(1);
    EXPECT_EQ(std::pair(Count(ACTOR), Count(DOUBLE)), std::pair(0, 1));

    const Value guest = Call("instance_create_depth", {0, 0, 0, DOUBLE});
    Call("sequence_instance_override_object", {playing, -3, guest});
    played.Frames(1);
    const CInstance& bound = *CInstance_FindById(RValue_ToInt32(guest));
    EXPECT_EQ(std::pair(Count(DOUBLE), bound.x), std::pair(1, 7.0f));

    Set(playing, "sequence", 1);
    played.Frames(1);
    EXPECT_EQ(Count(ACTOR), 1);
    Call("layer_sequence_destroy", {element});
    EXPECT_EQ(std::pair(Count(ACTOR), Count(DOUBLE)), std::pair(0, 1));
    EXPECT_FALSE(bound.ownerSequence);
    EXPECT_EQ(Show(Get(playing, "elementID")), "-1");
}

TEST(SequenceInstances, TheActorsOfANestedSequenceAreSeenWhileItPlaysAndAtTheEndOfAll) {
    for (const auto& [length, seen] : {std::pair{12.0f, "00011110000000"}, {8.0f, "00011111111111"}}) {
        PlayedGame played(SequenceGame(
            {{.name = "inner", .tracks = {Showing(TrackKind::instance, "obj_actor", 0, 60)}},
             {.name = "outer", .length = length, .tracks = {Showing(TrackKind::sequence, "inner", 4, 4)}}}));
        const Value element = Play("outer");
        std::string visible;
        for (int step = 0; step < 14; ++step) {
            played.Frames(1);
            const int id = InstanceOf(element).instances.values.at(0).instanceID;
            visible += CInstance_FindById(id)->Has(INSTANCE_VISIBLE) ? '1' : '0';
        }
        EXPECT_EQ(visible, seen);
    }
}

TEST(SequenceInstances, AnInstanceOfTheGameIsDrawnOnceWhileItPlaysARoleAndAfterwards) {
    const Track role = Showing(TrackKind::instance, "obj_actor", 0, 60);
    packer::GameBuilder game =
        SequenceGame({{.name = "direct", .length = 4, .tracks = {role}},
                      {.name = "inner", .tracks = {role}},
                      {.name = "outer", .tracks = {Showing(TrackKind::sequence, "inner", 2, 4)}},
                      {.name = "endless", .playback = Playback::loop, .tracks = {role}}});
    game.objects.push_back({.name = "obj_player", .persistent = true, .events = {{"Draw", Note("player")}}});
    game.rooms[0].persistent = true;
    game.rooms.push_back({.name = "next", .layers = {{.name = "Stage"}}});
    PlayedGame played(game);
    const Value player = Call("instance_create_layer", {0, 0, "Stage", 3});
    const CInstance& drawn = *CInstance_FindById(RValue_ToInt32(player));
    for (const char* scene : {"direct", "outer", "endless"}) {
        const Value element = Play(scene);
        Call("sequence_instance_override_object", {StructOf(&InstanceOf(element)), ACTOR, player});
        std::string controlled;
        for (int step = 0; step < 8; ++step) {
            EXPECT_EQ(played.FrameNotes(), "player") << scene << step;
            controlled += drawn.Has(INSTANCE_IN_SEQUENCE) ? '1' : '0';
        }
        EXPECT_EQ(controlled, scene == std::string("direct")  ? "11100000"
                              : scene == std::string("outer") ? "01111000"
                                                              : "11111111");
    }
    Call("room_goto", {1});
    played.Frames(1);
    played.TakeNotes();
    EXPECT_EQ(played.FrameNotes(), "player"); // the scene rests in the room that was left
}

packer::GameBuilder SoundingGame() {
    packer::GameBuilder game =
        SequenceGame({{.name = "outer",
                       .length = 12,
                       .volume = 0.5,
                       .tracks = {Showing(TrackKind::sequence, "inner", 6, 4),
                                  Showing(TrackKind::audio, "hum", 2, 3, {Steady("gain", {0.5})})}},
                      {.name = "inner",
                       .length = 2,
                       .playback = Playback::loop,
                       .tracks = {Showing(TrackKind::audio, "hum", 0, 2),
                                  Showing(TrackKind::instance, "obj_actor", 0, 2)}}});
    game.sounds = {{"hum", WaveFile(Sine(440, 8000, 8000), 8000)}};
    return game;
}

int CountEmitters() {
    int count = 0;
    for (int id = 0; id < Audio_EmitterCount(); ++id)
        count += Audio_EmitterExists(id);
    return count;
}
int CountVoices() { return int(std::ranges::count_if(AudioVoices, &CAudioVoice::IsLive)); }

TEST(SequenceSounds, BeginAsFarInAsTheHeadIsInSeconds) {
    HostFakeSound devices;
    PlayedGame played(SoundingGame());
    const Value outer = Call("sequence_get", {"outer"});
    Call("game_set_speed", {50, 0});
    Set(outer, "playbackSpeedType", 1); // by steps
    Set(outer, "playbackSpeed", 1.25);
    const Value element = Play("outer");
    played.Frames(2); // half a frame into the key
    EXPECT_NEAR(Call("audio_sound_get_track_position", {InstanceOf(element).firstNode->soundIndex}).real,
                0.5 / 1.25 / 50, 0.001);
}

TEST(SequenceSounds, AKeyThatCannotPlaySaysSoOnceAndGoesOnTrying) {
    HostFakeSound devices;
    PlayedGame played(SoundingGame());
    CAudioTrackKey& key = *Track_Get(1)->keyframes->keyframes[0]->FirstKey<CAudioTrackKey>();
    key.soundIndex = 7;
    Play("outer");
    testing::internal::CaptureStdout();
    played.Frames(3);
    const std::string log = testing::internal::GetCapturedStdout(), complaint = "no sound exists";
    EXPECT_NE(log.find(complaint), std::string::npos);
    EXPECT_EQ(log.find(complaint), log.rfind(complaint));
    key.soundIndex = 0;
    played.Frames(1);
    EXPECT_EQ(CountVoices(), 1);
}

TEST(SequenceSounds, AKeySoundsWhileItLasts) {
    HostFakeSound devices;
    PlayedGame played(SoundingGame());
    const Value element = Play("outer", 30, 40);
    std::string voices;
    for (int step = 1; step <= 12; ++step) {
        played.Frames(1);
        voices += std::to_string(CountVoices());
        if (step != 3) continue;
        const TrackEvalNode& node = *InstanceOf(element).firstNode;
        EXPECT_EQ(Audio_EmitterGetGain(node.emitterIndex), 0.25f);
        EXPECT_EQ(Audio_EmitterGetPosition(node.emitterIndex).y, 40);
        Call("layer_sequence_pause", {element});
        EXPECT_EQ(Call("audio_is_paused", {node.soundIndex}).real, 1);
        Call("layer_sequence_play", {element});
        EXPECT_EQ(Call("audio_is_paused", {node.soundIndex}).real, 0);
    }
    EXPECT_EQ(voices, "011101111000");

    // One voice for each round of the nested sequence, not one for each step.
    Call("sequence_length", {"inner", 4});
    Set(Get(Get(Call("sequence_get", {"inner"}), "tracks", 1), "keyframes", 0), "length", 4);
    Set(Get(Get(Call("sequence_get", {"outer"}), "tracks", 1), "keyframes", 0), "length", 20);
    Call("sequence_length", {"outer", 30});
    Call("layer_sequence_play", {element});
    played.Frames(11);
    const TrackEvalNode& nested = *InstanceOf(element).firstNode->nextSibling->firstChild->nextSibling;
    const int voice = nested.soundIndex;
    played.Frames(2);
    EXPECT_EQ(nested.soundIndex, voice);
    Call("layer_sequence_destroy", {element});
    EXPECT_EQ(CountVoices() + CountEmitters(), 0);
}

TEST(SequenceLife, GameCodeMayDoAnythingInItsEvents) {
    HostFakeSound devices;
    packer::GameBuilder game = SoundingGame();
    game.sequences[1].messages = {{1, {"tick"}}};
    PlayedGame played(game);
    const Value inner = Call("sequence_get", {"inner"});
    const auto destroySelf = [](const Value& self) {
        Call("layer_sequence_destroy", {Get(self, "elementID")});
    };
    const auto replaceSelf = [&](const Value& self) { destroySelf(self), Play("inner"); };
    for (const char* member : SEQUENCE_EVENT_MEMBERS)
        for (const bool replaces : {false, true}) {
            if (replaces && member == std::string("event_create")) continue; // which would never end
            Set(inner, member, replaces ? MethodOf(replaceSelf) : MethodOf(destroySelf));
            const Value first = Play(inner);
            Play(inner), Play(inner);
            played.Frames(3);
            Call("layer_sequence_destroy", {first});
            GC_Collect();
            Call("room_restart");
            played.Frames(1);
            EXPECT_EQ(Count(ACTOR) + CountVoices() + CountEmitters(), 0) << member;
            EXPECT_EQ(Show(Call("sequence_instance_exists", {1})), "false") << member;
            Set(inner, member, -1);
        }

    int steps = 0; // nobody loses a turn when another one goes
    Set(inner, "event_step", MethodOf([&](const Value& self) { ++steps, destroySelf(self); }));
    Play(inner), Play(inner), Play(inner);
    played.Frames(1);
    EXPECT_EQ(steps, 3);

    Set(inner, "event_step", -1);
    Set(inner, "event_clean_up", MethodOf([](const Value&) { Error_Raise("oh"); }));
    const Value failing = Play(inner);
    played.Frames(1);
    Check({{"layer_sequence_destroy", {failing}, "error: oh"}});
    EXPECT_EQ(Count(ACTOR) + CountVoices() + CountEmitters(), 0);

    Set(inner, "event_clean_up", MethodOf([](const Value&) { Play("inner"); }));
    Play(inner);
    Call("layer_destroy", {"Stage"});
    EXPECT_EQ(Show(Call("sequence_instance_exists", {1})), "false");
}

TEST(SequenceLife, OneMadeOfNothingPlaysThroughCollections) {
    PlayedGame played(SequenceGame());
    const auto trackOf = [](int type, int keyType, const char* property, const Value& value) {
        const Value track = Call("sequence_track_new", {type}),
                    keyframe = Call("sequence_keyframe_new", {type});
        const Value key = Call("sequence_keyframedata_new", {keyType});
        Set(key, "channel", 0), Set(key, property, value);
        Set(keyframe, "length", 100), Set(keyframe, "channels", ArrayOf({key}));
        Set(track, "keyframes", ArrayOf({keyframe}));
        return track;
    };
    const Value sequence = Call("sequence_create"), actor = trackOf(14, 14, "objectIndex", ACTOR);
    Set(sequence, "length", 100);
    // Keys of the wrong kind count as none, and a track may stand in a list twice.
    Set(sequence, "tracks",
        ArrayOf({actor, actor, trackOf(17, 1, "spriteIndex", 0), trackOf(7, 6, "value", "x")}));
    const Value element = Play(sequence);
    int dropped = -1;
    for (int step = 1; step < 20; ++step) {
        const Value position = trackOf(3, 3, "value", step);
        if (step == 1) dropped = RValue_GetObjectOf<CSequenceBaseTrack>(position)->index;
        Set(position, "name", "position");
        Set(actor, "tracks", ArrayOf({position}));
        GC_CollectGenerations(step % GC_GENERATION_COUNT);
        played.Frames(1);
        EXPECT_EQ(CInstance_FindById(InstanceOf(element).instances.values.at(0).instanceID)->x, step);
    }
    Call("sequence_destroy", {sequence});
    GC_Collect();
    played.Frames(2);
    EXPECT_EQ(Track_Get(dropped), nullptr);
    Call("layer_sequence_destroy", {element});
    EXPECT_EQ(Count(ACTOR), 0);
}

// Its frames last 1, 3 and 2 steps.
packer::GameBuilder GameWithTimedSprite(Playback mode = Playback::loop) {
    packer::GameBuilder game =
        SequenceGame({{.name = "walk",
                       .length = 6,
                       .playback = mode,
                       .tracks = {{TrackKind::spriteFrames, "", {{0, 1, {0}}, {1, 3, {1}}, {4, 2, {2}}}}},
                       .messages = {{1, {"left"}}, {5, {"right"}}}},
                      {.name = "scene",
                       .length = 12,
                       .playback = Playback::loop,
                       .tracks = {Showing(TrackKind::graphic, "spr_block", 0, 12)}}});
    game.sprites[0].sequence = "walk";
    game.sprites[0].speed = 30; // only layers go by this
    return game;
}

TEST(SpriteSequences, FramesLastAsLongAsTheirKeys) {
    PlayedGame played(GameWithTimedSprite());
    GC_Collect();
    const Value element = Call("layer_sprite_create", {"Stage", 0, 0, 0});
    std::string frames;
    for (int step = 0; step < 12; ++step)
        played.Frames(1), frames += Show(Call("layer_sprite_get_index", {element}));
    EXPECT_EQ(frames, "011111122220");
    EXPECT_EQ(played.TakeNotes(), "left right");
    Call("layer_sprite_destroy", {element});

    const Value scene = Play("scene");
    EXPECT_EQ(played.FrameNotes(24), Repeated("left right", 4));
    Call("layer_sequence_destroy", {scene});

    CInstance& actor = *CInstance_FindById(RValue_ToInt32(Call("instance_create_depth", {0, 0, 0, ACTOR})));
    for (const float frame : {1.0f, 4 / 3.0f, 5 / 3.0f, 2.0f, 2.5f, 0.0f}) {
        played.Frames(1);
        EXPECT_FLOAT_EQ(actor.image_index, frame);
    }
    EXPECT_EQ(played.TakeNotes(), "left right");
    actor.image_index = 2; // the head follows
    actor.image_speed = -1;
    EXPECT_EQ(played.FrameNotes(6), "left right");
    EXPECT_FLOAT_EQ(actor.image_index, 2);

    const Value info = Call("sprite_get_info", {0});
    EXPECT_EQ(Show(Get(Get(info, "messages", 1), "message")) +
                  Show(Get(Get(info, "frame_info", 2), "frame")) + Show(Get(info, "frame_speed")),
              "'right'460");
}

// A scene in which another one hums, and shows a sprite that sends messages.
TEST(NestedSequences, SoundAndSendMessagesByTheWayTheirHeadGoes) {
    const struct {
        Playback outer, inner;
        double start, scale;
        int sounds; // begun in 47 steps
        std::string messages;
    } cases[] = {
        {Playback::once, Playback::once, 0, 1, 1, "left right left right"},
        {Playback::loop, Playback::once, 0, 1, 2, "left right left right left right left right"},
        {Playback::loop, Playback::once, 0, 0, 1, ""},
        {Playback::loop, Playback::once, 24, -1, 2, "right left right left right left right"},
        {Playback::loop, Playback::loop, 24, -1, 4, Repeated("right left", 7) + " right"},
        {Playback::bounce, Playback::once, 0, 1, 2, "left right left right right left right"},
        {Playback::bounce, Playback::loop, 0, 1, 4,
         Repeated("left right", 4) + " " + Repeated("right left", 3) + " right"},
        {Playback::bounce, Playback::bounce, 0, 1, 4,
         "left right left right right left right left left right left right right left right"},
    };
    HostFakeSound devices;
    for (const auto& one : cases) {
        packer::GameBuilder game = GameWithTimedSprite();
        game.sounds = SoundingGame().sounds;
        game.sequences.push_back({.name = "inner",
                                  .length = 12,
                                  .playback = one.inner,
                                  .tracks = {Showing(TrackKind::audio, "hum", 0, 12),
                                             Showing(TrackKind::graphic, "spr_block", 0, 12)}});
        game.sequences.push_back({.name = "outer",
                                  .length = 24,
                                  .playback = one.outer,
                                  .tracks = {Showing(TrackKind::sequence, "inner", 0, 24)}});
        PlayedGame played(game);
        const Value element = Play("outer");
        Call("layer_sequence_headpos", {element, one.start});
        Call("layer_sequence_speedscale", {element, one.scale});
        std::set<int> voices;
        for (int step = 0; step < 47; ++step) {
            played.Frames(1);
            const int voice = InstanceOf(element).emitters.values.at(0).voice;
            if (voice >= 0) voices.insert(voice);
        }
        EXPECT_EQ(played.TakeNotes(), one.messages) << &one - cases;
        EXPECT_EQ(voices.size(), one.sounds) << &one - cases;
    }
}

TEST(SpriteSequences, MessagesComeWithTheFramesThatASceneShows) {
    packer::GameBuilder game = GameWithTimedSprite();
    game.sequences[0].speed = 30; // half that of the scene
    PlayedGame played(game);
    Play("scene");
    EXPECT_EQ(played.FrameNotes(24), Repeated("left right", 2));
}

TEST(SpriteSequences, ANewKeyLeavesTheMessagesOfTheLastOneBehind) {
    packer::GameBuilder game = GameWithTimedSprite();
    game.sequences[1].tracks = {{TrackKind::graphic,
                                 "",
                                 {{0, 9, {}, "spr_block"}, {9, 9, {}, "spr_block"}},
                                 {Steady("image_speed", {1})}}};
    game.sequences[1].length = 18;
    PlayedGame played(game);
    Play("scene");
    EXPECT_EQ(played.FrameNotes(36), Repeated("left right left", 4));
}

TEST(SpriteSequences, AnActorWithAnImageSpeedGoesAlongWithTheScene) {
    packer::GameBuilder game = GameWithTimedSprite();
    game.objects[ACTOR].events = {{"Other 7", Note("end")}};
    game.sequences.push_back(
        {.name = "stage",
         .length = 120,
         .tracks = {Showing(TrackKind::instance, "obj_actor", 0, 120, {Steady("image_speed", {1})})}});
    PlayedGame played(game);
    const Value element = Play("stage");
    // Within one step, messages come last.
    for (const auto& [pace, round] :
         {std::pair{0.5, "left right end"}, {1, "left end right"}, {2, "left end right"}}) {
        Call("layer_sequence_speedscale", {element, pace});
        EXPECT_EQ(played.FrameNotes(int(24 / pace)), Repeated(round, 4)) << pace;
    }
    Call("layer_sequence_headpos", {element, 1});
    Call("layer_sequence_speedscale", {element, 0});
    EXPECT_EQ(played.FrameNotes(5), "");
    EXPECT_EQ(CInstance_FindById(InstanceOf(element).instances.values.at(0).instanceID)->image_index, 1);
}

TEST(SpriteSequences, OneThatBouncesSendsEachMessageOnceAPass) {
    PlayedGame played(GameWithTimedSprite(Playback::bounce));
    Call("instance_create_depth", {0, 0, 0, ACTOR});
    EXPECT_EQ(played.FrameNotes(24), Repeated("left right right left", 2));
}

} // namespace
