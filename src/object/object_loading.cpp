// The chunk of the data file that describes the objects. Damaged offsets and counts end in the readers, whose
// messages name the chunk.
#include "object/objects.h"
#include "object/record_allowance.h"
#include "script/game_code.h"

bool VersionMarker = false;

namespace {

constexpr int FIRST_VERSION_WITH_PHYSICS = 6;
constexpr int FIRST_VERSION_WITH_FRICTION = 9;
constexpr size_t ACTION_CODE = 32; // where an action's record names its code

// Files of one make carry a mark in the top bit of the sprite's number.
int32_t ReadSprite(ByteReader& record) {
    constexpr uint32_t MARK = 0x80000000, NO_SPRITE_NUMBER = 0x70000000;
    const uint32_t value = record.ReadUInt32();
    if (value & NO_SPRITE_NUMBER) return static_cast<int32_t>(value);
    if (value & MARK) VersionMarker = true;
    return static_cast<int32_t>(value & ~MARK);
}

void LoadPhysics(CObject& object, ByteReader& record, RecordAllowance& allowance) {
    ObjectPhysics& physics = object.physics;
    object.usesPhysics = record.ReadBool32();
    physics.sensor = record.ReadBool32();
    physics.shape = record.ReadInt32();
    physics.density = record.ReadFloat();
    physics.restitution = record.ReadFloat();
    physics.group = record.ReadInt32();
    physics.linearDamping = record.ReadFloat();
    physics.angularDamping = record.ReadFloat();
    physics.shapePoints.resize(allowance.ReadCount(record, sizeof(ObjectPhysics::Point)));
    physics.friction = 0.2f;
    if (GameCode.bytecodeVersion >= FIRST_VERSION_WITH_FRICTION) {
        physics.friction = record.ReadFloat();
        physics.awake = record.ReadBool32();
        physics.kinematic = record.ReadBool32();
    }
    for (ObjectPhysics::Point& point : physics.shapePoints) {
        point.x = record.ReadFloat();
        point.y = record.ReadFloat();
    }
}

void LoadEvents(CObject& object, ByteReader& record, const ByteReader& file, RecordAllowance& allowance) {
    const int32_t typeCount = allowance.ReadCount(record, 4);
    for (int32_t type = 0; type < typeCount; ++type) {
        const uint32_t listOffset = record.ReadUInt32();
        if (!listOffset) continue;
        ByteReader list = file.At(listOffset);
        for (int32_t left = allowance.ReadCount(list, 4); left > 0; --left) {
            const uint32_t offset = list.ReadUInt32();
            if (!offset) continue;
            ByteReader entry = file.At(offset);
            const int32_t subtype = entry.ReadInt32();
            object.DefineEvent(type, subtype, ObjectEvent_Load(entry, file, object.index));
        }
    }
}

CObject* LoadObject(int32_t index, ByteReader record, const ByteReader& file, RecordAllowance& allowance) {
    const uint32_t nameOffset = record.ReadUInt32();
    auto object = std::make_unique<CObject>(index, nameOffset ? file.TextAt(nameOffset) : "");
    object->spriteIndex = ReadSprite(record);
    object->visible = record.ReadBool32();
    object->managed = record.ReadBool32();
    object->solid = record.ReadBool32();
    object->depth = record.ReadInt32();
    object->persistent = record.ReadBool32();
    object->parentIndex = record.ReadInt32();
    object->maskIndex = record.ReadInt32();
    if (GameCode.bytecodeVersion >= FIRST_VERSION_WITH_PHYSICS) LoadPhysics(*object, record, allowance);
    LoadEvents(*object, record, file, allowance);
    return object.release();
}

} // namespace

std::unique_ptr<ObjectEvent> ObjectEvent_Load(ByteReader actions, const ByteReader& file, int32_t owner) {
    std::unique_ptr<ObjectEvent> event(new ObjectEvent{nullptr, owner});
    const uint32_t first = actions.ReadCount(4) > 0 ? actions.ReadUInt32() : 0;
    if (!first) return event;
    ByteReader action = file.At(first);
    action.Skip(ACTION_CODE);
    const int32_t code = action.ReadInt32();
    if (Game_IsCompiled() || GameCode.hasBytecode) event->code = std::make_unique<CCode>(code);
    return event;
}

bool Object_Load(ByteReader chunk, const ByteReader& file) {
    RecordAllowance allowance(file);
    ObjectCount = chunk.ReadCount(4);
    for (int32_t index = 0; index < ObjectCount; ++index) {
        const uint32_t offset = chunk.ReadUInt32();
        if (offset) ObjectTable.Add(index, LoadObject(index, file.At(offset), file, allowance));
    }
    Object_LinkAll();
    InternalObjectIndex = Object_Add();
    return true;
}
