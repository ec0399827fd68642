#include "sprite/editing/sprite_adding.h"

#include "core/consoles.h"
#include "data/structures/ds_maps.h"
#include "files/load_save.h"
#include "network/http/http_requests.h"
#include "script/errors.h"
#include "sprite/upcalls.h"

namespace {

int CreateEventMap(const char* url, int32_t sprite, int32_t httpStatus, bool hasData) {
    return DsMap_CreateWithValues(
        {{"filename", url}, {"id", sprite}, {"http_status", httpStatus}, {"status", hasData ? 0 : -1}});
}

// A request that cannot even start ends in its event all the same.
void StartDownload(int32_t index, const char* url, const SpriteOptions& options) {
    const int32_t bits = options.precise * SPRITE_PRECISE | options.transparent * SPRITE_TRANSPARENT |
                         options.smooth * SPRITE_SMOOTH | options.preload * SPRITE_PRELOAD;
    auto* request = new SpriteAddRequest{index, options.frames, options.xOrigin, options.yOrigin, bits};
    if (Http_Get(url, Sprite_AddCompletion, Sprite_FreeAddRequest, request) >= 0) return;
    delete request;
    AsyncEvent_Post(CreateEventMap(url, index, 0, false), ASYNC_IMAGE_LOADED);
}

SpriteOptions OptionsOf(const SpriteAddRequest& request) {
    return {.frames = request.frames,
            .precise = (request.optionBits & SPRITE_PRECISE) != 0,
            .transparent = (request.optionBits & SPRITE_TRANSPARENT) != 0,
            .smooth = (request.optionBits & SPRITE_SMOOTH) != 0,
            .preload = (request.optionBits & SPRITE_PRELOAD) != 0,
            .xOrigin = request.xOrigin,
            .yOrigin = request.yOrigin};
}

// No game code is running that could catch an error, and what a server sends must not end the game.
bool Decode(CSprite& sprite, std::span<const uint8_t> data, const SpriteOptions& options) {
    try {
        return sprite.LoadFromImageData(data, options);
    } catch (const WZZVLException&) {
        return false;
    }
}

} // namespace

int32_t Sprite_New() { return Sprite_Append(std::make_unique<CSprite>()); }

int32_t Sprite_Add(const char* fileOrUrl, const SpriteOptions& options) {
    if (!fileOrUrl) return -1;
    if (Http_IsUrl(fileOrUrl)) {
        const int32_t index = Sprite_New();
        StartDownload(index, fileOrUrl, options);
        return index;
    }
    auto sprite = std::make_unique<CSprite>();
    return sprite->LoadFromAnyFile(fileOrUrl, options) ? Sprite_Append(std::move(sprite)) : -1;
}

int32_t Sprite_Duplicate(int32_t index) {
    const CSprite* source = Sprite_Get(index);
    if (!source) return -1;
    auto copy = std::make_unique<CSprite>();
    copy->Assign(*source);
    copy->playbackSpeed = source->playbackSpeed;
    copy->playbackSpeedType = source->playbackSpeedType;
    copy->MakeEditable();
    return Sprite_Append(std::move(copy));
}

bool Sprite_Replace(int32_t index, const char* fileOrUrl, const SpriteOptions& options) {
    const bool isUrl = Http_IsUrl(fileOrUrl);
    if (!isUrl && LoadSave_FindFile(fileOrUrl).empty()) return false;
    CSprite* sprite = Sprite_GetOrRefill(index);
    if (!sprite) return false;
    if (isUrl) {
        StartDownload(index, fileOrUrl, options);
        return false;
    }
    const bool loaded = sprite->LoadFromFile(fileOrUrl, options);
    Sprite_MarkInstancesDirty(index);
    return loaded;
}

bool Sprite_Assign(int32_t destination, int32_t source) {
    CSprite* sprite = Sprite_Exists(source) ? Sprite_GetOrRefill(destination) : nullptr;
    if (!sprite) return false;
    sprite->Assign(*Sprite_Get(source));
    Sprite_MarkInstancesDirty(destination);
    return true;
}

// --- pictures that arrive later ----------------------------------------------------------------------------

SpriteAddRequest* Sprite_NewForExtension(int32_t xOrigin, int32_t yOrigin, int32_t frames,
                                         int32_t optionBits) {
    return new SpriteAddRequest{Sprite_New(), frames, xOrigin, yOrigin, optionBits};
}

int Sprite_AddCompletion(HTTP_REQ_CONTEXT* request, void* userData, int32_t& map) {
    constexpr int32_t HTTP_OK = 200;
    const auto& wanted = *static_cast<const SpriteAddRequest*>(userData);
    const char* url = request->url ? request->url.get() : "";
    const bool hasData = !Http_Failed(*request) && request->received > 0 && request->data;
    map = CreateEventMap(url, wanted.sprite, request->httpStatus, hasData);
    CSprite* sprite = Sprite_Get(wanted.sprite);
    if (request->httpStatus == HTTP_OK && hasData && sprite) {
        if (!Decode(*sprite, {request->data.get(), size_t(request->received)}, OptionsOf(wanted)))
            OutputConsole.Output("Failed to decode data in Sprite_Add %s\n", url);
        Sprite_MarkInstancesDirty(wanted.sprite);
    }
    return ASYNC_IMAGE_LOADED;
}

void Sprite_FreeAddRequest(HTTP_REQ_CONTEXT* request) {
    delete static_cast<SpriteAddRequest*>(request->userData);
}
