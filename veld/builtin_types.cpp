// Descriptors of the runtime's own types.
#include <veld/schema_class.h>
#include <veld/store.h>

// Reaches into types and dictionary classes to describe them.
struct VeldBuiltinTypes {
    // The kind is a template argument, so each instance is a plain function that a descriptor can
    // take as its initialiser.
    template <VeldKind kind> static void simple(VeldTypePtr& type) { type.raw()->m_kind = kind; }

    // One of the aggregate bases.
    template <VeldKind kind, VeldAggregateKind aggregate> static void base(VeldTypePtr& type) {
        type.raw()->m_kind = kind;
        type.raw()->m_aggregate_kind = aggregate;
    }
    // Number and text aggregates have no common class for their slots, so their base is
    // VeldAggregate itself. ListOfInteger, for example, is described with VeldList and
    // VeldAggregate.
    template <class A> static void values(VeldTypePtr& type) {
        describe_aggregate<A>(type, veldtype_VeldAggregate);
        type.raw()->m_kind = VeldKind::values;
    }
    // Object aggregates share the pointer classes as bases: ListOfVeldObject is described with
    // VeldList and VeldPtrList. The template argument decides which pair it is.
    template <class A> static void objects(VeldTypePtr& type) {
        describe_aggregate<A>(type, slots_base(aggregate_kind<A>()));
        type.raw()->m_kind = VeldKind::objects;
    }

    static void attribute(VeldTypePtr& type);
    static void domain(VeldTypePtr& type);

private:
    // Settled at compile time from the C++ base class. Array is what remains when a class is no
    // list, set or bag, so a new sort of aggregate would pass for an array until it gets a branch
    // of its own.
    template <class A> static constexpr VeldAggregateKind aggregate_kind() {
        return std::is_base_of_v<VeldList, A>  ? VeldAggregateKind::list
               : std::is_base_of_v<VeldSet, A> ? VeldAggregateKind::set
               : std::is_base_of_v<VeldBag, A> ? VeldAggregateKind::bag
                                               : VeldAggregateKind::array;
    }
    // Returns the descriptor by reference, not a copy, since the descriptions refer to the one
    // global object of each type. The branches must match those of slots_base.
    static VeldTypePtr& kind_base(VeldAggregateKind kind) {
        return kind == VeldAggregateKind::list  ? veldtype_VeldList
               : kind == VeldAggregateKind::set ? veldtype_VeldSet
               : kind == VeldAggregateKind::bag ? veldtype_VeldBag
                                                : veldtype_VeldArray;
    }
    static VeldTypePtr& slots_base(VeldAggregateKind kind) {
        return kind == VeldAggregateKind::list  ? veldtype_VeldPtrList
               : kind == VeldAggregateKind::set ? veldtype_VeldPtrSet
               : kind == VeldAggregateKind::bag ? veldtype_VeldPtrBag
                                                : veldtype_VeldPtrArray;
    }
    // The part that values() and objects() share. Both set m_kind only after this call; the
    // element type comes from the class itself.
    template <class A> static void describe_aggregate(VeldTypePtr& type, VeldTypePtr& base) {
        constexpr VeldAggregateKind kind = aggregate_kind<A>();
        veld_describe_aggregate(type, kind_base(kind), base, A::veld_element_type());
        type.raw()->m_aggregate_kind = kind;
    }
};

void VeldBuiltinTypes::attribute(VeldTypePtr& type) {
    // The members are handed over below as addresses within the prototype, so a type described
    // this way must have been given one. BUILTIN_CLASS sees to that.
    auto* prototype = static_cast<VeldAttribute*>(type.raw()->prototype());
    // The chain lists each class that a cast may lead to, the type itself included, with offset 0
    // because all of them start at the same address. Only the direct base goes to super().
    type->superOffset(type, veldtype_VeldObject, 0)
        ->superOffset(type, veldtype_VeldStructure, 0)
        ->superOffset(type, type, 0)
        ->super(veldtype_VeldStructure)
        ->variable(veldtype_VeldSTR, "name", &prototype->m_name)
        ->variable(veldtype_VeldDomain, "domain", &prototype->m_domain);
}

void VeldBuiltinTypes::domain(VeldTypePtr& type) {
    // Same scheme as for attributes. The order of the variable() calls is the order of the fields
    // in the type.
    auto* prototype = static_cast<VeldDomain*>(type.raw()->prototype());
    type->superOffset(type, veldtype_VeldObject, 0)
        ->superOffset(type, veldtype_VeldStructure, 0)
        ->superOffset(type, type, 0)
        ->super(veldtype_VeldStructure)
        ->variable(veldtype_VeldSTR, "name", &prototype->m_name)
        ->variable(veldtype_VeldSTR, "short_name", &prototype->m_short_name)
        ->variable(veldtype_ListOfVeldDomain, "listOfSuper", &prototype->m_supers)
        ->variable(veldtype_ListOfVeldAttribute, "listOfAttribute", &prototype->m_attributes);
}

using Builtin = VeldBuiltinTypes;
using Kind = VeldKind;
using Aggregate = VeldAggregateKind;

// The size is that of a field's slot, not of the text: a text field holds a pointer.
VeldTypePtr veldtype_VeldSTR("VeldSTR", sizeof(char*), Builtin::simple<Kind::text>, nullptr);
VeldTypePtr veldtype_VeldBinarySTR("VeldBinarySTR", sizeof(char*), Builtin::simple<Kind::binary>, nullptr);
// The sizes of the number types must agree with number_size() in blank.cpp, which clears and
// compares that many bytes of a slot. Boolean and logical take one char there as here.
VeldTypePtr veldtype_double("double", sizeof(double), Builtin::simple<Kind::real>, nullptr);
VeldTypePtr veldtype_float("float", sizeof(float), Builtin::simple<Kind::single>, nullptr);
VeldTypePtr veldtype_int("int", sizeof(int), Builtin::simple<Kind::integer>, nullptr);
VeldTypePtr veldtype_VeldBoolean("VeldBoolean", sizeof(char), Builtin::simple<Kind::boolean>, nullptr);
VeldTypePtr veldtype_VeldLogical("VeldLogical", sizeof(char), Builtin::simple<Kind::logical>, nullptr);
// An int, because an enumeration slot without a value holds -1.
VeldTypePtr veldtype_VeldEnum("VeldEnum", sizeof(int), Builtin::simple<Kind::enumeration>, nullptr);

VeldTypePtr veldtype_VeldObject("VeldObject", sizeof(VeldObject), Builtin::simple<Kind::object>, nullptr);
// Names no kind of its own, unlike its neighbours; it only records VeldObject as its base, at
// offset 0.
VeldTypePtr veldtype_VeldStructure(
    "VeldStructure", sizeof(VeldStructure),
    [](VeldTypePtr& type) { type->superOffset(type, veldtype_VeldObject, 0)->super(veldtype_VeldObject); }, nullptr);
VeldTypePtr veldtype_VeldUnion("VeldUnion", sizeof(VeldUnion), Builtin::simple<Kind::select>, nullptr);

// The abstract top of the aggregates: it has a kind but, unlike those below, no sort such as list
// or set.
VeldTypePtr veldtype_VeldAggregate("VeldAggregate", sizeof(VeldAggregate), Builtin::simple<Kind::objects>, nullptr);
VeldTypePtr veldtype_VeldList("VeldList", sizeof(VeldList), Builtin::base<Kind::objects, Aggregate::list>, nullptr);
VeldTypePtr veldtype_VeldSet("VeldSet", sizeof(VeldSet), Builtin::base<Kind::objects, Aggregate::set>, nullptr);
VeldTypePtr veldtype_VeldBag("VeldBag", sizeof(VeldBag), Builtin::base<Kind::objects, Aggregate::bag>, nullptr);
VeldTypePtr veldtype_VeldArray("VeldArray", sizeof(VeldArray), Builtin::base<Kind::objects, Aggregate::array>, nullptr);
// The pointer bases have the same kind and sort as the plain ones above. They are separate
// descriptors because slots_base hands them out as the bases of object aggregates.
VeldTypePtr veldtype_VeldPtrList("VeldPtrList", sizeof(VeldPtrList), Builtin::base<Kind::objects, Aggregate::list>,
                                 nullptr);
VeldTypePtr veldtype_VeldPtrSet("VeldPtrSet", sizeof(VeldPtrSet), Builtin::base<Kind::objects, Aggregate::set>,
                                nullptr);
VeldTypePtr veldtype_VeldPtrBag("VeldPtrBag", sizeof(VeldPtrBag), Builtin::base<Kind::objects, Aggregate::bag>,
                                nullptr);
VeldTypePtr veldtype_VeldPtrArray("VeldPtrArray", sizeof(VeldPtrArray), Builtin::base<Kind::objects, Aggregate::array>,
                                  nullptr);
// Enumeration aggregates have a kind of their own, since their elements are ints and not pointers.
VeldTypePtr veldtype_VeldEnumList("VeldEnumList", sizeof(VeldEnumList),
                                  Builtin::base<Kind::enumerations, Aggregate::list>, nullptr);
VeldTypePtr veldtype_VeldEnumSet("VeldEnumSet", sizeof(VeldEnumSet), Builtin::base<Kind::enumerations, Aggregate::set>,
                                 nullptr);

// Defines a prototype and the descriptor that points to it. Objects in one source file are
// constructed in the order of their definitions, so the prototype is complete before the
// descriptor's constructor sees it. The name in the descriptor is the class name as spelled here.
#define BUILTIN_CLASS(Class, creator, init)                                                       \
    static Class prototype_##Class;                                                               \
    VeldTypePtr veldtype_##Class(#Class, sizeof(Class), &prototype_##Class, creator<Class>, init, \
                                 veld_object_part<Class>);

// get(0) is never called, only its type is looked at: it is char* for text aggregates, which must
// drop their texts from 0 to m_count. For numbers the condition is false. As this is a plain if,
// drop_texts must compile in the number classes too.
#define VALUE_CLASS(Class)                                                   \
    Class::Class(unsigned capacity) noexcept : veld_base(capacity) {}        \
    Class::~Class() {                                                        \
        if (std::is_same_v<decltype(get(0)), char*>) drop_texts(0, m_count); \
    }                                                                        \
    BUILTIN_CLASS(Class, veld_create_aggregate, Builtin::values<Class>)
// One name yields four classes.
#define VALUE_CLASSES(Name)   \
    VALUE_CLASS(ListOf##Name) \
    VALUE_CLASS(SetOf##Name)  \
    VALUE_CLASS(BagOf##Name)  \
    VALUE_CLASS(ArrayOf##Name)

// Makes ListOfInteger, SetOfInteger, BagOfInteger and ArrayOfInteger; each must be declared in a
// header with a constructor, a destructor and veld_base.
VALUE_CLASSES(Integer)
VALUE_CLASSES(Double)
VALUE_CLASSES(Float)
VALUE_CLASSES(String)
VALUE_CLASSES(Boolean)

#define OBJECT_CLASS(Class, ...)                                                    \
    Class::Class(unsigned capacity) noexcept : veld_base(capacity) { __VA_ARGS__; } \
    Class::~Class() {}                                                              \
    BUILTIN_CLASS(Class, veld_create_aggregate, Builtin::objects<Class>)

OBJECT_CLASS(ListOfVeldObject)
OBJECT_CLASS(SetOfVeldObject)
OBJECT_CLASS(BagOfVeldObject)
OBJECT_CLASS(ArrayOfVeldObject)
// Threads share dictionaries, and the first walk through a list leaves a mark in it.
OBJECT_CLASS(ListOfVeldAttribute, walked_state())
OBJECT_CLASS(ListOfVeldDomain, walked_state())

BUILTIN_CLASS(VeldAttribute, veld_create, Builtin::attribute)
BUILTIN_CLASS(VeldDomain, veld_create, Builtin::domain)
