// The way to a value through selects in each other. Internal.
#pragma once

#include <veld/design.h>
#include <veld/union.h>

#include <functional>

// A member of a select, and those of the selects around it that lead there.
struct VeldMemberPath {
    struct Step {
        VeldType* select;
        unsigned member;
        VeldType* type() const { return select->variables()[member].type->operator->(); }
    };
    std::vector<Step> steps;  // the outermost select first; none when nothing fits
    bool renamed = false;     // the member is that of a type on which the one asked for is declared

    // Looks for a member in a select, then in the selects among its members, and so on. `fit` tells how well a member
    // fits: the lower the better, `absent` not at all.
    using Fit = std::function<unsigned(const VeldVariable&, const VeldType*)>;
    static VeldMemberPath nearest(VeldType* select, const Fit& fit);
    // The member for an object: nearest to its class, in as few selects as possible.
    static VeldMemberPath nearest(VeldType* select, const VeldType* of);

    // New selects along the path, the last one without its value; null when there is no memory.
    VeldUnion* make(VeldDesignSection* section, VeldUnion*& innermost) const;
};

// What a slot of the type can hold of the object: its part of that type, or a new select that holds it. Null when
// neither exists.
void* veld_value_for(VeldTypePtr& type, VeldObject* object, VeldDesignSection* section);
bool veld_fits(VeldTypePtr& type, VeldObject* object);
