// The events of instances that leave the room or one of its views, or stand on the edge of one.
#pragma once

void HandleOther(); // one stage of the step
