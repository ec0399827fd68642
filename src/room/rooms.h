// Rooms: the levels of a game. One class serves two kinds of them. The table below holds a template for each
// room of the data file: the room as it was designed, in which nothing ever happens. Entering a room copies
// its template into a live room (live_room.h), where instances live and everything can change.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "core/containers/robin_hood_map.h"
#include "core/memory_manager.h"
#include "object/instance.h"
#include "room/layers/layer_names.h"
#include "room/layers/linked_row.h"

class ByteReader;
class CCode;
class CPhysicsWorld;
class LayerElement;
class RoomLayer;
struct LayerInstanceElement;

constexpr int ROOM_VIEWS = 8;
constexpr int ROOM_BACKGROUNDS = 8;

// A picture behind the instances, or in front of them, in rooms without layers.
struct RoomBackground {
    bool background_visible = false;
    bool background_foreground = false;
    int32_t background_index = -1;
    float background_x = 0, background_y = 0;
    bool background_htiled = true, background_vtiled = true;
    float background_hspeed = 0, background_vspeed = 0;
    float background_xscale = 1, background_yscale = 1;
    uint32_t background_blend = 0xFFFFFF;
    float background_alpha = 1;
};

// What of the room is shown, and where in the window. Games with layers look through the camera, the others
// through the rectangle of the view itself.
struct RoomView {
    bool view_visible = false;
    float view_xview = 0, view_yview = 0, view_wview = 640, view_hview = 480;
    int32_t view_xport = 0, view_yport = 0, view_wport = 640, view_hport = 480;
    float view_angle = 0;
    int32_t view_hborder = 32, view_vborder = 32;
    int32_t view_hspeed = -1,
            view_vspeed = -1;     // the most that it moves in a frame; below 0 there is no limit
    int32_t view_object = -1;     // what it follows: an object or an instance
    int32_t view_surface_id = -1; // it is drawn into this surface, if there is one
    int32_t view_camera = -1;
};

// A piece of a background, placed freely in a room without layers.
struct RoomTile {
    float x = 0, y = 0;
    int32_t background = -1;
    int32_t left = 0, top = 0, width = 0, height = 0;
    float depth = 0;
    int32_t id = -1;
    float xscale = 1, yscale = 1;
    uint32_t blend = 0xFFFFFF;
    float alpha = 1;
    bool visible = true;
};

// An instance of the room's design.
struct RoomInstanceRecord {
    int32_t x = 0, y = 0;
    int32_t object = -1; // below 0 it is left out
    int32_t id = -1;
    int32_t creationCode = -1, preCreationCode = -1; // places in the list behind Code_GetCode
    float image_xscale = 1, image_yscale = 1;
    float image_speed = 1;
    int32_t image_index = 0;
    uint32_t image_blend = 0xFFFFFF;
    float image_alpha = 1;
    float image_angle = 0;
};

struct RoomPhysics {
    int32_t gravityX = 0, gravityY = 0;
    float pixelsToMetres = 0.1f;
};
struct PhysicsWorldDeleter {
    void operator()(CPhysicsWorld* world) const;
};

// How far a room has come with the events that begin and end it. Their code can save the game, which then
// goes on from here when it is loaded. Only during Room End it goes on as if the room had not begun to end.
enum RoomStage : int32_t {
    ROOM_CREATION,
    ROOM_GAME_START,
    ROOM_CODE,
    ROOM_START,
    ROOM_RUNS,
    ROOM_END,
    ROOM_IS_LEFT
};
struct RoomProgress {
    int32_t stage = ROOM_RUNS; // a RoomStage
    bool startsGame = false;
    std::vector<int32_t> created; // instances of the design, which get their creation events in turn
    int32_t position = 0;         // in there
    int32_t step = 0;             // of that one's creation
    static constexpr int32_t NOBODY = -1;
    int32_t next = 0; // the instance that hears next of the start or end of all this; 0 for the first
};

class CRoom : public EngineObject, public RoomInstances {
  public:
    CRoom();
    ~CRoom(); // without events: see Room_DeleteLive

    std::string name;
    std::string room_caption;
    int32_t room_speed = 30; // frames a second, in games without layers
    int32_t room_width = 640, room_height = 480;
    // `persistent` stands with the instances.
    uint32_t background_colour = 0xC0C0C0;
    bool background_showcolour = true;
    std::array<RoomBackground, ROOM_BACKGROUNDS> backgrounds;
    bool view_enabled = false;
    bool clearsViews = false;   // what all views are drawn into is cleared first
    bool clearsDisplay = false; // so is the window, and the depth of each view
    std::array<RoomView, ROOM_VIEWS> views;
    std::shared_ptr<CCode> creationCode; // null when there is none
    std::optional<RoomPhysics> physics;
    std::vector<RoomTile> tiles;

    // --- templates ---
    std::vector<RoomInstanceRecord> placedInstances;
    int32_t AddInstanceRecord(float x, float y, int32_t object); // answers the new instance's id

    // --- live rooms; live_room.h tells the order of things ---
    std::unique_ptr<CPhysicsWorld, PhysicsWorldDeleter> physicsWorld;
    RoomProgress progress;
    std::unordered_map<int32_t, int64_t> turnsOfTravellers; // by id: they may come back to this resting room
    // Makes this new room like the other one, whose instances of the design come alive if they are wanted.
    void CopyFrom(const CRoom& source, bool createInstances);
    static void GiveCreationCode(CInstance& instance, const RoomInstanceRecord& record);
    void ApplyActivation();                             // each instance moves to the list that it belongs to
    void RemoveDeadInstances(bool throughCurrentFrame); // true: also what a rollback session holds back
    // The events of that, but nothing leaves the room. True when there were any.
    bool DestroyPendingInstances(bool throughCurrentFrame);
    void CleanUpPersistentInstances();
    void RemoveInstance(CInstance* instance); // which lives on elsewhere
    void DeleteActiveInstances();             // without events
    void DeleteDeactivatedInstances();
    void UpdateLayers();      // scrolls and animates them, once a step
    void ScrollBackgrounds(); // once a frame
    void SortTiles();         // the greatest depth first

    // --- layers; layers.h has what changes them ---
    LinkedRow<RoomLayer> layers; // the smallest depth first, which is in front
    DepthIndex<int32_t, RoomLayer> layersByDepth;
    LayerNames layersByName;
    CRobinHoodMap<int32_t, RoomLayer*> layersById{128};
    CRobinHoodMap<int32_t, LayerElement*> elementsById{128};
    CRobinHoodMap<int32_t, LayerInstanceElement*> elementsByInstance{128};
    int64_t lastElementPlace = 0;            // where a search in elementsById ended last
    std::vector<int32_t> sequenceElementIds; // of the elements whose sequence plays
    std::vector<int32_t> effectLayerIds;     // of the layers that carry an effect
    std::vector<int32_t> wakingElementIds;   // put on a layer for instances that have woken in this stage
    void AddSequenceElementId(int32_t id) { sequenceElementIds.push_back(id); }
    void RemoveSequenceElementId(int32_t id);
    void AddFXLayer(int32_t id);
    void RemoveFXLayer(int32_t id);
    void ClearFXLayers() { effectLayerIds.clear(); }

  private:
    void CopyViews(const CRoom& source);
    void CreatePlacedInstance(const RoomInstanceRecord& record);
    void Delete(CInstance* instance);
};

// --- the table of templates ---
extern std::vector<std::unique_ptr<CRoom>> RoomTemplates; // null for empty places
void Room_Init();
bool Room_Load(ByteReader chunk, const ByteReader& file);
void Room_LoadOrder(std::vector<int32_t> order); // in which the next and the previous room are found
void Room_Free();                                // live rooms included
extern int32_t LastTileID;

int32_t Room_Count();           // empty places included
int32_t Room_CountValid();      // without them
CRoom* Room_Get(int32_t index); // null when there is none
bool Room_Exists(int32_t index);
int32_t Room_Find(const char* name);  // -1 when there is none
const char* Room_Name(int32_t index); // "<undefined>" when there is none

// By the order; -1 when there is none.
int32_t Room_First();
int32_t Room_Last();
int32_t Room_Next(int32_t index);
int32_t Room_Previous(int32_t index);

int32_t Room_Add();                                    // answers the new room's index
int32_t Room_Duplicate(int32_t index);                 // -1 when there is no such room
bool Room_Assign(int32_t destination, int32_t source); // false when either does not exist
