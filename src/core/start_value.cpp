#include "core/start_value.h"

#include <utility>
#include <vector>

namespace {

std::vector<std::function<void()>>& All() {
    static auto& all = *new std::vector<std::function<void()>>;
    return all;
}

} // namespace

void StartValue::Enter(std::function<void()> putBack) { All().push_back(std::move(putBack)); }

void StartValue::PutAllBack() {
    for (const std::function<void()>& putBack : All())
        putBack();
}
