#include <veld/store.h>

#include <algorithm>
#include <climits>
#include <cstdlib>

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
                if (type->kind() == VeldKind::select && std::none_of(places.begin(), places.end(), known))
                    places.push_back({type, i, member});
            }
        }
        if (best != VeldType::absent) {
            VeldMemberPath path;
            path.steps.push_back({found.select, found.member});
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

VeldTypePtr& VeldUnion::classType() { return veldtype_VeldUnion; }

VeldDataPtr VeldUnion::slotAddress(VeldAttribute*, unsigned) { return &m_value; }

static VeldKind member_kind(VeldObject* select, unsigned member) {
    const auto& members = select->classType()->variables();
    return member < members.size() ? members[member].type->operator->()->kind() : VeldKind::none;
}

void VeldUnion::drop_text() noexcept {
    if (design_section()) return;
    VeldKind held = member_kind(this, m_member);
    if (held == VeldKind::text || held == VeldKind::binary) std::free(m_value.text);
}

void VeldUnion::member(unsigned member) noexcept {
    // The name that a file gave to a value says more than the member's, and need not be true of another one.
    if (is_noted()) VeldNotes::of(this).forget(this, VeldNotes::keyword_slot());
    if (member == m_member) return;
    drop_text();
    m_member = member;
    m_value = {};
    if (member_kind(this, member) == VeldKind::enumeration) m_value.integer = -1;
}

char VeldUnion::putAttribute(const char* name) {
    unsigned member = classType()->find_variable(name);
    if (member == no_member) return 0;
    this->member(member);
    return 1;
}

// The way to the member for the object, or for what it holds when it is a select itself.
static VeldMemberPath way_for(VeldTypePtr& select, VeldObject*& object) {
    while (select->kind() == VeldKind::select && veld_is_object(object)) {
        VeldType* of = object->classType().operator->();
        VeldMemberPath path = VeldMemberPath::nearest(select.operator->(), of);
        if (!path.steps.empty() || of->kind() != VeldKind::select) return path;
        object = object->objectAt(0);
    }
    return {};
}

void* veld_value_for(VeldTypePtr& type, VeldObject* object, VeldDesignSection* section) {
    veld_share_aggregate(object);
    if (void* part = veld_cast(object, type)) return part;
    VeldMemberPath path = way_for(type, object);
    VeldUnion* innermost;
    VeldUnion* select = path.make(section, innermost);
    if (select)
        *innermost->slotAddress(nullptr, 0).as<void*>() = veld_cast(object, path.steps.back().type()->pointer());
    return select;
}

bool veld_fits(VeldTypePtr& type, VeldObject* object) {
    return veld_cast(object, type) || !way_for(type, object).steps.empty();
}

void VeldUnion::put(unsigned member, void* value) {
    if (classType()->variables()[member].type->operator->()->aggregate_kind() != VeldAggregateKind::none)
        veld_share_aggregate(value);
    this->member(member);
    veld_store(this, m_value.pointer, value);
}

void VeldUnion::put(unsigned member, double value) {
    this->member(member);
    veld_store(this, m_value.real, value);
}

void VeldUnion::put(unsigned member, int value) {
    this->member(member);
    veld_store(this, m_value.integer, value);
}

void VeldUnion::put(unsigned member, char value) {
    this->member(member);
    veld_store(this, m_value.byte, value);
}

void VeldUnion::put(unsigned member, const char* value) {
    char* text = member == m_member ? m_value.text : nullptr;
    veld_update_prim(this, &text, value);  // the value may be the text that changing the member drops
    this->member(member);
    veld_store(this, m_value.text, text);
}

void* VeldUnion::other_reference(VeldTypePtr& type) {
    VeldKind held = member_kind(this, m_member);
    if (held != VeldKind::object && held != VeldKind::select && held != VeldKind::objects) return nullptr;
    void* part = veld_reference(this, m_value.pointer);
    if (!part) return nullptr;
    VeldType* member = classType()->variables()[m_member].type->operator->();
    return veld_cast(member->address()(part), type);
}

double VeldUnion::other_number() {
    switch (member_kind(this, m_member)) {
        case VeldKind::real:
            return m_value.real;
        case VeldKind::integer:
            return m_value.integer;
        default:
            return 0;
    }
}

int VeldUnion::other_integer() {
    double number = other_number();
    return number >= INT_MIN && number <= INT_MAX ? static_cast<int>(number) : 0;
}

char VeldUnion::other_byte() {
    VeldKind held = member_kind(this, m_member);
    return held == VeldKind::boolean || held == VeldKind::logical ? m_value.byte : 0;
}

char* VeldUnion::other_text() {
    VeldKind held = member_kind(this, m_member);
    return held == VeldKind::text || held == VeldKind::binary ? m_value.text : nullptr;
}
