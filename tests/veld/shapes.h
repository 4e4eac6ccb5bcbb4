// A small schema of the tests' own, with every pattern that a class can follow.
#pragma once

#include <veld/veld.h>

class shp_item;
class shp_point;
class shp_curve;
class shp_circle;
class shp_tagged;
class shp_tagged_circle;
class shp_measure;
class shp_target;
class SetOfshp_item;
class ListOfshp_point;
class SetOfshp_measure;
// The fixed underlying type allows the enumeration to be declared before its enumerators are
// known.
enum shp_colour : int;
extern VeldTypePtr veldtype_shp_item, veldtype_shp_point, veldtype_shp_curve, veldtype_shp_circle, veldtype_shp_tagged,
    veldtype_shp_tagged_circle, veldtype_shp_measure, veldtype_shp_target, veldtype_SetOfshp_item,
    veldtype_ListOfshp_point, veldtype_SetOfshp_measure, veldtype_shp_colour, veldtype_ListOfshp_colour;

// Unset is -1, so red is 0 and green is 1. The order must stay that of the names registered in
// shapes.cpp.
enum shp_colour : int { shp_colour_unset = -1, shp_colour_red, shp_colour_green };
void veld_update_prim(VeldObject* owner, shp_colour* slot, shp_colour value);

VELD_LIST(, ListOfshp_colour, shp_colour)

class shp_item : public virtual VeldStructure {
    VELD_ENTITY(, shp_item, VeldStructure)
public:
    // The caller gets the stored pointer itself, not a copy, and null as long as no name was
    // given.
    char* name() { return m_name; }
    void name(const char* value) { veld_update_prim(this, &m_name, value); }

private:
    char* m_name = nullptr;
};

VELD_SET(, SetOfshp_item, shp_item)

class shp_point : public virtual shp_item {
    VELD_ENTITY(, shp_point, shp_item)
public:
    ListOfDouble* coordinates() { return veld_aggregate(this, m_coordinates, veldtype_ListOfDouble); }
    void coordinates(ListOfDouble* value) { veld_store_aggregate(this, m_coordinates, value); }

private:
    ListOfDouble* m_coordinates = nullptr;
};

VELD_LIST(, ListOfshp_point, shp_point)

class shp_curve : public virtual shp_item {
    VELD_ENTITY(, shp_curve, shp_item)
public:
    shp_colour colour() { return m_colour; }
    void colour(shp_colour value) { veld_store(this, m_colour, value); }
    char closed() { return m_closed; }
    void closed(char value) { veld_store_optional(this, m_closed, value); }

private:
    // Zero would read as red, so a new curve has to start with the unset value.
    shp_colour m_colour = shp_colour_unset;
    char m_closed = 0;
};

// Redeclares `closed`.
class shp_circle : public virtual shp_curve {
    VELD_ENTITY(, shp_circle, shp_curve)
public:
    shp_point* centre() { return veld_reference(this, m_centre); }
    void centre(shp_point* value) { veld_store(this, m_centre, value); }
    double radius() { return m_radius; }
    void radius(double value) { veld_store(this, m_radius, value); }
    // Its 0 at the start is also a possible value, so the number alone doesn't tell whether a
    // scale was given.
    double scale() { return m_scale; }  // optional
    void scale(double value) { veld_store_optional(this, m_scale, value); }
    shp_measure* size_given() { return veld_reference(this, m_size_given); }
    void size_given(shp_measure* value) { veld_store(this, m_size_given, value); }

private:
    shp_point* m_centre = nullptr;
    double m_radius = 0;
    double m_scale = 0;
    // Points to a select object, which in turn holds the value, so reading a size takes two steps:
    // size_given() and then, for example, _length().
    shp_measure* m_size_given = nullptr;
};

// It does not derive from shp_item, so its name is a member separate from the name of an item.
class shp_tagged : public virtual VeldStructure {
    VELD_ENTITY(, shp_tagged, VeldStructure)
public:
    char* name() { return m_name; }
    void name(const char* value) { veld_update_prim(this, &m_name, value); }
    SetOfshp_item* items() { return veld_aggregate(this, m_items, veldtype_SetOfshp_item); }
    void items(SetOfshp_item* value) { veld_store_aggregate(this, m_items, value); }
    int count() { return m_count; }
    void count(int value) { veld_store(this, m_count, value); }

private:
    char* m_name = nullptr;
    SetOfshp_item* m_items = nullptr;
    int m_count = 0;
};

// Has two names.
class shp_tagged_circle : public virtual shp_circle, public virtual shp_tagged {
    // Both bases bring a name(), so a plain call is ambiguous: write shp_item::name() or
    // shp_tagged::name(). Virtual inheritance leaves a single VeldStructure in the object, though
    // two paths lead to it.
    VELD_ENTITY(, shp_tagged_circle, shp_circle, shp_tagged)
};

// Holds one of eight alternatives, told apart by number. The number in a getter, a setter and its
// is_ method must be the same, and must match the order of registration in shapes.cpp.
class shp_measure : public VeldUnion {
    VELD_SELECT(, shp_measure)
public:
    char is_length() { return holds(0); }
    double _length() { return real(0); }
    void _length(double value) { put(0, value); }
    char is_count() { return holds(1); }
    int _count() { return integer(1); }
    void _count(int value) { put(1, value); }
    char is_label() { return holds(2); }
    char* _label() { return text(2); }
    void _label(const char* value) { put(2, value); }
    char is_flag() { return holds(3); }
    char _flag() { return byte(3); }
    void _flag(char value) { put(3, value); }
    char is_colour() { return holds(4); }
    // The union keeps an enumeration as an int, so the type is cast back here and cast away in the
    // setter.
    shp_colour _colour() { return static_cast<shp_colour>(enumeration(4)); }
    void _colour(shp_colour value) { put(4, static_cast<int>(value)); }
    char is_item() { return holds(5); }
    shp_item* _item() { return reference<shp_item>(5); }
    // A circle is an item too and can be passed to this setter as well as to _circle. The setter
    // that is called decides the number, 5 here or 6 there.
    void _item(shp_item* value) { put(5, value); }
    char is_circle() { return holds(6); }
    shp_circle* _circle() { return reference<shp_circle>(6); }
    void _circle(shp_circle* value) { put(6, value); }
    char is_target() { return holds(7); }
    // Only declared here, since shp_target is still an incomplete type at this point. The bodies
    // follow after that class.
    shp_target* _target();
    void _target(shp_target* value);
};

VELD_SET(, SetOfshp_measure, shp_measure)

class shp_target : public VeldUnion {
    VELD_SELECT(, shp_target)
public:
    // The numbers start at 0 again, as they count within one select: 0 is a length in shp_measure
    // but a tagged object here.
    char is_tagged() { return holds(0); }
    shp_tagged* _tagged() { return reference<shp_tagged>(0); }
    void _tagged(shp_tagged* value) { put(0, value); }
};

// These bodies stand in a header, so they must be inline for several source files to include it.
inline shp_target* shp_measure::_target() { return reference<shp_target>(7); }
inline void shp_measure::_target(shp_target* value) { put(7, value); }

// The schema's dictionary, made on first use: scale is optional, a circle redeclares closed.
VeldDesign* shp_schema();
