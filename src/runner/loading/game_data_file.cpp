#include "runner/loading/game_data_file.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <string_view>
#include <vector>

#include "audio/audio_groups.h"
#include "audio/sounds.h"
#include "core/byte_reader.h"
#include "core/consoles.h"
#include "core/game_format.h"
#include "graphics/shaders/shaders.h"
#include "graphics/textures/texture_groups.h"
#include "graphics/textures/texture_pages.h"
#include "motion/paths.h"
#include "object/objects.h"
#include "object/time/timelines.h"
#include "particle/particle_drawing.h"
#include "room/cameras/cameras.h"
#include "room/effects/effect_infos.h"
#include "room/rooms.h"
#include "runner/loading/chunks.h"
#include "runner/loading/code_chunks.h"
#include "runner/loading/game_header.h"
#include "runner/loading/game_linking.h"
#include "runner/loading/game_options.h"
#include "runner/loading/languages.h"
#include "runner/registration/function_registration.h"
#include "script/game_code.h"
#include "script/scripts.h"
#include "script/variable_names.h"
#include "script/variables.h"
#include "sequence/sequence_loading.h"
#include "sprite/backgrounds.h"
#include "sprite/sprites.h"
#include "sprite/tags/asset_tags.h"
#include "system/extensions/extension_packages.h"
#include "text/fonts.h"
#include "value/collector/collector.h"
#include "value/collector/object_release.h"

namespace {

using ChunkReader = bool (*)(ByteReader chunk, const ByteReader& file);

// --- readers of this folder that are no more than a step --------------------------------------------------

bool Header_Enter(ByteReader chunk, const ByteReader& file) {
    StartupConsole.Output("Get Header Information\n");
    Header_Read(chunk, file);
    GameCode.bytecodeVersion = Header.bytecodeVersion;
    LastInstanceID = std::max(Header.lastInstanceId, FIRST_INSTANCE_ID); // smaller ids would name objects
    StartupConsole.Output("InitZVLFunctions\n");
    InitZVLFunctions({.layers = LayersEnabled, .store = Header.fromStore});
    return true;
}

bool Header_Load(ByteReader, const ByteReader&) {
    Room_LoadOrder(Header.roomOrder);
    LastTileID = Header.nextTileId;
    return true;
}

bool SoundData_Load(ByteReader chunk, const ByteReader& file) {
    Audio_WAVs(chunk, file, 0);
    return true;
}

bool Skip(ByteReader, const ByteReader&) { return true; }

bool NineSlice_Load(ByteReader, const ByteReader&) {
    DebugConsole.Output("Nine-slice resource type not handled yet\n");
    return true;
}

bool EmbeddedImages_Load(ByteReader chunk, const ByteReader& file) {
    if (!EmbeddedImage_Load(chunk, file)) return false;
    Particle_LoadShapeImages();
    return true;
}

// --- every kind of chunk -----------------------------------------------------------------------------------

struct ChunkKind {
    const char* id;
    ChunkReader firstPass;
    ChunkReader secondPass;
};

constexpr ChunkKind CHUNK_KINDS[] = {
    {"GEN8", Header_Enter, Header_Load},
    {"GEN7", Header_Enter, Header_Load},
    {"GENL", Header_Enter, Header_Load},
    {"STRG", Strings_Load, Skip},
    {"CODE", CodeEntries_Load, Instructions_Load},
    {"VARI", VARI_Load, Skip},
    {"FUNC", Skip, Function_Load},
    {"SCPT", Skip, Script_Load},
    {"GLOB", Skip, GlobalScripts_Load},
    {"ZVEN", Skip, GameEndScripts_Load},
    {"OPTN", Skip, Option_Load},
    {"LANG", Skip, Language_Load},
    {"EXTN", Skip, Extension_Load},
    {"SOND", Skip, Audio_Load},
    {"AGRP", Skip, AudioGroup_Load},
    {"AUDO", Skip, SoundData_Load},
    {"SPRT", Skip, Sprite_Load},
    {"BGND", Skip, Background_Load},
    {"FONT", Skip, Font_Load},
    {"TAGS", Skip, Tags_Load},
    {"PATH", Skip, Path_Load},
    {"TMLN", Skip, TimeLine_Load},
    {"OBJT", Skip, Object_Load},
    {"ROOM", Skip, Room_Load},
    {"SHDR", Skip, Shader_Load},
    {"FEDS", Skip, FX_Load},
    {"ACRV", Skip, AnimCurve_Load},
    {"SEQN", Skip, Sequence_Load},
    {"TPAG", Skip, TexturePages_LoadEntries},
    {"TGIN", Skip, TextureGroup_Load},
    {"TXTR", Skip, Texture_Load},
    {"EMBI", Skip, EmbeddedImages_Load},
    {"NINE", Skip, NineSlice_Load},
    {"DAFL", Skip, Skip},
    {"HELP", Skip, Skip},
    {"RASP", Skip, Skip},
    {"PSPS", Skip, Skip},
    {"STAT", Skip, Skip},
};

const ChunkKind* FindKind(const std::string& id) {
    auto kind = std::ranges::find_if(CHUNK_KINDS, [&id](const ChunkKind& kind) { return kind.id == id; });
    return kind != std::end(CHUNK_KINDS) ? kind : nullptr;
}

std::vector<DataChunk> OpenImage(uint8_t* image, size_t size) {
    GameDataFault.clear();
    std::vector<DataChunk> chunks = Chunks_Read({image, size, "data file"});
    GameImage = {image};
    for (const DataChunk& chunk : chunks)
        if (chunk.kind == "CODE") GameImage = {image, chunk.contents.Begin(), chunk.contents.End()};
    return chunks;
}

bool Fail(const DamagedData& damage) {
    GameDataFault = std::string("The game cannot start: ") + damage.what();
    return false;
}

} // namespace

std::string GameDataFault;

// --- first pass --------------------------------------------------------------------------------------------

bool Code_Load(uint8_t* image, size_t size) {
    GameCode = {};
    try {
        const ByteReader file(image, size, "data file");
        for (const DataChunk& chunk : OpenImage(image, size)) {
            const ChunkKind* kind = FindKind(chunk.kind);
            if (chunk.contents.Remaining() > 0 && kind) kind->firstPass(chunk.contents, file);
        }
        return true;
    } catch (const DamagedData& damage) {
        return Fail(damage);
    }
}

// --- second pass -------------------------------------------------------------------------------------------

namespace {

// Whatever is made while a game loads stays, so it is born old and the collector rarely looks at it.
class LoadingGeneration {
  public:
    LoadingGeneration() { GC_SetBirthGeneration(GC_OLDEST_GENERATION); }
    ~LoadingGeneration() { GC_SetBirthGeneration(0); }
    LoadingGeneration(const LoadingGeneration&) = delete;
    LoadingGeneration& operator=(const LoadingGeneration&) = delete;
};

void Cameras_Init() {
    Cameras.ResetScripts();
    if (LayersEnabled) Camera_CreateDefault();
}

// Every folder with a table of resources empties it before the chunks fill it.
constexpr void (*RESOURCE_TABLES[])() = {
    Extension_FreeAll, Script_Init,    TexturePages_Init, TextureGroup_Init, Sprite_Init, Background_Init,
    Font_Init,         Path_Init,      Object_Init,       TimeLine_Init,     Room_Init,   Cameras_Init,
    Audio_FreeSounds,  Shader_FreeAll, FX_ForgetInfos,    Tags_Init,
};

void CreateGlobalObject() {
    const int slots = std::max(GameCode.globalVariableCount, GameCode.structSlotCount);
    GlobalObject = WZObjectBase_Alloc(slots, VALUE_UNSET, OBJECT_STRUCT, false);
    GlobalScope = GlobalObject;
    ObjectContainer = new GCObjectContainer();
    GlobalObject->AddObject("ObjectContainer", ObjectContainer, 0);
    if (GC_On) GC_StartThread();
}

bool ReadChunk(const DataChunk& chunk, const ByteReader& file) {
    const size_t length = chunk.contents.Remaining();
    StartupConsole.Output("Process Chunk: %s   %u  (%4.2fMB)\n", chunk.kind.c_str(),
                          static_cast<unsigned>(length), static_cast<double>(length) / (1 << 20));
    if (length == 0) return true;
    const ChunkKind* kind = FindKind(chunk.kind);
    if (!kind) {
        int32_t number;
        std::memcpy(&number, chunk.kind.data(), sizeof number);
        DebugConsole.Output("unknown Chunk %s:%d\n", chunk.kind.c_str(), number);
        return false;
    }
    return kind->secondPass(chunk.contents, file);
}

} // namespace

bool LoadCodeChunks(uint8_t* image, size_t size) {
    // Functions are found by their names, and so the scripts and extensions must be known.
    constexpr std::string_view NEEDED[] = {"EXTN", "SCPT", "FUNC", "CODE"};
    try {
        const ByteReader file(image, size, "data file");
        for (const DataChunk& chunk : OpenImage(image, size))
            if (std::ranges::count(NEEDED, chunk.kind)) ReadChunk(chunk, file);
        return true;
    } catch (const DamagedData& damage) {
        return Fail(damage);
    }
}

bool LoadGameChunks(uint8_t* image, size_t size) {
    StartupConsole.Output("initialise everything! %p, %u\n", static_cast<void*>(image),
                          static_cast<unsigned>(size));
    for (void (*emptyTable)() : RESOURCE_TABLES)
        emptyTable();
    Link_RegisterVariables();
    Code_Variable_EndDeclarations();
    LoadingGeneration generation;
    CreateGlobalObject();
    if (!image) return false;
    bool complete = true;
    try {
        const ByteReader file(image, size, "data file");
        for (const DataChunk& chunk : OpenImage(image, size))
            complete = ReadChunk(chunk, file) && complete;
    } catch (const DamagedData& damage) {
        return Fail(damage);
    }
    Link_ResolveReferences();
    return complete;
}
