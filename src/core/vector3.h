// A place or a direction in space, as cameras, lights and sounds have them.
#pragma once

struct Vector3 {
    float x = 0, y = 0, z = 0;
};

inline float Vector_Dot(Vector3 a, Vector3 b) { return a.x * b.x + a.y * b.y + a.z * b.z; }
inline Vector3 Vector_Cross(Vector3 a, Vector3 b) {
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}
