// Does for every value of a design what its getter does.
#pragma once

#include <meklib/meklib.h>

// slot is the address of the field, counted in bytes from walk.start(). Aggregates are tested
// first, whatever field.kind says of them, and what is neither aggregate, object nor select is
// passed over.
inline void look_at_everything(VeldDesign* design) {
    for (VeldWalk walk(design, nullptr); walk.next();)
        for (const VeldField& field : walk.type()->fields()) {
            char* slot = static_cast<char*>(walk.start()) + field.offset;
            if (field.type->aggregate_kind() != VeldAggregateKind::none)
                veld_aggregate(walk.object(), *reinterpret_cast<VeldAggregate**>(slot), field.type->pointer());
            else if (field.kind == VeldKind::object || field.kind == VeldKind::select)
                veld_reference(walk.object(), *reinterpret_cast<void**>(slot));
        }
}
