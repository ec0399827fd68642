// A sort for orders that game code decides. Such an order may contradict itself, which the sorts of the C and
// C++ libraries answer by reading beyond the end; this one always ends, with every element still there. Equal
// elements keep their order.
#pragma once

#include <algorithm>
#include <utility>
#include <vector>

namespace merge_sort_detail {

template<class Element, class BelongsBehind>
void Sort(Element* items, size_t count, Element* spare, BelongsBehind& belongsBehind) {
    if (count < 2) return;
    const size_t half = count / 2;
    Element *right = items + half, *const end = items + count;
    Sort(items, half, spare, belongsBehind);
    Sort(right, count - half, spare, belongsBehind);
    if (!belongsBehind(right[-1], *right)) return; // as for all of an array that is in order already

    Element *left = spare, *const leftEnd = std::move(items, right, spare);
    Element* out = items;
    while (left != leftEnd && right != end)
        *out++ = std::move(belongsBehind(*left, *right) ? *right++ : *left++);
    std::move(left, leftEnd, out); // what is left on the right is in its place
}

} // namespace merge_sort_detail

// `belongsBehind(a, b)` tells whether a, which stands in front of b, has to go behind it.
template<class Element, class BelongsBehind>
void MergeSort(std::vector<Element>& items, BelongsBehind belongsBehind) {
    std::vector<Element> spare(items.size() / 2);
    merge_sort_detail::Sort(items.data(), items.size(), spare.data(), belongsBehind);
}
