#include <cmath>

#include "object/builtin_tables.h"
#include "object/object_world.h"
#include "packer/data_writer.h"
#include "support/packed_game.h"

namespace {

class Timelines : public ObjectWorld {
  protected:
    // A timeline whose moments write down their step.
    int NewTimeline(const std::vector<int>& steps) {
        const int index = TimeLine_Add();
        for (int step : steps)
            TimeLine_Get(index)->AddMoment(step, NewEvent(-1, [this](CInstance*) {
                                               passed += std::to_string(EventNumber) + " ";
                                               if (atMoment) atMoment();
                                           }));
        return index;
    }
    CInstance* Start(int timeline, float position, float speed, bool loop = false) {
        CInstance* instance = Create(NewObject());
        instance->SetTimelineIndex(timeline);
        instance->SetTimelinePosition(position);
        instance->SetTimelineSpeed(speed);
        instance->Set(INSTANCE_TIMELINE_RUNNING);
        instance->Set(INSTANCE_TIMELINE_LOOP, loop);
        return instance;
    }
    std::string Step() {
        passed.clear();
        TimeLine_StepInstances();
        return passed;
    }

    std::string passed;
    std::function<void()> atMoment;
};

TEST_F(Timelines, RunTheMomentsThatTheirPositionPasses) {
    const struct {
        float position, speed;
        bool loop;
        std::vector<std::string> passed; // in each step
        float end;
    } cases[] = {
        {0, 1, false, {"0 ", "", ""}, 3},
        {0, 2.5f, false, {"0 1 2 ", "3 4 "}, 5},
        {19.5f, 1, false, {"20 ", ""}, 21.5f},
        {20, 1, true, {"20 ", "0 "}, 1},
        {20, -1, false, {"20 ", ""}, 18},
        {10.5f, -1, false, {"10 ", ""}, 8.5f},
        {0, -1, true, {"0 ", "20 "}, 19},
        {0.99999994f, 7e-8f, false, {"", "1 "}, 1}, // not twice, however the sum is rounded
    };
    for (const auto& test : cases) {
        const bool isWhole = std::trunc(test.speed) == test.speed;
        const int timeline = NewTimeline(!isWhole ? std::vector{0, 1, 2, 3, 4} : std::vector{0, 10, 20});
        CInstance* instance = Start(timeline, test.position, test.speed, test.loop);
        for (const std::string& expected : test.passed)
            EXPECT_EQ(Step(), expected) << "from " << test.position << " at speed " << test.speed;
        EXPECT_NEAR(instance->motionState->timeline_position, test.end, 1e-5);
        instance->Set(INSTANCE_TIMELINE_RUNNING, false);
    }
}

TEST_F(Timelines, StandStillAndAreMovedByTheGame) {
    CInstance* instance = Start(NewTimeline({3, 5, 6, 7}), 3, 0);
    instance->SetTimelinePositionPrevious(3);
    EXPECT_EQ(Step(), "");
    instance->SetTimelinePosition(7);
    EXPECT_EQ(Step(), "3 5 6 ");
    instance->SetTimelinePosition(2);
    EXPECT_EQ(Step(), "");
    instance->SetTimelineSpeed(1);
    atMoment = [=] { instance->SetTimelinePosition(6); }; // from within a moment: the speed is not added
    instance->SetTimelinePosition(3);
    EXPECT_EQ(Step(), "3 ");
    EXPECT_EQ(instance->motionState->timeline_position, 6);
}

TEST_F(Timelines, DoWhatTheirMomentsDecide) {
    const int pick = NewTimeline({0, 4}), attack = NewTimeline({0, 1});
    CInstance* instance = Start(pick, 0, 1);
    const auto once = [&](auto action) {
        atMoment = [=, this] {
            const auto running = std::exchange(atMoment, nullptr);
            action();
        };
    };
    once([=] { instance->SetTimelineSpeed(0); });
    EXPECT_EQ(Step(), "0 ");
    EXPECT_EQ(Step(), "") << "a moment that waits runs once";

    instance->SetTimelineSpeed(1);
    instance->SetTimelinePosition(0);
    once([=] {
        instance->SetTimelineIndex(attack);
        instance->SetTimelinePosition(0);
    });
    EXPECT_EQ(Step(), "0 ");
    EXPECT_EQ(Step(), "0 ") << "the other timeline begins at its first moment";

    instance->SetTimelineSpeed(3);
    instance->SetTimelinePosition(0);
    once([=] { instance->Destroy(); });
    EXPECT_EQ(Step(), "0 ") << "the dead do nothing more";
}

TEST_F(Timelines, MayBeDeletedByTheirOwnMoments) {
    const int timeline = NewTimeline({0, 1, 2});
    const int next = NewTimeline({1, 9});
    CInstance* instance = Start(timeline, 0, 3, true);
    atMoment = [&] {
        atMoment = nullptr;
        EXPECT_EQ(Call(Timeline_Builtins(), "timeline_delete", nullptr, {double(timeline)}), 1);
    };
    EXPECT_EQ(Step(), "0 ");
    EXPECT_STREQ(TimeLine_GetName(timeline), "<undefined>");
    EXPECT_STREQ(TimeLine_GetName(next), "__newtimeline1") << "it keeps its number";
    EXPECT_EQ(instance->motionState->timeline_position, 3);
    RoomChangeRequest = 0;
    EXPECT_EQ(Step(), "");
}

TEST_F(Timelines, AreBuiltByGameCode) {
    const auto call = [](const char* function, std::initializer_list<double> numbers) {
        return Call(Timeline_Builtins(), function, nullptr, numbers);
    };
    const double timeline = call("timeline_add", {});
    EXPECT_EQ(call("timeline_max_moment", {timeline}), 0);
    EXPECT_EQ(call("timeline_max_moment", {9}), -1);
    EXPECT_EQ(call("timeline_size", {9}), -1);
    for (double step : {10, 0, 5, 5})
        call("timeline_moment_add_script", {timeline, step, step + 100});
    EXPECT_EQ(call("timeline_size", {timeline}), 3);
    EXPECT_EQ(call("timeline_max_moment", {timeline}), 10);
    call("timeline_moment_clear", {timeline, 10});
    call("timeline_moment_clear", {timeline, 7});
    EXPECT_EQ(call("timeline_max_moment", {timeline}), 5);
    EXPECT_EQ(TimeLine_Get(0)->GetMoment(1)->script, 105);
    EXPECT_EQ(ErrorOf([=] { call("timeline_delete", {9}); }), "Trying to delete non-existing timeline.");
}

TEST_F(Timelines, KnowTheirActionsWithANumberBeforeThemAndWithout) {
    constexpr uint32_t ACTION = 999; // stands for its offset
    struct Record {
        std::vector<uint32_t> words;
        bool hasCode;
    };
    const std::vector<std::vector<Record>> timelines = {
        {{{1, ACTION}, true}, {{0}, false}, {{1, ACTION}, true}, {{1, 0}, false}, {{}, false}, {{0}, false}},
        {{{0, 1, ACTION}, true}, {{0, 0}, false}, {{}, false}, {{100000, 1, ACTION}, true}, {{7, 0}, false}},
    };
    packer::DataWriter writer;
    writer.Chunk("TMLN", [&] {
        const packer::DataWriter::Place action = writer.NewPlace();
        writer.List(timelines, [&](const std::vector<Record>& moments) {
            writer.Text("tml_day");
            writer.UInt32(moments.size());
            std::vector<packer::DataWriter::Place> places;
            for (const Record& moment : moments) {
                writer.Int32(int32_t(places.size()));
                places.push_back(writer.NewPlace());
                moment.words.empty() ? writer.NoOffset() : writer.Offset(places.back());
            }
            for (size_t index = 0; index < places.size(); ++index) {
                writer.Mark(places[index]);
                for (uint32_t word : moments[index].words)
                    word == ACTION ? writer.Offset(action) : writer.UInt32(word);
            }
            writer.UInt32(1); // which must not be taken for the last one's count
        });
        writer.Mark(action);
        writer.Zeros(56);
    });
    const PackedGame packed(writer.Finish());
    ASSERT_TRUE(TimeLine_Load(packed.Chunk("TMLN"), packed.File()));
    for (int timeline = 0; timeline < std::ssize(timelines); ++timeline)
        for (int index = 0; index < std::ssize(timelines[timeline]); ++index) {
            const CTimeLine::Moment* moment = TimeLine_Get(timeline)->GetMoment(index);
            ASSERT_TRUE(moment);
            EXPECT_EQ(moment->event && moment->event->code, timelines[timeline][index].hasCode)
                << timeline << " " << index;
        }
}

} // namespace
