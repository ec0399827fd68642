#include "graphics/device/render_state.h"

#include <gmock/gmock.h>

#include "core/game_format.h"
#include "core/threads.h"
#include "data/structures/ds_maps.h"
#include "graphics/builtin_tables.h"
#include "graphics/device/device_state.h"
#include "graphics/view/lights.h"
#include "support/call_builtin.h"
#include "support/drawing_test.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::StartsWith;

template<typename... Arguments> ScopedValue Call(const char* name, const Arguments&... given) {
    return CallBuiltin(GpuState_Builtins(), name, given...);
}
template<typename... Arguments> std::string Error(const char* name, const Arguments&... given) {
    return ErrorOf(GpuState_Builtins(), name, given...);
}

class States : public RecordedDrawing {
  protected:
    GpuRecordedDraw DrawOnce() {
        GR_Draw_PrimitiveBegin(POINT_LIST, GameDisplay.whiteTexture);
        GR_Draw_Vertex(0, 0);
        GR_Draw_PrimitiveEnd();
        auto draws = TakeDraws();
        return draws.empty() ? GpuRecordedDraw{} : draws.back();
    }
    // What the device is told for one more draw, the draw itself left out.
    std::vector<std::string> CallsOfOneDraw() {
        recorder->calls.clear();
        DrawOnce();
        std::erase_if(recorder->calls, [](const std::string& call) {
            return call.starts_with("map") || call.starts_with("draw");
        });
        return recorder->calls;
    }
};

TEST_F(States, OnlyWhatChangedIsSent) {
    DrawOnce();
    EXPECT_THAT(CallsOfOneDraw(), IsEmpty());
    RenderStates.SetRenderState(RS_BLEND, 0);
    EXPECT_THAT(CallsOfOneDraw(), ElementsAre(StartsWith("blend off")));
    RenderStates.SetRenderState(RS_FOG_START, 5);
    EXPECT_THAT(CallsOfOneDraw(), ElementsAre(StartsWith("update buffer"), StartsWith("constants")));
    RenderStates.SetSamplerState(3, SS_MAG_FILTER, 1);
    EXPECT_THAT(CallsOfOneDraw(), IsEmpty()) << "no texture is bound there";
    RenderStates.SetSamplerState(0, SS_MAG_FILTER, 1);
    EXPECT_THAT(CallsOfOneDraw(), ElementsAre(StartsWith("sampler 0: linear")));
}

TEST_F(States, ReachTheDeviceInItsOwnTerms) {
    struct Case {
        std::vector<std::pair<int, int>> states;
        std::function<bool(const GpuRecordedDraw&)> holds;
    };
    using enum GpuBlendFactor;
    const Case cases[] = {
        {{{RS_SOURCE_BLEND, 9}, {RS_DESTINATION_BLEND, 12}},
         [](auto& draw) { return draw.blend.source == destinationColour && draw.blend.destination == zero; }},
        {{{RS_SOURCE_BLEND_ALPHA, 3}, {RS_DESTINATION_BLEND_ALPHA, 10}},
         [](auto& draw) {
             return draw.blend.sourceAlpha == sourceAlpha &&
                    draw.blend.destinationAlpha == inverseDestinationAlpha;
         }},
        {{{RS_COLOUR_MASK, 5}}, [](auto& draw) { return draw.blend.writeMask == 5; }},
        {{{RS_CULL_MODE, 2}}, [](auto& draw) { return draw.raster.cull == GpuCull::back; }},
        {{{RS_CULL_MODE, 3}}, [](auto& draw) { return draw.raster.cull == GpuCull::none; }},
        {{{RS_FILL_MODE, 1}}, [](auto& draw) { return draw.raster.wireframe; }},
        {{{RS_DEPTH_TEST, 1}, {RS_DEPTH_COMPARE, 12}},
         [](auto& draw) {
             return draw.depthStencil.depthTest && draw.depthStencil.depthCompare == GpuCompare::always;
         }},
        {{{RS_STENCIL_TEST, 1},
          {RS_STENCIL_PASS, 3},
          {RS_STENCIL_REFERENCE, 7},
          {RS_STENCIL_READ_MASK, 0x10F}},
         [](auto& draw) {
             return draw.depthStencil.stencilTest && draw.depthStencil.pass == GpuStencilAction::replace &&
                    draw.depthStencil.reference == 7 && draw.depthStencil.readMask == 0x0F;
         }},
    };
    for (size_t i = 0; i < std::size(cases); ++i) {
        RenderStates.PushState();
        for (auto [state, value] : cases[i].states)
            RenderStates.SetRenderState(state, value);
        EXPECT_TRUE(cases[i].holds(DrawOnce())) << "case " << i;
        RenderStates.PopState();
    }
}

TEST_F(States, TheAlphaOfALayerTellsHowMuchItCovers) {
    using enum GpuBlendFactor;
    struct Case {
        std::array<int, 2> factors;
        GpuBlendFactor sourceAlpha, destinationAlpha;
    };
    const Case cases[] = {
        {{5, 6}, inverseDestinationAlpha, one},
        {{2, 6}, one, inverseSourceAlpha},
        // light
        {{5, 2}, zero, one},
        {{2, 2}, zero, one},
        {{2, 4}, zero, one},
        {{3, 4}, zero, one},
        {{5, 4}, zero, one},
        {{10, 4}, zero, one},
        // holes
        {{1, 4}, zero, inverseSourceAlpha},
        {{6, 4}, inverseSourceAlpha, inverseSourceAlpha},
        {{1, 6}, zero, inverseSourceAlpha},
    };
    RenderState_SetTargetIsLayer(true);
    for (const Case& test : cases) {
        const auto [source, destination] = test.factors;
        Call("gpu_set_blendmode_ext", Real(source), Real(destination));
        const GpuBlendState blend = DrawOnce().blend;
        EXPECT_EQ(blend.sourceAlpha, test.sourceAlpha) << source << " " << destination;
        EXPECT_EQ(blend.destinationAlpha, test.destinationAlpha) << source << " " << destination;
    }
    Call("gpu_set_blendmode_ext_sepalpha", Real(2), Real(4), Real(1), Real(1));
    EXPECT_EQ(DrawOnce().blend.destinationAlpha, zero) << "chosen by the game";
    RenderState_SetTargetIsLayer(false);
}

TEST_F(States, DepthWriteFollowsTheTestInOlderGames) {
    for (bool layers : {false, true}) {
        LayersEnabled = layers;
        RenderStates.ApplyAll();
        RenderStates.SetRenderState(RS_DEPTH_TEST, 1);
        DrawOnce();
        RenderStates.SetRenderState(RS_DEPTH_TEST, 0);
        EXPECT_EQ(DrawOnce().depthStencil.depthWrite, layers);
    }
    LayersEnabled = false;
}

TEST_F(States, StackHoldsThirtyOne) {
    testing::internal::CaptureStdout();
    for (int i = 0; i < 31; ++i) {
        RenderStates.SetRenderState(RS_ALPHA_REFERENCE, i);
        RenderStates.PushState();
    }
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "");
    testing::internal::CaptureStdout();
    RenderStates.PushState();
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "GPU state stack has run out of space\n");
    for (int i = 30; i >= 0; --i) {
        RenderStates.PopState();
        EXPECT_EQ(RenderStates.GetRenderState(RS_ALPHA_REFERENCE), i);
    }
    testing::internal::CaptureStdout();
    RenderStates.PopState();
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "Attempting to drop below bottom of GPU state stack\n");
    EXPECT_EQ(RenderStates.GetRenderState(RS_ALPHA_REFERENCE), 0);
}

TEST_F(States, BlendModesOfGameCode) {
    struct Case {
        int mode, source, destination, answer;
    };
    for (Case test : {Case{0, 5, 6, 0}, {1, 5, 2, 1}, {2, 5, 4, 2}, {3, 1, 4, 3}, {7, 5, 6, 0}}) {
        Call("gpu_set_blendmode", Real(test.mode));
        EXPECT_THAT(RealsOf(Call("gpu_get_blendmode_ext")), ElementsAre(test.source, test.destination));
        EXPECT_EQ(Call("gpu_get_blendmode").real, test.answer);
    }
    Call("gpu_set_blendmode_ext_sepalpha", Real(5), Real(6), Real(2), Real(1));
    EXPECT_EQ(Call("gpu_get_blendmode").real, -1);
    EXPECT_THAT(RealsOf(Call("gpu_get_blendmode_ext_sepalpha")), ElementsAre(5, 6, 2, 1));
    Call("gpu_set_blendmode_ext", ArrayOf({5, 2, 9}));
    EXPECT_EQ(Call("gpu_get_blendmode").real, 1);
    EXPECT_EQ(Error("gpu_set_blendmode_ext", ArrayOf({5})),
              "gpu_set_blendmode_ext() - invalid array (must be 2 values)");
    EXPECT_EQ(Error("gpu_set_fog", ArrayOf({1, 0, 0})), "gpu_set_fog() - invalid array (must be 4 values)");
    EXPECT_EQ(Error("gpu_set_blendenable"),
              "gpu_set_blendenable() - wrong number of parameters (takes a single true\false parameter)");
}

TEST_F(States, SamplersOfGameCode) {
    Call("gpu_set_texrepeat", Real(1));
    EXPECT_EQ(RenderStates.GetSamplerState(7, SS_ADDRESS_V), 0);
    EXPECT_EQ(Call("gpu_get_texrepeat").real, 1);
    Call("gpu_set_tex_filter_ext", Real(2), Real(1));
    EXPECT_EQ(Call("gpu_get_texfilter_ext", Real(2)).real, 1);
    EXPECT_EQ(Call("gpu_get_texfilter_ext", Real(8)).real, 0);
    EXPECT_EQ(Call("gpu_get_tex_max_mip_ext", Real(8)).real, -1);
    Call("gpu_set_tex_mip_bias", Real(-0.5));
    EXPECT_EQ(Call("gpu_get_tex_mip_bias_ext", Real(5)).real, -0.5);
    testing::internal::CaptureStdout();
    Call("gpu_set_tex_max_aniso", Real(0));
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "gpu_set_tex_max_aniso() - value must be between 1 and 16\n");
    EXPECT_EQ(Call("gpu_get_tex_max_aniso").real, 16);
}

TEST_F(States, FogKeepsItsColourWhenSwitchedOff) {
    Call("gpu_set_fog", Real(1), Real(0x332211), Real(10), Real(30));
    Call("gpu_set_fog", Real(0), Real(0), Real(0), Real(0));
    EXPECT_THAT(RealsOf(Call("gpu_get_fog")), ElementsAre(0, int32_t(0xFF332211), 10, 30));
    DrawOnce();
    struct Sent {
        int32_t lighting, fog;
        float start, perUnit;
    };
    EXPECT_FLOAT_EQ(recorder->ConstantsAt<Sent>(GpuStage::vertex, 1).perUnit, 1 / 20.0f);
}

TEST_F(States, TravelThroughAMap) {
    Call("gpu_set_tex_mip_bias_ext", Real(3), Real(-0.5));
    RenderStates.SetRenderState(RS_CULL_MODE, 2);
    int id = int(Call("gpu_get_state").real);
    auto before = RenderStates.DebugState();
    {
        ScopedLock lock(DsMutex);
        EXPECT_EQ(DsMap_Get(id)->Size(), 98);
        DsMap_Get(id)->AddCStr("magfilter9", 1, nullptr); // no such stage
        DsMap_Get(id)->AddCStr("colour", 1, nullptr);     // no such state
        DsMap_Get(id)->Set(ScopedValue("magfilter2"), Real(7));
    }
    RenderStates.SetDefaults();
    Call("gpu_set_state", Real(id));
    EXPECT_EQ(RenderStates.DebugState(), before);
    EXPECT_EQ(Call("gpu_get_tex_mip_bias_ext", Real(3)).real, -0.5);
    EXPECT_EQ(RenderStates.GetSamplerState(2, SS_MAG_FILTER), 7);
    DsMap_Destroy(id);
    EXPECT_EQ(Error("gpu_set_state", Real(id)), "gpu_set_state() - ds_map index is invalid");
}

TEST_F(States, LightsForShadersAndForTheDevice) {
    auto light = [](const char* name, const auto&... given) {
        return CallBuiltin(Light_Builtins(), name, given...);
    };
    light("draw_light_define_direction", Real(0), Real(0), Real(0), Real(2), Real(0xFFFFFF));
    light("draw_light_define_point", Real(1), Real(1), Real(2), Real(3), Real(50), Real(0x0000FF));
    light("draw_light_enable", Real(1), Real(1));
    light("draw_light_define_direction", Real(2), Real(0), Real(0), Real(0), Real(0));
    EXPECT_THAT(RealsOf(light("draw_light_get", Real(0))), ElementsAre(0, 0, 0, 0, -1, 1, 0xFFFFFFFFu));
    EXPECT_THAT(RealsOf(light("draw_light_get", Real(1))), ElementsAre(1, 1, 1, 2, 3, 50, 0xFF0000FFu));
    EXPECT_EQ(GR_Lights().lights[0].vector[2], 1);
    EXPECT_EQ(GR_Lights().lights[2].vector[0], 0) << "no direction is no reason for numbers that are none";

    DrawOnce();
    struct Sent {
        float ambient[4], directional[8][8], point[8][8];
    };
    auto sent = recorder->ConstantsAt<Sent>(GpuStage::vertex, 2);
    EXPECT_THAT(sent.point[1], ElementsAre(1, 2, 3, 50, 1, 0, 0, 1));
    EXPECT_THAT(sent.directional[0], ElementsAre(0, 1, 0, 1, 0, 0, 0, 0)) << "it is off";
    EXPECT_EQ(ErrorOf(Light_Builtins(), "draw_light_enable", Real(8), Real(1)),
              "Light index out of range - must be between 0 and 7 (inclusive)");
}

TEST_F(States, ConstantsComeBackAfterAShaderOfTheGame) {
    DrawOnce();
    recorder->calls.clear();
    StateManager_MarkDirty(GROUP_ALL_CONSTANTS | GROUP_BLEND);
    StateManager_Apply(false);
    EXPECT_THAT(recorder->calls, ElementsAre(StartsWith("blend")));
    EXPECT_THAT(CallsOfOneDraw(), testing::SizeIs(8)) << "four buffers, each filled and bound";
}

TEST_F(States, OverlaysLeaveNoTrace) {
    Matrix moved = IDENTITY_MATRIX;
    moved[12] = 5;
    GR_SetMatrix(MATRIX_WORLD, moved);
    RenderStates.SetRenderState(RS_CULL_MODE, 1);
    RenderStates.SetRenderState(RS_FOG, 1);
    auto matrices = GR_AllMatrices();
    GpuRecordedDraw before = DrawOnce();
    GR_PushOverlayState();
    EXPECT_EQ(DrawOnce().raster.cull, GpuCull::none);
    GR_PopOverlayState();
    EXPECT_EQ(DrawOnce().raster, before.raster);
    EXPECT_EQ(GR_AllMatrices(), matrices);
}

} // namespace
