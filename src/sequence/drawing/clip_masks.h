// Cuts a subject to the shape of a mask, with the stencil buffer: the mask is drawn unseen, then the subject
// where it was, then the mask again to take its marks away. Clips may lie within the mask or the subject of
// others, or beside them: each leaves the stencil and the render states as it found them.
#pragma once

#include <functional>

void ClipMask_Draw(const std::function<void()>& drawMask, const std::function<void()>& drawSubject);
