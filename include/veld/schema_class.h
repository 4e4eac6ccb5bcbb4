// What the classes of a schema are made of. A class states its supertypes, attributes and members; all that is
// alike for every class stands here.
//
//     extern MY_API VeldTypePtr veldtype_my_circle;
//     class VELD_CLASS my_circle : public virtual my_conic {
//         VELD_ENTITY(MY_API, my_circle, my_conic)
//     public:
//         double radius() { return m_radius; }
//         void radius(double value) { veld_store(this, m_radius, value); }
//     private:
//         double m_radius = 0;
//     };
//
// and in its source file
//
//     VELD_REGISTER_ENTITY(my_circle, "circle", "my_schema") {
//         type->variable(veldtype_double, "radius", &m_radius);
//     }
//
// Types once registered are never forgotten, so a plug-in that has such classes must stay loaded: link it with
// -Wl,-z,nodelete.
#pragma once

#include <veld/aggregate.h>
#include <veld/union.h>
#include <veld/values.h>

template <class... T> struct VeldTypes {};

// The table of a class's virtual functions must be the library's own: a plug-in that has made objects may be unloaded
// before their design is closed. On Windows the table belongs to where the constructor is compiled, elsewhere to where
// the destructor is.
#if defined(_WIN32)
#define VELD_CONSTRUCTOR_(API, X) API X() noexcept;
#define VELD_DEFINE_CONSTRUCTOR_(X) \
    X::X() noexcept {}
#define VELD_AGGREGATE_CONSTRUCTOR_(API, A) API explicit A(unsigned capacity = 0) noexcept;
#define VELD_DEFINE_AGGREGATE_CONSTRUCTOR_(A) \
    A::A(unsigned capacity) noexcept : veld_base(capacity) {}
#else
#define VELD_CONSTRUCTOR_(API, X) X() noexcept = default;
#define VELD_DEFINE_CONSTRUCTOR_(X)
#define VELD_AGGREGATE_CONSTRUCTOR_(API, A) \
    explicit A(unsigned capacity = 0) noexcept : veld_base(capacity) {}
#define VELD_DEFINE_AGGREGATE_CONSTRUCTOR_(A)
#endif

// In an entity class; its direct supertypes follow the name, or VeldStructure when it has none.
#define VELD_ENTITY(API, X, ...)                               \
    VELD_ALLOCATION(X)                                         \
    VELD_CONSTRUCTOR_(API, X)                                  \
    API ~X() override;                                         \
    VeldTypePtr& classType() override { return veldtype_##X; } \
    using veld_supertypes = VeldTypes<__VA_ARGS__>;            \
    VELD_LOCAL void veld_attributes(VeldType* type);           \
                                                               \
private:

// In a select class.
#define VELD_SELECT(API, X)                                    \
    VELD_ALLOCATION(X)                                         \
    VELD_CONSTRUCTOR_(API, X)                                  \
    API ~X() override;                                         \
    VeldTypePtr& classType() override { return veldtype_##X; } \
    VELD_LOCAL static void veld_members(VeldType* type);

// An aggregate class: VELD_LIST(MY_API, ListOfmy_circle, my_circle). X is a class or an enumerated type.
#define VELD_LIST(API, A, X) VELD_AGGREGATE_(API, A, X, List)
#define VELD_SET(API, A, X) VELD_AGGREGATE_(API, A, X, Set)
#define VELD_BAG(API, A, X) VELD_AGGREGATE_(API, A, X, Bag)
#define VELD_ARRAY(API, A, X) VELD_AGGREGATE_(API, A, X, Array)

#define VELD_AGGREGATE_(API, A, X, Kind)                                 \
    class VELD_CLASS A : public VeldAggregateBase<A, X>::Kind {          \
        VELD_ALLOCATION(A)                                               \
        VELD_AGGREGATE_CONSTRUCTOR_(API, A)                              \
        API ~A() override;                                               \
        using veld_kind = Veld##Kind;                                    \
        static VeldTypePtr& veld_element_type() { return veldtype_##X; } \
    };

template <class A, class X, bool is_enumeration = std::is_enum_v<X>> struct VeldAggregateBase {
    using List = VeldListOf<A, X>;
    using Set = VeldSetOf<A, X>;
    using Bag = VeldBagOf<A, X>;
    using Array = VeldArrayOf<A, X>;
};
template <class A, class E> struct VeldAggregateBase<A, E, true> {
    using List = VeldEnumListOf<A, E>;
    using Set = VeldEnumSetOf<A, E>;
};

// What registration needs of each class.

template <class X> VELD_LOCAL VeldObject* veld_create(VeldDesignSection* section, VeldDomain* domain, unsigned) {
    return new (section, domain) X;
}
template <class A>
VELD_LOCAL VeldObject* veld_create_aggregate(VeldDesignSection* section, VeldDomain* domain, unsigned capacity) {
    return new (section, domain) A(capacity);
}
// An object with the defaults of its class, from which the type-init functions take the places of fields. It is there
// as long as the descriptors are, so nothing destroys it.
template <class X> VELD_LOCAL VeldObject* veld_prototype() {
    alignas(X) static char place[sizeof(X)];
    return ::new (place) X;
}
template <class X> VELD_LOCAL VeldObject* veld_object_part(void* start) { return static_cast<X*>(start); }

// Declares where the parts of X and its ancestors lie in the object that starts at `start`.
template <class X> VELD_LOCAL void veld_declare_parts(VeldTypePtr& type, X* part, char* start);

template <class X, class... Super>
VELD_LOCAL void veld_declare_supertypes(VeldTypePtr& type, X* part, char* start, VeldTypes<Super...>) {
    (veld_declare_parts<Super>(type, part, start), ...);
}
template <class X> void veld_declare_parts(VeldTypePtr& type, X* part, char* start) {
    if constexpr (std::is_same_v<X, VeldStructure>) {
        auto offset = static_cast<unsigned>(reinterpret_cast<char*>(part) - start);
        type->superOffset(type, veldtype_VeldObject, offset)->superOffset(type, veldtype_VeldStructure, offset);
    } else {
        veld_declare_supertypes(type, part, start, typename X::veld_supertypes{});
        type->superOffset(type, X::veld_type(), static_cast<unsigned>(reinterpret_cast<char*>(part) - start));
    }
}
template <class... Super> VELD_LOCAL void veld_declare_direct(VeldTypePtr& type, VeldTypes<Super...>) {
    (type->virtual_super(Super::veld_type()), ...);
}
template <class X> VELD_LOCAL void veld_describe_entity(VeldTypePtr& type, const char* schema) {
    X* prototype = static_cast<X*>(type->prototype_start());
    veld_declare_parts(type, prototype, reinterpret_cast<char*>(prototype));
    type->schema(schema);
    veld_declare_direct(type, typename X::veld_supertypes{});
    prototype->veld_attributes(type.operator->());
}

VELD_API void veld_describe_select(VeldTypePtr& type, const char* schema);
VELD_API void veld_describe_aggregate(VeldTypePtr& type, VeldTypePtr& kind, VeldTypePtr& base, VeldTypePtr& element);
VELD_API void veld_describe_enumeration(VeldTypePtr& type, const char* schema, const char* const* items, int count);

#define VELD_REGISTER_CLASS_(X, name, creator, init, address) \
    VeldTypePtr veldtype_##X(name, sizeof(X), veld_prototype<X>(), creator<X>, init, address<X>);

#define VELD_REGISTER_ENTITY_(X, name, schema, complete) \
    VELD_DEFINE_CONSTRUCTOR_(X)                          \
    X::~X() { veld_drop_values(this, veldtype_##X); }    \
    static void veld_init_##X(VeldTypePtr& type) {       \
        veld_describe_entity<X>(type, schema);           \
        complete;                                        \
    }                                                    \
    VELD_REGISTER_CLASS_(X, name, veld_create, veld_init_##X, veld_object_part)

// Followed by the body that declares the attributes to `type`.
#define VELD_REGISTER_ENTITY(X, name, schema)       \
    VELD_REGISTER_ENTITY_(X, name, schema, (void)0) \
    void X::veld_attributes([[maybe_unused]] VeldType* type)

// A combination of entities; it has no attributes of its own.
#define VELD_REGISTER_COMPLEX(X, name, schema)                   \
    VELD_REGISTER_ENTITY_(X, name, schema, type->make_complex()) \
    void X::veld_attributes(VeldType*) {}

// Followed by the body that declares the members to `type`.
#define VELD_REGISTER_SELECT(X, name, schema)                                   \
    VELD_DEFINE_CONSTRUCTOR_(X)                                                 \
    X::~X() { drop_text(); }                                                    \
    static void veld_init_##X(VeldTypePtr& type) {                              \
        veld_describe_select(type, schema);                                     \
        X::veld_members(type.operator->());                                     \
    }                                                                           \
    VELD_REGISTER_CLASS_(X, name, veld_create, veld_init_##X, veld_object_part) \
    void X::veld_members([[maybe_unused]] VeldType* type)

#define VELD_REGISTER_AGGREGATE(A, name)                                                                              \
    VELD_DEFINE_AGGREGATE_CONSTRUCTOR_(A)                                                                             \
    A::~A() {}                                                                                                        \
    static void veld_init_##A(VeldTypePtr& type) {                                                                    \
        veld_describe_aggregate(type, A::veld_kind::veld_type(), A::veld_slots::veld_type(), A::veld_element_type()); \
    }                                                                                                                 \
    VeldTypePtr veldtype_##A(veld_build_aggname(name, #A), sizeof(A), veld_prototype<A>(), veld_create_aggregate<A>,  \
                             veld_init_##A, veld_object_part<A>);

#define VELD_REGISTER_ENUMERATION(E, name, schema, ...)                               \
    static void veld_init_##E(VeldTypePtr& type) {                                    \
        static const char* const items[] = {__VA_ARGS__};                             \
        veld_describe_enumeration(type, schema, items, sizeof items / sizeof *items); \
    }                                                                                 \
    VeldTypePtr veldtype_##E(name, sizeof(E), veld_init_##E, nullptr);                \
    void veld_update_prim(VeldObject* owner, E* slot, E value) { veld_store(owner, *slot, value); }
