// Aggregates of simple values: ListOfDouble, SetOfInteger, ArrayOfString and their kin.
#pragma once

#include <veld/aggregate.h>

// T is int, double, float, char (BOOLEAN and LOGICAL) or char* (texts, which are copied on the way in).
template <class Self, class T, class Base> class VeldValuesOf : public Base {
public:
    using Value = std::conditional_t<std::is_pointer_v<T>, const char*, T>;

    // The base starts with no capacity because the element size is known only here, where reserve
    // gets it as sizeof(T).
    explicit VeldValuesOf(unsigned capacity = 0) noexcept : Base(0) { Base::reserve(capacity, sizeof(T)); }

    Self* put(Value value, unsigned index) {
        // A set ignores a value it already holds, wherever that stands: with 3 and 5 in it, put(5,
        // 0) leaves the 3 at position 0.
        if (std::is_same_v<Base, VeldSet> && contains(value)) return self();
        if (Base::reach(index)) write(index, value);
        return self();
    }
    // The value comes first; put(0, 12.5) would make a list of 13.
    template <class I, std::enable_if_t<std::is_floating_point_v<I>, int> = 0> Self* put(Value, I) = delete;
    // Searches from the front, so the first of several equal values is the one found. Positions
    // for which kept_text answers true never match.
    unsigned find(Value value) {
        for (unsigned i = 0; i < Base::m_count; ++i)
            if (equal(values()[i], value) && !Base::kept_text(i)) return i;
        return veld_not_found;
    }
    char contains(Value value) { return find(value) != veld_not_found; }
    // Takes out one occurrence per call: a bag of 4, 7, 4 still contains a 4 afterwards.
    void removeValue(Value value) {
        unsigned i = find(value);
        if (i == veld_not_found) return;
        // The text has to go first, while i still names its slot. The range is half open, so this
        // is one element.
        if constexpr (std::is_pointer_v<T>) Base::drop_texts(i, i + 1);
        Base::take_out(i, sizeof(T), &value);
    }

    // Past the end there is 0, or null.
    T get(unsigned i) { return _element(i); }
    T operator[](unsigned i) { return _element(i); }
    T first() { return _element(0); }
    // When empty, m_count - 1 wraps round to the largest unsigned value, which _element treats as
    // past the end, so the answer is 0 or null.
    T last() { return _element(Base::m_count - 1); }
    T _element(unsigned i) { return i < Base::m_count ? values()[i] : T{}; }
    T* _data() {  // good until the next call on the aggregate
        if constexpr (std::is_pointer_v<T>) Base::walked_state();
        return values();
    }
    using Iterator = VeldIterator<VeldAggregate, T&>;
    Iterator begin() { return {this, 0, Base::m_count}; }
    Iterator end() { return {this, Base::m_count, 0}; }

    void* _address() override { return this; }
    VeldTypePtr& classType() override { return Self::veld_type(); }
    // All slots hold the same type, so attribute and index play no part.
    VeldTypePtr& slotType(VeldAttribute*, unsigned) override { return Self::veld_element_type(); }

protected:
    // Valid only as long as each concrete class names itself as Self.
    Self* self() { return static_cast<Self*>(this); }
    // Shared by add and insert. If make_room fails nothing is written, and the callers return the
    // aggregate all the same.
    void insert_value(Value value, unsigned index) {
        if (index > Base::m_count) index = Base::m_count;
        if (index == Base::m_count && index < Base::m_capacity) {
            // The spare slot is cleared before filled and write run, so that for texts a null
            // stands there and not a leftover pointer.
            values()[Base::m_count++] = T{};
            Base::filled();
            write(index, value);
        } else if (Base::make_room(index, sizeof(T))) {
            write(index, value);
        }
    }

private:
    // The base's storage is untyped; reserve, make_room and take_out are given sizeof(T) so that
    // they agree with this view of it.
    T* values() { return static_cast<T*>(Base::m_data); }
    // The branch must be chosen at compile time: for texts Value is const char*, which could not
    // be assigned to a char* slot.
    void write(unsigned index, Value value) {
        if constexpr (std::is_pointer_v<T>)
            Base::put_text(index, value);
        else
            values()[index] = value;
    }
    // Texts are compared by content, and a null equals only another null, which keeps strcmp from
    // seeing one. Numbers are compared exactly, so a NaN is never found and a set can take it
    // twice.
    static bool equal(Value a, Value b) {
        if constexpr (std::is_pointer_v<T>)
            return a && b ? std::strcmp(a, b) == 0 : a == b;
        else
            return a == b;
    }
};

// Base is a parameter so that lists share add and addIfAbsent. As it is not VeldSet here, put lets
// duplicates in.
template <class Self, class T, class Base = VeldBag> class VeldValueBagOf : public VeldValuesOf<Self, T, Base> {
public:
    using Values = VeldValuesOf<Self, T, Base>;
    using Values::Values;
    Self* add(typename Values::Value value) {
        this->insert_value(value, this->m_count);
        return this->self();
    }
    Self* addIfAbsent(typename Values::Value value) { return this->contains(value) ? this->self() : add(value); }
};

template <class Self, class T> class VeldValueListOf : public VeldValueBagOf<Self, T, VeldList> {
public:
    using Bag = VeldValueBagOf<Self, T, VeldList>;
    using Bag::Bag;
    // Leaves no gap, unlike put: with three elements, insert(7, 9) appends the 7 at position 3,
    // whereas put(7, 9) addresses position 9 itself.
    Self* insert(typename Bag::Value value, unsigned index) {
        this->insert_value(value, index);
        return this->self();
    }
};

// Uniqueness is kept in two places, by add here and by the check in put; any new way of adding
// values needs the same test.
template <class Self, class T> class VeldValueSetOf : public VeldValuesOf<Self, T, VeldSet> {
public:
    using Values = VeldValuesOf<Self, T, VeldSet>;
    using Values::Values;
    Self* add(typename Values::Value value) {
        if (!this->contains(value)) this->insert_value(value, this->m_count);
        return this->self();
    }
};

template <class Self, class T> class VeldValueArrayOf : public VeldValuesOf<Self, T, VeldArray> {
public:
    using VeldValuesOf<Self, T, VeldArray>::VeldValuesOf;
};

// Constructors of classes whose objects live in designs are not inline: see VELD_CONSTRUCTOR_.
#define VELD_RUNTIME_AGGREGATE(Class, Base, X, ElementType)             \
    extern VELD_API VeldTypePtr veldtype_##Class;                       \
    class VELD_API Class : public Base<Class, X> {                      \
        VELD_ALLOCATION(Class)                                          \
        explicit Class(unsigned capacity = 0) noexcept;                 \
        ~Class() override;                                              \
        using veld_base = Base<Class, X>;                               \
        static VeldTypePtr& veld_element_type() { return ElementType; } \
    };

// One class for each kind and element.
#define VELD_VALUE_AGGREGATES(Name, T, ElementType)                       \
    VELD_RUNTIME_AGGREGATE(ListOf##Name, VeldValueListOf, T, ElementType) \
    VELD_RUNTIME_AGGREGATE(SetOf##Name, VeldValueSetOf, T, ElementType)   \
    VELD_RUNTIME_AGGREGATE(BagOf##Name, VeldValueBagOf, T, ElementType)   \
    VELD_RUNTIME_AGGREGATE(ArrayOf##Name, VeldValueArrayOf, T, ElementType)

// Declared here because type.h does not list it, and the Float classes below return it as their
// element type.
extern VELD_API VeldTypePtr veldtype_float;

// Each line declares four classes, here ListOfInteger, SetOfInteger, BagOfInteger and
// ArrayOfInteger. Every one needs its descriptor, constructor and destructor defined in a source
// file.
VELD_VALUE_AGGREGATES(Integer, int, veldtype_int)
VELD_VALUE_AGGREGATES(Double, double, veldtype_double)
VELD_VALUE_AGGREGATES(Float, float, veldtype_float)
VELD_VALUE_AGGREGATES(String, char*, veldtype_VeldSTR)
VELD_VALUE_AGGREGATES(Boolean, char, veldtype_VeldBoolean)

// Objects of any class.
VELD_RUNTIME_AGGREGATE(ListOfVeldObject, VeldListOf, VeldObject, veldtype_VeldObject)
VELD_RUNTIME_AGGREGATE(SetOfVeldObject, VeldSetOf, VeldObject, veldtype_VeldObject)
VELD_RUNTIME_AGGREGATE(BagOfVeldObject, VeldBagOf, VeldObject, veldtype_VeldObject)
VELD_RUNTIME_AGGREGATE(ArrayOfVeldObject, VeldArrayOf, VeldObject, veldtype_VeldObject)
