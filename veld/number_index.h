// Which object of a design has a number. Internal.
#pragma once

#include <veld/object.h>

#include <unordered_map>

// Of several with the same number the one made first has it; it also keeps it when the design is written.
class VeldNumberIndex {
public:
    VeldObject* find(VeldDesign* design, std::uint64_t number);
    void changed(VeldObject* object, std::uint64_t before, std::uint64_t now);

private:
    // Some may have been deleted, or have another number meanwhile.
    std::unordered_multimap<std::uint64_t, VeldObject*> m_objects;
    bool m_complete = false;  // until somebody asks, only what walks don't find is entered
};
