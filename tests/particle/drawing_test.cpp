#include <gmock/gmock.h>

#include "builtins/random.h"
#include "particle/effects.h"
#include "particle/particle_drawing.h"
#include "particle/particle_life.h"
#include "particle/particle_systems.h"
#include "room/live_room.h"
#include "room/upcalls.h"
#include "support/drawing_test.h"

namespace {

class ParticleDrawing : public RecordedDrawing {
  protected:
    void SetUp() override {
        RecordedDrawing::SetUp();
        Particle_CreateTextures();
    }
    void TearDown() override {
        Particle_Shutdown();
        RecordedDrawing::TearDown();
    }
    // For each draw, where the middles of its particles are across.
    std::vector<std::vector<float>> TakeMiddles() {
        std::vector<std::vector<float>> middles;
        for (const GpuRecordedDraw& draw : TakeDraws()) {
            const std::vector<TexturedVertex> vertices = draw.As<TexturedVertex>();
            middles.emplace_back();
            for (size_t i = 0; i < vertices.size(); i += 6)
                middles.back().push_back((vertices[i].x + vertices[i + 2].x) / 2);
        }
        return middles;
    }
};
using Middles = std::vector<std::vector<float>>;

} // namespace

TEST_F(ParticleDrawing, BatchesRunsOfEqualBlendingInTheSystemsOrder) {
    const int system = ParticleSystem_Create(-1, true);
    const int plain = ParticleType_Create(), glowing = ParticleType_Create();
    ParticleType_Get(glowing)->additive = true;
    ParticleType_Clear(glowing); // which keeps that
    float x = 0.75f;
    for (int type : {plain, plain, glowing, glowing})
        Particle_Create(system, x++, 0, type, 1);
    const int normal = RenderStates.GetRenderState(rsDestinationBlend);
    ParticleSystem_DrawElement(system);
    EXPECT_EQ(TakeMiddles(), (Middles{{0, 1}, {2, 3}}));

    CParticleSystem& record = *ParticleSystem_Get(system);
    record.oldToNew = record.automaticDraw = false;
    record.x = 10;
    ParticleType_Get(plain)->shape = PARTICLE_SHAPE_COUNT;
    record.particles.front().type = glowing;
    ParticleSystem_DrawElement(system);
    ParticleSystem_DrawIt(system);
    EXPECT_EQ(TakeMiddles(), (Middles{{13, 12}})) << "a shape that does not exist ends the drawing";
    EXPECT_EQ(RenderStates.GetRenderState(rsDestinationBlend), normal);
}

TEST_F(ParticleDrawing, RoomsWithoutLayersFindSystemsByDepth) {
    const int type = ParticleType_Create();
    for (float depth : {100.0f, 10.004f, 10.009f, 500.0f}) {
        const int system = ParticleSystem_Create(-1, true);
        ParticleSystem_Get(system)->depth = depth;
        Particle_Create(system, float(system), 0, type, 1);
    }
    ParticleSystem_Get(3)->automaticDraw = false;
    EXPECT_EQ(ParticleSystem_MaxDepth(), 100);
    EXPECT_EQ(ParticleSystem_NextDepthBelow(100), 10.009f);
    EXPECT_EQ(ParticleSystem_NextDepthBelow(10), -1e9f);
    ParticleSystem_DrawAtDepth(10);
    EXPECT_EQ(TakeMiddles(), (Middles{{1, 2}}));
}

// A column for each effect and a row for each size, at half their size.
TEST(ParticleEffects, LookAsStored) {
    constexpr int CELL = 100, COLUMNS = 12, ROWS = 3;
    OffscreenWindow window{CELL * COLUMNS, CELL * ROWS};
    Graphics_Start(Gpu_CreateOpenGL(), window.window, CELL * COLUMNS, CELL * ROWS);
    GR_Draw_Clear(0xFF402010);
    GR_SetTextureInterpolation(true);
    Particle_CreateTextures();
    CRoom room;
    room.room_width = room.room_height = 2 * CELL;
    Room_SetCurrent(&room);
    Random_SetSeed(1);
    for (int kind = 0; kind < COLUMNS; ++kind)
        for (int size = 0; size < ROWS; ++size) {
            const bool falls = kind >= EFFECT_RAIN;
            Effect_Clear();
            for (int step = 0; step < (kind >= EFFECT_CLOUD ? 50 : 7); ++step) {
                if (step == 0 || falls)
                    Effect_Create(true, kind, CELL, CELL, size, falls ? 0xFFFFFF : 0x40C0FF);
                ParticleSystem_UpdateAll();
            }
            GR_SetViewport(kind * CELL, size * CELL, CELL, CELL);
            GR_Set2DView(0, 0, 2 * CELL, 2 * CELL, 0);
            ParticleSystem_DrawIt(0);
            VertexBuilder_Flush();
        }
    EXPECT_TRUE(MatchesStored(Graphics_TakePicture(CELL * COLUMNS, CELL * ROWS), "effects"));
    Particle_Shutdown();
    Room_SetCurrent(nullptr);
    Graphics_End();
}
