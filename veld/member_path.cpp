/*
 * Finds out how an object can be put into a select, perhaps through selects inside it, and makes
 * the selects needed for that. nearest() searches the types and gives a path from the outermost
 * select to the fitting member; make() turns the path into linked selects, and veld_value_for()
 * puts the object into the innermost one.
 */
#include <veld/member_path.h>

#include <algorithm>

// Searches level by level, so a poor fit further out beats a perfect one deeper in. Within a level
// the lowest value wins, and the first of equals. The path is empty when nothing fits.
VeldMemberPath VeldMemberPath::nearest(VeldType* select, const Fit& fit) {
    struct Place {
        VeldType* select;
        std::size_t outer;
        unsigned member;
    };
    std::vector<Place> places{{select, 0, 0}};
    for (std::size_t level = 0, level_end = 1; level < level_end;) {
        unsigned best = VeldType::absent;
        Place found{};
        for (std::size_t i = level; i < level_end; ++i) {
            VeldType* of = places[i].select;
            for (unsigned member = 0; member < of->variables().size(); ++member) {
                VeldType* type = of->variables()[member].type->operator->();
                unsigned value = fit(of->variables()[member], type);
                if (value < best) {
                    best = value;
                    found = {of, i, member};
                }
                auto known = [type](const Place& place) { return place.select == type; };
                // Each select type is entered once, so selects that contain each other don't keep
                // the search going.
                if (type->kind() == VeldKind::select && std::none_of(places.begin(), places.end(), known))
                    places.push_back({type, i, member});
            }
        }
        if (best != VeldType::absent) {
            VeldMemberPath path;
            path.steps.push_back({found.select, found.member});
            // Goes back outwards to the select at 0, where the search began. If member 1 of S is
            // the select T, whose member 0 fits, the steps are (T, 0) and (S, 1), and then
            // reversed.
            for (std::size_t i = found.outer; i; i = places[i].outer)
                path.steps.push_back({places[places[i].outer].select, places[i].member});
            std::reverse(path.steps.begin(), path.steps.end());
            return path;
        }
        level = level_end;
        level_end = places.size();
    }
    return {};
}

VeldMemberPath VeldMemberPath::nearest(VeldType* select, const VeldType* of) {
    return nearest(select, [of](const VeldVariable&, const VeldType* type) { return of->distance(type); });
}

// Each new select becomes the value of the one before it. The innermost has its member chosen but
// no value yet; the caller has to supply that. An empty path gives null for both.
VeldUnion* VeldMemberPath::make(VeldDesignSection* section, VeldUnion*& innermost) const {
    VeldUnion* outermost = nullptr;
    innermost = nullptr;
    for (const Step& step : steps) {
        auto* select = static_cast<VeldUnion*>(step.select->creator()(section, nullptr, 0));
        if (!select) return nullptr;
        select->m_member = step.member;
        (innermost ? innermost->m_value.pointer : reinterpret_cast<void*&>(outermost)) = select;
        innermost = select;
    }
    return outermost;
}

// The way to the member for the object, or for what it holds when it is a select itself.
static VeldMemberPath way_for(VeldTypePtr& select, VeldObject*& object) {
    while (select->kind() == VeldKind::select && veld_is_object(object)) {
        VeldType* of = object->classType().operator->();
        VeldMemberPath path = VeldMemberPath::nearest(select.operator->(), of);
        if (!path.steps.empty() || of->kind() != VeldKind::select) return path;
        // Nothing takes this select as a whole, so what it holds is tried next. The caller's
        // pointer changes too, and has to be the one that is stored, since the path was found for
        // it.
        object = object->objectAt(0);
    }
    return {};
}

void* veld_value_for(VeldTypePtr& type, VeldObject* object, VeldDesignSection* section) {
    veld_share_aggregate(object);
    // An object that already is of the type is returned without a select around it.
    if (void* part = veld_cast(object, type)) return part;
    VeldMemberPath path = way_for(type, object);
    // Each thread may have sets outside all designs, but only one may take memory there. The object's design is this
    // thread's own.
    if (!section && !path.steps.empty()) section = object->design_section();
    VeldUnion* innermost;
    VeldUnion* select = path.make(section, innermost);
    // A select was made, so the path has a last step and `innermost` is set. The cast gives the
    // part of the object that this member's type expects.
    if (select)
        *innermost->slotAddress(nullptr, 0).as<void*>() = veld_cast(object, path.steps.back().type()->pointer());
    return select;
}

// Decides in the same way as veld_value_for() but makes nothing; the two have to stay in step.
bool veld_fits(VeldTypePtr& type, VeldObject* object) {
    return veld_cast(object, type) || !way_for(type, object).steps.empty();
}
