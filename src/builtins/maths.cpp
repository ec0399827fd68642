#include "builtins/maths.h"

#include <numbers>

#include "core/directions.h"
#include "script/argument_block.h"
#include "value/arguments.h"

namespace {

void CopyBest(RValue& result, int count, RValue** args, int (*find)(const RValue*, int)) {
    if (count < 1) {
        RValue_Assign(result, RValue::Real(0));
        return;
    }
    ArgumentBlock values(count);
    for (int index = 0; index < count; ++index)
        values[index] = *args[index];
    RValue_Assign(result, *args[find(values.Values(), count)]);
}

} // namespace

void Math_Max(RValue& result, int count, RValue** args) { CopyBest(result, count, args, Math_FindMax); }
void Math_Min(RValue& result, int count, RValue** args) { CopyBest(result, count, args, Math_FindMin); }

double Math_DegToRad(double degrees) { return degrees * std::numbers::pi / 180; }

float Math_PointDirection(float x1, float y1, float x2, float y2) { return Direction_Of(x2 - x1, y2 - y1); }

int Math_CompareReals(double left, double right) {
    const double difference = left - right;
    return difference == 0 ? 0 : difference < 0 ? -1 : 1;
}
