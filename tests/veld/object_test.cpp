/*
 * Checks the life of single objects: creation, typed walks, deletion, absent values, texts,
 * references by number, selects and enumerations. The fixture gives each test a fresh design,
 * make() puts objects into it, and TearDown closes it with whatever is left. Objects on the stack
 * or made with plain new have no design, and separate tests cover who owns their texts and lists.
 * References to deleted objects are expected to read as null, and marked references are resolved
 * when they are read, so many tests change something first and then look through an older pointer
 * or list.
 */
#include "shapes.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>

namespace {

class Objects : public testing::Test {
protected:
    void SetUp() override {
        shp_schema();
        design = VELD.newDesign("objects", nullptr);
        section = design->dflt_section();
    }
    // A test may close the design itself and set the pointer to null, so closeDesign is called
    // with null here too.
    void TearDown() override { VELD.closeDesign(design); }
    template <class T> T* make() { return veld_make<T>(design); }

    VeldDesign* design;
    VeldDesignSection* section;
};

TEST_F(Objects, KnowTheirPlaceAndType) {
    auto* circle = make<shp_tagged_circle>();
    shp_curve* curve = circle;
    VeldObject* object = curve;
    EXPECT_EQ(&object->classType(), &veldtype_shp_tagged_circle);
    // The class has several bases, so a base pointer need not point to the start of the object;
    // _address() leads back to it. The cast below goes sideways, from the curve part to the tagged
    // part.
    EXPECT_EQ(object->_address(), circle);
    EXPECT_EQ(object->design_section(), section);
    EXPECT_EQ(object->design(), design);
    EXPECT_EQ(veld_cast<shp_tagged>(curve), static_cast<shp_tagged*>(circle));
    EXPECT_EQ(veld_cast<shp_point>(curve), nullptr);
    EXPECT_EQ(veld_cast<shp_point>(nullptr), nullptr);
    EXPECT_FALSE(object->isDesign());
    EXPECT_TRUE(design->isDesign());
    EXPECT_EQ(make<ListOfVeldObject>()->add(curve)->objectAt(0), object);
    EXPECT_EQ(object->classType()->field(nullptr), nullptr);

    shp_point on_stack;
    EXPECT_EQ(on_stack.design_section(), nullptr);
    EXPECT_EQ(on_stack.design(), nullptr);
    EXPECT_EQ(on_stack.coordinates()->add(1.5)->get(0), 1.5);
    // Outside a design, ordinary delete ends the object, here through unique_ptr.
    std::unique_ptr<shp_point> on_heap(new shp_point);
    on_heap->name("heap");
    EXPECT_STREQ(on_heap->name(), "heap");
}

TEST_F(Objects, AreWalkedInOrderOfCreationWithSubtypes) {
    std::vector<shp_item*> made;
    // Every third object is a circle: 13334 for i from 0 to 39999. The tagged circle makes 13335,
    // and made[7] is a point, so deleting it does not change that count.
    for (int i = 0; i < 40000; ++i)
        made.push_back(i % 3 ? static_cast<shp_item*>(make<shp_point>()) : static_cast<shp_item*>(make<shp_circle>()));
    auto* both = make<shp_tagged_circle>();
    made.push_back(both);
    veld_delete(made[7]);
    made.erase(made.begin() + 7);

    auto items = veld_instances<shp_item>(design);
    EXPECT_EQ(std::vector<shp_item*>(items.begin(), items.end()), made);
    int circles = 0;
    for (shp_circle* circle : veld_instances<shp_circle>(design)) circles += circle != nullptr;
    EXPECT_EQ(circles, 13335);
    for (shp_tagged* tagged : veld_instances<shp_tagged>(design)) EXPECT_EQ(tagged, static_cast<shp_tagged*>(both));

    // Copying all there is comes to an end, be it in the last part of the design's memory or not.
    for (unsigned expected : {1, 2, 4, 8}) {
        unsigned seen = 0;
        // Objects made during a walk are not visited by it. One tagged object exists at first,
        // each round adds one per object seen, and so the rounds see 1, 2, 4 and 8. The assertion
        // stops a walk that would chase its own additions for ever.
        for (shp_tagged* tagged : veld_instances<shp_tagged>(design)) {
            ASSERT_LE(++seen, expected);
            if (tagged) make<shp_tagged>();
            // In the third round 20000 points follow each copy, 80000 in all, so the design grows
            // a lot while the walk is under way.
            for (int i = 0; expected == 4 && i < 20000; ++i) make<shp_point>();
        }
        EXPECT_EQ(seen, expected);
    }
}

TEST_F(Objects, DeletedOnesReadAsNull) {
    auto* circle = make<shp_circle>();
    auto* point = make<shp_point>();
    auto* tagged = make<shp_tagged>();
    auto* measure = make<shp_measure>();
    // The point is now referred to by an attribute, a list element and a select member, and it is
    // found by number. Deleting it must show in all four places without anyone clearing them.
    circle->centre(point);
    tagged->items()->add(point)->add(circle);
    measure->_item(point);
    point->p21_id(12);
    EXPECT_EQ(design->findObject(12), static_cast<VeldObject*>(point));

    veld_delete(point);
    EXPECT_EQ(circle->centre(), nullptr);
    EXPECT_FALSE(circle->has_value("centre"));
    // The list keeps its length: the slot of the deleted point reads as null and the circle stays
    // at index 1.
    EXPECT_EQ(tagged->items()->get(0), nullptr);
    EXPECT_EQ(tagged->items()->get(1), static_cast<shp_item*>(circle));
    EXPECT_EQ(measure->_item(), nullptr);
    EXPECT_EQ(design->findObject(12), nullptr);

    veld_delete(tagged->items());
    EXPECT_EQ(tagged->items()->size(), 0u) << "an attribute whose aggregate was deleted gets a new one";

    auto* both = make<shp_tagged_circle>();
    // The circle is listed twice and there is a null, so the run below also deletes something
    // already deleted. That must do nothing, as must the calls after it, even through the pointer
    // to another base.
    std::vector<shp_item*> items{circle, both, nullptr, circle};
    shp_tagged* part = both;
    std::for_each(items.begin(), items.end(), veld_delete);
    veld_delete(part);
    veld_delete(point);
    veld_delete(nullptr);
    for (shp_item* left : veld_instances<shp_item>(design)) FAIL() << left;
}

TEST_F(Objects, TellAbsentFromZero) {
    auto* circle = make<shp_circle>();
    // An absent number reads as 0, so only has_value tells it from a stored 0.
    EXPECT_EQ(circle->scale(), 0);
    EXPECT_FALSE(circle->has_value("scale"));
    circle->scale(0);
    EXPECT_TRUE(circle->has_value("scale"));
    circle->clear_value("scale");
    EXPECT_FALSE(circle->has_value("scale"));
    circle->scale(2);
    EXPECT_TRUE(circle->has_value("circle.scale"));
    circle->clear_value("scale");
    EXPECT_EQ(circle->scale(), 0);

    EXPECT_FALSE(circle->has_value("closed")) << "a circle redeclares it";
    circle->closed(0);
    EXPECT_TRUE(circle->has_value("closed"));
    EXPECT_TRUE(make<shp_curve>()->has_value("closed")) << "a curve does not";

    EXPECT_TRUE(circle->has_value("radius")) << "a mandatory number is what it is";
    circle->clear_value("radius");
    EXPECT_FALSE(circle->has_value("radius"));
    circle->radius(0);
    EXPECT_TRUE(circle->has_value("radius"));

    EXPECT_FALSE(circle->has_value("colour"));
    circle->colour(shp_colour_red);
    EXPECT_TRUE(circle->has_value("colour"));
    EXPECT_FALSE(circle->has_value("no_such_attribute"));
    circle->clear_value("scale");
    // This writes through the slot and not through the setter. The value was cleared just before
    // and reads as 0 either way, so what counts is that veld_update_prim also marks it as present.
    veld_update_prim(circle, circle->slotAddress(circle->getAttribute("scale"), 0).as<double>(), 0.0);
    EXPECT_TRUE(circle->has_value("scale"));

    auto* tagged = make<shp_tagged>();
    EXPECT_EQ(tagged->items()->size(), 0u);
    EXPECT_FALSE(tagged->has_value("items")) << "an aggregate that only its getter made";
    tagged->items()->add(circle);
    EXPECT_TRUE(tagged->has_value("items"));
}

TEST_F(Objects, KeepTheirOwnTexts) {
    auto* item = make<shp_item>();
    EXPECT_EQ(item->name(), nullptr);
    item->name("");
    EXPECT_STREQ(item->name(), "");
    std::string text(3000000, 'x');
    item->name(text.c_str());
    EXPECT_EQ(item->name(), text);
    // This compares pointers, while the line before compares characters: same text, but a copy of
    // its own.
    EXPECT_NE(item->name(), text.c_str());
    // The source is the stored text itself, so it must not be given up before it has been copied.
    item->name(item->name());
    EXPECT_EQ(item->name(), text);
    item->name(nullptr);
    EXPECT_EQ(item->name(), nullptr);
}

TEST_F(Objects, AttributesOfOneNameAreToldApartByEntity) {
    auto* both = make<shp_tagged_circle>();
    both->shp_item::name("item");
    both->shp_tagged::name("tagged");
    // Both bases have an attribute called name. The bare name leads to that of the item; the
    // prefix "tagged." selects the other.
    EXPECT_STREQ(both->getString("name"), "item");
    EXPECT_STREQ(both->getString("tagged.name"), "tagged");
    EXPECT_TRUE(both->putString("changed", "tagged.name", 0));
    EXPECT_STREQ(both->shp_tagged::name(), "changed");

    VeldAttribute* name = both->getAttribute("tagged.name");
    ASSERT_NE(name, nullptr);
    EXPECT_EQ(*both->slotAddress(name, 0).as<char*>(), both->shp_tagged::name());
    EXPECT_FALSE(both->putObject(both, "centre", 0)) << "a circle is no point";
    auto* point = make<shp_point>();
    EXPECT_TRUE(both->putObject(point, "centre", 0));
    EXPECT_EQ(both->centre(), point);
    EXPECT_EQ(both->getObject("centre"), static_cast<VeldObject*>(point));
}

TEST_F(Objects, ResolveMarkedReferencesWhenAsked) {
    auto* circle = make<shp_circle>();
    // The slot is a local variable and not part of the circle, which only tells the library in
    // which design to look for number 77.
    shp_point* slot = nullptr;
    veld_defer_object(circle, &slot, veldtype_shp_point, 77);
    // A failed lookup leaves the mark in the slot, so the same call succeeds once a point has the
    // number, and then the pointer replaces the mark.
    EXPECT_EQ(veld_reference(circle, slot), nullptr);
    EXPECT_EQ(reinterpret_cast<std::uintptr_t>(slot), veld_unresolved) << "asked again next time";
    auto* point = make<shp_point>();
    point->p21_id(77);
    EXPECT_EQ(veld_reference(circle, slot), point);
    EXPECT_EQ(slot, point);

    auto* list = make<ListOfshp_point>();
    for (int i = 0; i < 4; ++i) list->add(nullptr);
    // The mark is set at an address inside the list's storage, which need not hold after ten more
    // elements. Reading by index must still resolve it.
    veld_defer_object(list, list->_data() + 2, veldtype_shp_point, 77);
    for (int i = 0; i < 10; ++i) list->add(nullptr);
    EXPECT_EQ(list->get(2), point) << "also after the elements have moved";
    veld_defer_object(list, list->_data() + 3, veldtype_shp_point, 77);
    // Inserting at the front moves the mark from index 3 to 4.
    list->insert(nullptr, 0);
    EXPECT_EQ(list->get(4), point);

    // The marks move along although nobody can resolve them yet.
    auto* items = make<ListOfshp_point>();
    items->add(point)->add(nullptr)->add(nullptr);
    veld_defer_object(items, items->_data() + 1, veldtype_shp_point, 100);
    veld_defer_object(items, items->_data() + 2, veldtype_shp_point, 200);
    // Removing the first element shifts the marks from 1 and 2 to 0 and 1, and the additions may
    // move the storage. Each mark must keep its own number, so 100 resolves at index 0 and 200 at
    // index 1.
    items->removeValue(point);
    for (int i = 0; i < 10; ++i) items->add(point);
    shp_point* late[] = {make<shp_point>(), make<shp_point>()};
    late[0]->p21_id(100);
    late[1]->p21_id(200);
    EXPECT_EQ(items->get(0), late[0]);
    EXPECT_EQ(items->get(1), late[1]);

    // A large set hears of its objects, however they come in.
    auto* set = make<SetOfshp_item>();
    std::vector<shp_item*> others;
    for (int i = 0; i < 100; ++i) set->add(others.emplace_back(make<shp_point>()));
    // The null takes index 100, behind the hundred points, and is marked further down. Lookups run
    // before and after that, so whatever the set has worked out for them must not hide the object
    // that turns up there later.
    set->add(nullptr);
    for (int i = 0; i < 40; ++i) EXPECT_TRUE(set->contains(others[40]));
    veld_defer_object(set, set->_data() + 100, veldtype_shp_item, 300);
    for (int i = 0; i < 40; ++i) EXPECT_TRUE(set->contains(others[40]));
    auto* awaited = make<shp_point>();
    awaited->p21_id(300);
    EXPECT_EQ(set->objectAt(100), static_cast<VeldObject*>(awaited));
    EXPECT_EQ(set->find(awaited), 100u);
    EXPECT_FALSE(set->is_noted()) << "nothing is awaited any more";
}

TEST_F(Objects, OutsideDesignsTakeTheirListsWithThem) {
    auto heap_point = [] { return std::unique_ptr<shp_point>(new shp_point); };
    auto a = heap_point(), b = heap_point(), c = heap_point();
    // b exists already but gets its list on first access, after a and its list are gone. So it
    // lands at the same address, and it must come up empty.
    ListOfDouble* list = a->coordinates()->add(1);
    a.reset();
    EXPECT_EQ(b->coordinates(), list) << "in its place";
    EXPECT_EQ(b->coordinates()->size(), 0u);

    b->coordinates()->add(2);
    // Now c refers to the list of b as well, and below a list on the stack and a name in the
    // design refer to two more. Each keeps its list alive when the owning point goes.
    c->coordinates(b->coordinates());
    b.reset();
    a = heap_point();
    b = heap_point();
    ListOfVeldObject others;
    others.add(a->coordinates()->add(3));
    design->addName("named", b->coordinates()->add(4));
    a.reset();
    b.reset();
    for (VeldObject* kept : {c->getObject("coordinates"), others.first(), design->findObject("named")}) {
        EXPECT_EQ(kept->size(), 1u) << "which nobody owns now";
        // With their points gone, these lists have to be deleted by hand. The attribute of c then
        // refers to a deleted list, and its getter makes a new one.
        delete kept;
    }
    EXPECT_EQ(c->coordinates()->size(), 0u);

    a = heap_point();
    list = a->coordinates()->add(5);
    // Setting null detaches the list but does not delete it. It stays usable until its point is
    // destroyed, after which b gets the same address for its own.
    a->coordinates(nullptr);
    EXPECT_EQ(list->size(), 1u) << "which the program may still use";
    a.reset();
    b = heap_point();
    EXPECT_EQ(b->coordinates(), list) << "in its place";

    a = heap_point();
    delete a->coordinates();
    EXPECT_EQ(a->coordinates()->size(), 0u);

    // a has no design, so design() is null and veld_make creates the list outside any design.
    a->coordinates(veld_make<ListOfDouble>(a->design())->add(6));
    EXPECT_EQ(VeldDesignSection::of(a->coordinates()), nullptr) << "made with new, as the point";
    delete a->coordinates();  // a list of one's own may go first
}

TEST_F(Objects, MayBeDeletedWhileReferencesAreLookedThrough) {
    auto* tagged = make<shp_tagged>();
    std::vector<shp_item*> items(6);
    for (auto*& item : items) tagged->items()->add(item = make<shp_point>());
    unsigned met = 0;
    // The callback changes what is being walked. The visits to items 0, 1 and 2 each remove the
    // visited item from the list and delete items 3, 4 and 5 in turn; the third also deletes the
    // owner. The walk must neither skip an item after a removal nor touch the deleted ones.
    tagged->each_reference([&](const char*, VeldObject* item) {
        tagged->items()->removeValue(veld_cast<shp_item>(item));
        veld_delete(items[met + 3]);
        if (++met == 3) veld_delete(tagged);
    });
    EXPECT_EQ(met, 3u) << "the others were deleted before";
}

TEST_F(Objects, AreMetInListsThatContainThemselves) {
    auto *outer = make<ListOfVeldObject>(), *inner = make<ListOfVeldObject>();
    auto* point = make<shp_point>();
    // outer holds itself, the point and inner twice; inner holds outer and the point. The point is
    // met once directly and once for each occurrence of inner, which makes 3, and the way back
    // into outer must not start another round.
    outer->add(outer)->add(point)->add(inner)->add(inner);
    inner->add(outer)->add(point);
    unsigned met = 0;
    outer->each_reference([&](const char*, VeldObject* object) { met += object == point; });
    EXPECT_EQ(met, 3u);
}

TEST_F(Objects, NumbersCanBeOfAnySize) {
    auto* point = make<shp_point>();
    // Tries both sides of a step just below 2^40 and the largest 64-bit value. Each new number
    // replaces the last one, so 1 finds nothing at the end.
    for (std::uint64_t number :
         {std::uint64_t{1}, (std::uint64_t{1} << 40) - 2, (std::uint64_t{1} << 40) - 1, ~std::uint64_t{0}}) {
        point->p21_id(number);
        EXPECT_EQ(point->p21_id(), number);
        EXPECT_EQ(design->findObject(number), static_cast<VeldObject*>(point));
    }
    EXPECT_EQ(design->findObject(1), nullptr);
}

// Takes an object along when it goes.
class Counter : public VeldManager {
public:
    // The counter is held by reference, so the variable must outlive the manager.
    explicit Counter(int& alive, VeldObject* companion = nullptr) : m_alive(alive), m_companion(companion) {
        ++m_alive;
    }
    ~Counter() override {
        --m_alive;
        veld_delete(m_companion);
    }
    unsigned manager_type() override { return type(); }
    static unsigned type() {
        // Drawn once, on first use, so that all counters share one number by which find_manager
        // can look them up.
        static unsigned number = new_manager_type();
        return number;
    }

private:
    int& m_alive;
    VeldObject* m_companion;
};

TEST_F(Objects, OwnTheirManagers) {
    int alive = 0;
    auto* point = make<shp_point>();
    auto* other = make<shp_point>();
    EXPECT_EQ(point->find_manager(Counter::type()), nullptr);
    point->add_manager(new Counter(alive));
    auto* companion = make<shp_point>();
    companion->add_manager(new Counter(alive));
    other->add_manager(new Counter(alive, companion));
    EXPECT_NE(point->find_manager(Counter::type()), nullptr);
    EXPECT_EQ(point->find_manager(Counter::type() + 1), nullptr);
    veld_delete(point);
    // Three counters were made, and only that of the deleted point is gone.
    EXPECT_EQ(alive, 2);
    // Closed here and not in TearDown, because the managers write to alive, which ends with this
    // function. While the design closes, the counter of other deletes the companion as well; a
    // result of exactly 0 shows that no manager was destroyed twice or left out.
    VELD.closeDesign(design);
    EXPECT_EQ(alive, 0);
    // TearDown would otherwise close the design a second time.
    design = nullptr;
}

// The parts of its objects lie elsewhere than those of a point.
struct OwnPoint : shp_point {
    double more[4] = {};
};

TEST_F(Objects, OfUnregisteredClassesStayOutsideDesigns) {
    int messages = 0;
    veld_on_message([&messages](const VeldMessage&) { ++messages; });
    // In a design the refusal is a null result, with plain new it is an exception. Each reports
    // one message, hence 2.
    EXPECT_EQ(make<OwnPoint>(), nullptr);
    EXPECT_THROW(new OwnPoint, std::bad_alloc) << "nor can lists take them in";
    // The callback refers to a local variable and must go before the function ends.
    veld_on_message(nullptr);
    EXPECT_EQ(messages, 2);
}

struct Unwilling : shp_point {
    // The shp_point part is complete when this throws, so an object has already been started in
    // the design. The walk in the test below must not come across it.
    Unwilling() { throw 1; }
};

TEST_F(Objects, WhoseConstructorThrewAreNoMore) {
    EXPECT_THROW(make<Unwilling>(), int);
    for (shp_point* point : veld_instances<shp_point>(design)) FAIL() << point;
}

// The sanitizers tell whether all texts go back, and none twice.
TEST_F(Objects, OutsideDesignsOwnTheirTexts) {
    shp_tagged_circle circle;
    for (int round = 0; round < 3; ++round) {
        circle.shp_item::name("a name");
        // The argument points into the text that is being replaced. The rounds store "a name", "
        // name" and "name", so the new text must be copied before the old one is released.
        circle.shp_item::name(circle.shp_item::name() + round);
        circle.shp_tagged::name("");
    }
    EXPECT_STREQ(circle.shp_item::name(), "name");
    circle.clear_value("tagged.name");
    EXPECT_EQ(circle.shp_tagged::name(), nullptr);
    shp_measure measure;
    measure._label("text");
    measure._label(measure._label() + 1);
    EXPECT_STREQ(measure._label(), "ext");
    // Changing to a number has to give back the text held so far, and the last text goes with the
    // measure itself.
    measure._length(1);
    measure._label("text");
}

TEST_F(Objects, SelectsHoldOneMember) {
    auto* measure = make<shp_measure>();
    EXPECT_EQ(measure->getAttribute(nullptr), nullptr);
    EXPECT_FALSE(measure->is_length());
    EXPECT_EQ(measure->_item(), nullptr);

    measure->_length(2.5);
    EXPECT_TRUE(measure->is_length());
    // Without a name, getAttribute returns the member that is held now, or null if there is none.
    EXPECT_EQ(measure->getAttribute(nullptr), measure->getAttribute("_length"));
    // 2.5 read as a count is cut to 2. 1e300 fits no such number and gives 0 below.
    EXPECT_EQ(measure->_count(), 2) << "numbers stay readable as numbers";
    EXPECT_EQ(measure->_item(), nullptr) << "but never as pointers";
    EXPECT_EQ(measure->_label(), nullptr);
    EXPECT_EQ(measure->_colour(), shp_colour_unset);
    measure->_length(1e300);
    EXPECT_EQ(measure->_count(), 0);

    measure->_label("text");
    measure->_label(measure->_label());
    EXPECT_STREQ(measure->_label(), "text");
    EXPECT_EQ(measure->_length(), 0);

    EXPECT_TRUE(measure->putAttribute("_colour"));
    EXPECT_EQ(measure->_colour(), shp_colour_unset) << "a new member starts without a value";
    measure->_colour(shp_colour_green);
    EXPECT_TRUE(measure->putAttribute("_colour"));
    EXPECT_EQ(measure->_colour(), shp_colour_green) << "the same member keeps it";
    EXPECT_FALSE(measure->putAttribute("_nothing"));
    EXPECT_TRUE(measure->is_colour());

    auto* both = make<shp_tagged_circle>();
    measure->_item(both);
    EXPECT_FALSE(measure->is_circle());
    // The item member holds the object, but _circle() goes by the object's type, so a tagged
    // circle is found and a point is not.
    EXPECT_EQ(measure->_circle(), static_cast<shp_circle*>(both)) << "the object is a circle as well";
    measure->_item(make<shp_point>());
    EXPECT_EQ(measure->_circle(), nullptr);
    // A null pointer still selects the item member; the select does not become empty.
    measure->_item(nullptr);
    EXPECT_TRUE(measure->is_item());
}

TEST_F(Objects, AreCastThroughSelects) {
    auto* inner = make<shp_target>();
    auto* outer = make<shp_measure>();
    outer->_target(inner);
    // The inner select is still empty, so the cast ends in null. Once it holds the tagged circle,
    // a cast passes through both selects to the object, and it stops earlier when a select itself
    // has the type asked for.
    EXPECT_EQ(veld_cast<shp_tagged>(outer), nullptr);
    auto* both = make<shp_tagged_circle>();
    inner->_tagged(both);
    EXPECT_EQ(veld_cast<shp_circle>(outer), static_cast<shp_circle*>(both));
    EXPECT_EQ(veld_cast<shp_target>(outer), inner);
    EXPECT_EQ(veld_cast<shp_measure>(outer), outer);
    EXPECT_EQ(veld_cast<shp_point>(outer), nullptr);
    EXPECT_EQ(outer->_circle(), static_cast<shp_circle*>(both)) << "a member that it could hold as well";
    outer->_length(1);
    EXPECT_EQ(veld_cast<shp_item>(outer), nullptr);
}

TEST_F(Objects, ArePutIntoSelects) {
    auto* circle = make<shp_circle>();
    auto* both = make<shp_tagged_circle>();
    auto* tagged = make<shp_tagged>();
    auto* set = make<SetOfshp_measure>();
    auto* colours = make<ListOfshp_colour>();
    // Puts one object into an attribute and into element 0 of a set, and checks that both choose
    // the same member. The attribute's select is returned for closer checks.
    auto put = [&](VeldObject* object) -> shp_measure* {
        EXPECT_TRUE(circle->putObject(object, "size_given", 0));
        EXPECT_TRUE(set->isObjectAllowed(object, 0));
        EXPECT_TRUE(set->putObject(object, 0u));
        EXPECT_EQ(set->first()->member(), circle->size_given()->member());
        return circle->size_given();
    };
    EXPECT_TRUE(put(make<shp_point>())->is_item());
    EXPECT_TRUE(put(both)->is_circle()) << "nearer than an item";
    EXPECT_EQ(circle->size_given()->_circle(), both);
    // A tagged object is neither an item nor a circle. It fits only by way of a target, so a
    // select is made in between to hold it.
    ASSERT_TRUE(put(tagged)->is_target());
    EXPECT_EQ(circle->size_given()->_target()->_tagged(), tagged);

    shp_measure* held = circle->size_given();
    EXPECT_EQ(put(held), held) << "a select of that type stays what it is";
    auto* target = make<shp_target>();
    target->_tagged(both);
    EXPECT_EQ(put(target)->_target(), target) << "a member takes it";
    EXPECT_TRUE(circle->putObject(held, "centre", 0) == 0 && !circle->centre()) << "it holds no point";

    EXPECT_FALSE(circle->putObject(colours, "size_given", 0));
    // All three ways into the set must refuse the list of colours, and the attribute keeps the
    // target it had.
    EXPECT_FALSE(set->isObjectAllowed(colours, 0) || set->addObject(colours) || set->putObject(colours, 0u));
    EXPECT_EQ(circle->size_given()->_target(), target);
    EXPECT_TRUE(set->addObject(circle));
    EXPECT_EQ(set->last()->_circle(), circle);
    EXPECT_TRUE(circle->putObject(nullptr, "size_given", 0));
    EXPECT_EQ(circle->size_given(), nullptr);
}

TEST_F(Objects, EnumerationValuesHaveNames) {
    auto* curve = make<shp_curve>();
    EXPECT_EQ(curve->getString("colour"), nullptr);
    // Names are read without regard to case but given back as the schema writes them. An unknown
    // name is refused and leaves the old value, while null unsets it.
    EXPECT_TRUE(curve->putString("GREEN", "colour", 0));
    EXPECT_EQ(curve->colour(), shp_colour_green);
    EXPECT_STREQ(curve->getString("colour"), "green");
    // Index 0 is the inherited name, so the colour is at 1.
    EXPECT_STREQ(curve->stringAt(1), "green");
    EXPECT_FALSE(curve->putString("mauve", "colour", 0));
    EXPECT_EQ(curve->colour(), shp_colour_green);
    EXPECT_TRUE(curve->putString(nullptr, "colour", 0));
    EXPECT_EQ(curve->colour(), shp_colour_unset);

    auto* colours = make<ListOfshp_colour>();
    // Writing at index 1 of an empty list makes it two long, with element 0 unset. The refused
    // value at index 5 must not make it longer, and reading past the end gives null.
    EXPECT_TRUE(colours->putString("red", 1));
    EXPECT_FALSE(colours->putString("mauve", 5));
    ASSERT_EQ(colours->size(), 2u);
    EXPECT_EQ(colours->stringAt(0), nullptr);
    EXPECT_STREQ(colours->stringAt(1), "red");
    EXPECT_EQ(colours->stringAt(2), nullptr);

    auto* measure = make<shp_measure>();
    EXPECT_EQ(measure->stringAt(0), nullptr);
    measure->_colour(shp_colour_red);
    EXPECT_STREQ(measure->stringAt(0), "red");
    measure->_label("text");
    EXPECT_STREQ(measure->stringAt(0), "text");
    measure->_length(1);
    // A number has no text, so the result is null, as for an empty select.
    EXPECT_EQ(measure->stringAt(0), nullptr);
    auto* texts = make<ListOfString>();
    texts->add("one");
    EXPECT_STREQ(texts->stringAt(0), "one");
}

}  // namespace
