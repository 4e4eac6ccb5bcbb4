/*
 * Puts the runtime's lists and sets through additions, lookups, removals and resizing, with
 * objects, selects, numbers, strings and enumeration values as elements. Aggregates made with a
 * section or by veld_make belong to a design and end with it; others live on the stack or the
 * heap. Within a test the steps build on one another, so a step put in between shifts the sizes
 * and positions expected later. Many tests change an aggregate while it is walked and count the
 * visits. Those with very many elements also make an operation that looks through or moves all
 * others noticeable by the time it takes.
 */
#include "shapes.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <functional>
#include <memory>
#include <random>
#include <thread>

namespace {

TEST(Aggregates, ListsKeepOrderAndRepetitions) {
    VeldDesign* design = VELD.newDesign("lists");
    auto* section = design->dflt_section();
    auto* list = new (section, nullptr) ListOfshp_point;
    // An empty list answers null here instead of reporting an error.
    EXPECT_EQ(list->first(), nullptr);
    EXPECT_EQ(list->last(), nullptr);
    EXPECT_EQ(list->get(0), nullptr);
    shp_point* points[4];
    for (auto*& point : points) point = new (section, nullptr) shp_point;

    // addIfAbsent finds points[0] and does nothing, so the list is 0, 0, 1 by the indices of
    // points.
    list->add(points[0])->add(points[0])->addIfAbsent(points[0])->add(points[1]);
    EXPECT_EQ(list->size(), 3u);
    // The first insertion gives 0, 2, 0, 1. A position beyond the end means the end: 100 adds
    // points[3] as the fifth element and leaves no gap.
    list->insert(points[2], 1)->insert(points[3], 100);
    EXPECT_EQ(list->get(1), points[2]);
    EXPECT_EQ(list->last(), points[3]);
    EXPECT_EQ(list->find(points[0]), 0u);
    EXPECT_EQ(list->find(nullptr), veld_not_found);
    list->removeValue(points[0]);
    EXPECT_EQ(list->size(), 4u);
    EXPECT_EQ(list->find(points[0]), 1u) << "only the first goes";
    // Unlike insert, put fills up to its position: the list was 2, 0, 1, 3 and gets two empty
    // places at 4 and 5 before points[1] at 6.
    list->put(points[1], 6);
    EXPECT_EQ(list->size(), 7u);
    EXPECT_EQ(list->get(5), nullptr);
    EXPECT_EQ(list->get(6), points[1]);
    EXPECT_EQ(list->get(7), nullptr);
    EXPECT_EQ(&list->slotType(nullptr, 0), &veldtype_shp_point);
    const std::uint64_t errors = veld_sent(VeldSeverity::error);
    // veld_not_found is no position to write to. The call has to refuse it with exactly one error
    // and leave the size alone, not try to grow the list that far.
    EXPECT_FALSE(list->putObject(points[0], veld_not_found));
    EXPECT_EQ(veld_sent(VeldSeverity::error), errors + 1);
    EXPECT_EQ(list->size(), 7u);
    // A list is no shp_point and is refused; the point after it becomes the eighth element.
    EXPECT_FALSE(list->addObject(list));
    EXPECT_TRUE(list->addObject(points[0]));
    int visits = 0;
    for (shp_point* point : *list) {
        // The last element is points[0], which is also at position 1, and removeValue takes the
        // first match. So the one at 1 goes, just ahead of the walk, and 7 visits remain.
        if (++visits == 1) list->removeValue(list->last());
        (void)point;
    }
    EXPECT_EQ(visits, 7) << "of 8, one of which went on the way";
    ASSERT_EQ(list->first(), points[2]);
    veld_delete(points[2]);
    // A deleted object reads as null, so position 0 is found before the places that were empty
    // from the start.
    EXPECT_EQ(list->find(nullptr), 0u) << "what was deleted can still be taken out";
    // Puts a deferred reference to number 99 into the second place, so that the loop below meets
    // such an entry too.
    veld_defer_object(list, list->_data() + 1, veldtype_shp_point, 99);
    // Each round must make the list shorter; the ASSERT ends the test where the loop would
    // otherwise never end.
    while (unsigned size = list->size()) {
        list->removeValue(list->first());
        ASSERT_LT(list->size(), size) << "all that it shows can be taken out";
    }
    VELD.closeDesign(design);
}

// Filling a set of this size takes minutes if each addition looks through it.
TEST(Aggregates, LargeSetsStaySets) {
    constexpr unsigned count = 200000;
    VeldDesign* design = VELD.newDesign("sets");
    auto* section = design->dflt_section();
    std::vector<shp_item*> items(count);
    for (auto*& item : items) item = new (section, nullptr) shp_point;
    shp_item* other = new (section, nullptr) shp_point;
    std::unique_ptr<SetOfshp_item> on_heap(new SetOfshp_item);
    // The same steps for a set in a design and for one on the heap.
    for (SetOfshp_item* set : {new (section, nullptr) SetOfshp_item, on_heap.get()}) {
        // Everything is looked up again after each addition, so the change to an index is covered
        // at whatever size up to 150 it happens.
        for (unsigned size = 1; size <= 150; ++size) {  // gets an index on the way
            set->add(items[size - 1]);
            for (unsigned i = 0; i < size; ++i) ASSERT_EQ(set->find(items[i]), i);
            ASSERT_FALSE(set->contains(other));
        }
        // The first round adds the elements that are still missing, the second none, and items[i]
        // is at position i afterwards.
        for (int round = 0; round < 2; ++round)
            for (shp_item* item : items) set->add(item);
        ASSERT_EQ(set->size(), count);
        // other takes the place of items[3], which then gets it back, so the order is the old one
        // again.
        for (shp_item* item : {other, items[3]}) {
            set->put(item, 3);
            EXPECT_EQ(set->find(item), 3u);
        }
        // The elements behind move up by one, so items[6] is now at 5 and the size is count - 1.
        set->removeValue(items[5]);
        EXPECT_FALSE(set->contains(items[5]));
        EXPECT_EQ(set->find(items[6]), 5u);
        // Exchanges two elements without a call that tells the set. A lookup must not rely on the
        // positions it knew before.
        std::swap(set->_data()[0], set->_data()[1]);
        EXPECT_EQ(set->find(items[0]), 1u);
        set->put(items[5], 0);
        EXPECT_EQ(set->find(items[5]), 0u);
        EXPECT_TRUE(set->putObject(items[7], 1u));
        set->add(items[7]);
        EXPECT_EQ(set->size(), count - 1) << "it is there already";
        // items[9] is already further behind, and putting it here must not make the set hold it
        // twice.
        set->put(items[9], 2);
        EXPECT_EQ(std::count(set->begin(), set->end(), items[9]), 1) << "in a set for the second time";
        // Nearly all of these are in the set at another position already, which must not make each
        // put a search through all.
        for (unsigned i = 0; i < count - 1; ++i) set->put(items[count - 1 - i], i);
        // What is cut off must no longer be found, and can be added again as the element after the
        // first 100.
        set->size(100, -1);
        EXPECT_FALSE(set->contains(items[150]));
        set->add(items[150]);
        EXPECT_EQ(set->size(), 101u);
        set->size(count, -1);
        EXPECT_FALSE(set->contains(items[151])) << "among as many empty places";
        set->size(10 * count, -1);
        // Writes 2000000 references to one object past the set's own check. Adding it again has to
        // be recognised quickly among so many equal entries.
        std::fill_n(set->_data(), set->size(), other);
        for (int i = 0; i < 50; ++i) set->add(other);
        EXPECT_EQ(set->size(), 10 * count) << "one again and again, as a file may have it";
        set->add(items[0]);
        // items[0] was overwritten with the rest, so it is new and goes behind the last position.
        EXPECT_EQ(set->find(items[0]), 10 * count);
    }
    VELD.closeDesign(design);
}

TEST(Aggregates, SetsOfSelectsHoldEachObjectOnce) {
    VeldDesign* design = VELD.newDesign("selects");
    // Makes a new select around item, so two calls with the same item give two selects that hold
    // the same object.
    auto select = [design](shp_item* item) {
        auto* made = veld_make<shp_measure>(design);
        made->_item(item);
        return made;
    };
    // One small set, and one so large that looking through it for each element would show in the
    // time.
    for (unsigned count : {10u, 100000u}) {
        auto* set = veld_make<SetOfshp_measure>(design);
        std::vector<shp_tagged_circle*> circles(count);
        for (auto*& circle : circles) set->add(select(circle = veld_make<shp_tagged_circle>(design)));
        for (auto* circle : circles) {
            // Reaches the same circle by a longer way, through a target inside the select. The set
            // compares the object at the end of the way, not the selects themselves.
            auto* other = veld_make<shp_measure>(design);
            other->_target(veld_make<shp_target>(design));
            other->_target()->_tagged(circle);
            set->add(other);
        }
        ASSERT_EQ(set->size(), count) << "the same objects as other members";
        // Both calls answer true although nothing changes: circles[3] is in the set at 3, so
        // position 5 keeps circles[5].
        EXPECT_TRUE(set->addObject(circles[3]));
        EXPECT_TRUE(set->putObject(circles[3], 5u));
        EXPECT_EQ(set->get(5)->_item(), circles[5]);
        EXPECT_EQ(set->find(select(circles[7])), 7u);
        // The set knows what its selects hold now.
        auto* point = veld_make<shp_point>(design);
        // From here on an element is changed while it is in the set. Lookups by the new object
        // have to succeed at 8 and those by the old one have to fail, without a call to the set in
        // between.
        shp_measure* changed = set->get(8);
        changed->_item(point);
        EXPECT_EQ(set->find(select(point)), 8u);
        EXPECT_EQ(set->find(changed), 8u);
        set->add(select(point));
        EXPECT_EQ(set->size(), count);
        EXPECT_FALSE(set->contains(select(circles[8])));
        // An empty target leads to no object, so the point is no longer held. Filling the target
        // afterwards changes the element two steps down, and the set has to notice that as well.
        changed->_target(veld_make<shp_target>(design));
        EXPECT_FALSE(set->contains(select(point)));
        changed->_target()->_tagged(circles[8]);
        EXPECT_EQ(set->find(select(circles[8])), 8u);

        // The select given here is a new one; the element with the same object, at 7, is taken
        // out.
        set->removeValue(select(circles[7]));
        EXPECT_EQ(set->size(), count - 1);
        veld_delete(circles[4]);
        EXPECT_EQ(set->find(set->get(4)), 4u) << "although its object is gone";

        // Where there is no object, selects are different ones.
        set->add(veld_make<shp_measure>(design))->add(veld_make<shp_measure>(design));
        // The size was count - 1, and both empty selects were added.
        EXPECT_EQ(set->size(), count + 1);
        // The very same select is recognised even without an object.
        set->add(set->last());
        EXPECT_EQ(set->size(), count + 1);

        // Takes a minute if selects with other objects make a set look through all for each new one.
        auto* other_set = veld_make<SetOfshp_measure>(design);
        auto* same = veld_make<shp_point>(design);
        // Every fourth of the first count elements gets the one object same, the others get a
        // point each, and each round adds one more select. The set grows by count and keeps the
        // elements that have become equal.
        for (unsigned i = 0; i < count; ++i) {
            shp_measure* element = set->get(i);
            element->_item(i % 4 ? veld_make<shp_point>(design) : same);
            set->add(select(veld_make<shp_point>(design)));
            other_set->add(select(element->_item()));
        }
        EXPECT_EQ(set->size(), 2 * count + 1);
        // other_set takes same just once. With 10 rounds, 0, 4 and 8 have it: 10 - 3 + 1 = 8.
        EXPECT_EQ(other_set->size(), count - (count + 3) / 4 + 1);

        // Files have an object twice. Who removes one of the selects deletes it next.
        shp_measure *first = set->get(5), *second = set->get(6);
        // Now two elements hold one object. Removing second must take out that very select and not
        // the first equal one, or the set would keep a pointer to what its caller deletes.
        second->_item(first->_item());
        set->removeValue(second);
        EXPECT_EQ(set->get(5), first);
        // second is outside the set now, and is found by its object, where first is.
        EXPECT_EQ(set->find(second), 5u);
        EXPECT_EQ(set->size(), 2 * count);
    }
    VELD.closeDesign(design);
}

TEST(Aggregates, SetsFollowSelectsOfAllDesigns) {
    constexpr unsigned count = 100;
    struct Source {
        VeldDesign* design;
        SetOfshp_measure* set;
    };
    std::vector<Source> sources;
    // Belongs to no design and takes in selects of all three, so a change to a select concerns two
    // sets at once.
    SetOfshp_measure all;
    auto holds = [](SetOfshp_measure* set, shp_item* item) {
        // A select on the stack, made just for the question; it is compared by the item it holds.
        shp_measure select;
        select._item(item);
        return set->contains(&select) != 0;
    };
    for (const char* name : {"one", "two", "three"}) {
        VeldDesign* design = VELD.newDesign(name);
        sources.push_back({design, veld_make<SetOfshp_measure>(design)});
        for (unsigned i = 0; i < count; ++i) sources.back().set->addObject(veld_make<shp_point>(design));
        for (shp_measure* select : *sources.back().set) all.add(select);
    }
    // Gives the select at i in each design a new point, then asks both sets that hold the select.
    // The points all come from the first design, which stays open to the end, so selects also
    // refer to objects of another design.
    auto change = [&](unsigned i) {
        for (auto [design, set] : sources) {
            shp_item *before = set->get(i)->_item(), *now = veld_make<shp_point>(sources[0].design);
            set->get(i)->_item(now);
            for (auto* its : {set, &all}) {
                ASSERT_TRUE(holds(its, now)) << i;
                ASSERT_FALSE(holds(its, before)) << i;
            }
        }
    };
    for (unsigned i = 0; i < count; ++i) change(i);
    // Has to come before the design is closed, since its selects go with it and all would be left
    // with pointers to them.
    for (shp_measure* select : *sources.back().set) all.removeValue(select);
    VELD.closeDesign(sources.back().design);
    sources.pop_back();
    // The selects of the remaining designs must still reach their sets after one design has gone.
    for (unsigned i = 0; i < count; ++i) change(i);
    EXPECT_EQ(all.size(), 2 * count);
    for (auto [design, set] : sources) VELD.closeDesign(design);
}

// What selects outside all designs tell their sets goes through memory that threads share; selects that such sets make
// must not come from there.
TEST(Aggregates, ThreadsHaveSetsOfTheirOwn) {
    for (VeldType* type : VeldType::all()) type->force_load();  // before there are threads
    std::vector<std::thread> threads;
    std::atomic<unsigned> found{0};
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([&found] {
            // Declared before the sets, so the selects are still there when the sets are
            // destroyed.
            std::vector<shp_measure> selects(100);
            std::vector<shp_point> points(200);
            // set holds the selects of this thread's vector; chosen is given points and makes
            // selects for them itself.
            SetOfshp_measure set, chosen;
            VeldDesign* design = VELD.newDesign("a thread's own");
            for (unsigned k = 0; k < 100; ++k) {
                selects[k]._item(&points[k]);
                set.add(&selects[k]);
                chosen.addObject(veld_make<shp_point>(design));
            }
            // Closed while chosen still exists, and before the selects outside the design are
            // changed.
            VELD.closeDesign(design);
            for (unsigned k = 0; k < 100; ++k) {
                shp_measure other;
                selects[k]._item(&points[k + 100]);
                other._item(&points[k + 100]);
                // Adds 1 if the changed select is found at its own position by its new point. Four
                // threads with 100 each make 400.
                found += set.find(&other) == k;
            }
        });
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(found, 400u);
}

TEST(Aggregates, CanBeChangedWhileTheyAreWalked) {
    VeldDesign* design = VELD.newDesign("walks");
    auto* section = design->dflt_section();
    std::vector<shp_point*> points(9);
    for (auto*& point : points) point = new (section, nullptr) shp_point;
    auto* a = points[0];
    auto* b = points[1];
    using List = ListOfshp_point;
    // Makes a thousand changes to an unrelated list in the middle of a walk. They must not push
    // out what the iterator needs to know about its own list.
    auto change_others = [a] {
        List others;
        for (int i = 0; i < 1000; ++i) others.insert(a, 0);
    };
    // visits is how often the loop's body has to run, left how many elements the list has
    // afterwards.
    const struct {
        const char* what;
        std::vector<shp_point*> elements;
        std::function<void(List&, shp_point*)> change;
        unsigned visits, left;
    } cases[] = {
        {"all are taken out", {points.begin(), points.end()}, [](List& l, shp_point* p) { l.removeValue(p); }, 9, 0},
        {"so are repetitions", {a, a, a, b, b, a}, [](List& l, shp_point* p) { l.removeValue(p); }, 6, 0},
        {"with its neighbour",
         {points.begin(), points.end()},
         [](List& l, shp_point* p) {
             // Of nine, the elements 0, 2, 4, 6 and 8 are visited. Behind the last one get answers
             // null, and removing null from a list without it does nothing.
             shp_point* next = l.get(l.find(p) + 1);
             l.removeValue(p);
             l.removeValue(next);
         },
         5,
         0},
        {"only the neighbour",
         {points.begin(), points.end()},
         [](List& l, shp_point* p) { l.removeValue(l.get(l.find(p) + 1)); },
         5,
         5},
        {"the last one", {points.begin(), points.end()}, [](List& l, shp_point*) { l.removeValue(l.last()); }, 5, 4},
        {"what is added is not reached",
         {points.begin(), points.end()},
         [](List& l, shp_point* p) { l.add(p); },
         9,
         18},
        {"one is put before it",
         {points.begin(), points.end()},
         [b](List& l, shp_point* p) { l.insert(b, l.find(p)); },
         9,
         18},
        {"one is put behind it",
         {points.begin(), points.end()},
         [b](List& l, shp_point* p) { l.insert(b, l.find(p) + 1); },
         9,
         18},
        {"each is exchanged",
         {points.begin() + 1, points.end()},
         [a](List& l, shp_point* p) {
             // What is added at the end is not visited, so the walk stops after the original 8,
             // and 8 replacements are left.
             l.removeValue(p);
             l.add(a);
         },
         8,
         8},
        {"in its place", {points.begin() + 1, points.end()}, [a](List& l, shp_point* p) { l.put(a, l.find(p)); }, 8, 8},
        {"all others are taken out", std::vector<shp_point*>(1000, b),
         [a](List& l, shp_point* p) {
             // Adds a on the first visit only, then removes the current element with all its
             // repetitions. Only a is left, and as it was added behind the end of the walk there
             // is no second visit.
             if (l.size() == 1000) l.add(a);
             while (l.contains(p)) l.removeValue(p);
         },
         1, 1},
        {"many elsewhere, and one behind it",
         {points.begin(), points.end()},
         [&](List& l, shp_point* p) {
             // The same as with only the neighbour, but the change is followed by many others
             // before the iterator moves.
             l.removeValue(l.get(l.find(p) + 1));
             change_others();
         },
         5,
         5},
        {"many elsewhere, and one is put before it",
         {points.begin(), points.end()},
         [&](List& l, shp_point* p) {
             l.insert(b, l.find(p));
             change_others();
         },
         9,
         18},
        {"it is cut short", {points.begin(), points.end()}, [](List& l, shp_point*) { l.size(4, -1); }, 4, 4},
    };
    for (auto& test : cases) {
        List list;
        for (shp_point* point : test.elements) list.add(point);
        unsigned visits = 0;
        for (shp_point* point : list) {
            // Ends a walk that would go on forever because its body keeps adding. The longest case
            // has 9 visits.
            ASSERT_LE(++visits, 100u) << test.what;
            test.change(list, point);
        }
        EXPECT_EQ(visits, test.visits) << test.what;
        EXPECT_EQ(list.size(), test.left) << test.what;
    }
    List list;
    list.add(a)->add(b)->add(a);
    // The iterators also have to serve algorithms that know nothing of lists, here those that
    // read.
    EXPECT_EQ(std::vector<shp_point*>(list.begin(), list.end()), (std::vector<shp_point*>{a, b, a}));
    EXPECT_EQ(std::count(list.begin(), list.end(), a), 2);
    EXPECT_EQ(*std::max_element(list.begin(), list.end()), std::max(a, b));
    VELD.closeDesign(design);
}

TEST(Aggregates, LoseElementsInTheUsualLoops) {
    VeldDesign* design = VELD.newDesign("loops");
    auto* section = design->dflt_section();
    // Takes a list of any element type, with one value to keep and one to lose, and runs each loop
    // over all arrangements of the two.
    auto check = [](auto* list, auto good, auto bad) {
        using List = std::remove_pointer_t<decltype(list)>;
        // Compares positions instead of values, as a list of strings keeps copies, whose addresses
        // differ from that of bad.
        auto is_bad = [list, bad](auto value) { return list->contains(bad) && list->find(value) == list->find(bad); };
        const std::pair<const char*, std::function<void(List&)>> loops[] = {
            {"for each",
             [&](List& l) {
                 for (auto value : l)
                     if (is_bad(value)) l.removeValue(value);
             }},
            {"forwards",
             [&](List& l) {
                 // After a removal the iterator is not advanced, since it already stands for the
                 // element that follows.
                 for (auto i = l.begin(); i != l.end();)
                     if (is_bad(*i))
                         l.removeValue(*i);
                     else
                         ++i;
             }},
            {"for so many",
             [&](List& l) {
                 auto i = l.begin();
                 // The count is taken before anything goes. Each round uses up one original
                 // element, either by removing it or by stepping over it.
                 for (unsigned count = l.size(); count; --count)
                     if (is_bad(*i))
                         l.removeValue(*i);
                     else
                         ++i;
             }},
            {"backwards",
             [&](List& l) {
                 for (auto i = l.end(); i != l.begin();)
                     if (is_bad(*--i)) l.removeValue(*i);
             }},
            {"in reverse",
             [&](List& l) {
                 // A reverse iterator refers to the element before its base, so the bases have to
                 // stay right while elements go.
                 auto end = std::make_reverse_iterator(l.begin());
                 for (auto i = std::make_reverse_iterator(l.end()); i != end; ++i)
                     if (is_bad(*i)) l.removeValue(*i);
             }},
            {"by position",
             [&](List& l) {
                 // removeValue takes the first match, not the one at i. From bad, good, bad,
                 // position 2 removes the one at 0; the other moves to 1, which is looked at next.
                 for (unsigned i = l.size(); i--;)
                     if (is_bad(l[i])) l.removeValue(l[i]);
             }},
        };
        for (unsigned pattern = 0; pattern < 64; ++pattern)
            for (auto& [what, loop] : loops) {
                // The list is used again for each loop and pattern, so it is emptied first.
                list->size(0, 0);
                unsigned left = 0;
                // Each of the 6 bits decides one place: pattern 5 has the bits 1 and 4, so places
                // 0 and 2 are good and left becomes 2.
                for (unsigned bit = 1; bit < 64; bit *= 2) list->add(pattern & bit ? (++left, good) : bad);
                loop(*list);
                EXPECT_EQ(list->size(), left) << what << ", " << pattern;
                EXPECT_FALSE(list->contains(bad)) << what << ", " << pattern;
            }
    };
    check(new (section, nullptr) ListOfshp_point, new (section, nullptr) shp_point, new (section, nullptr) shp_point);
    check(new (section, nullptr) ListOfDouble, 1., 0.);
    check(new (section, nullptr) ListOfString, "good", "bad");
    check(new (section, nullptr) ListOfshp_colour, shp_colour_red, shp_colour_green);
    VELD.closeDesign(design);
}

// However many go at one step.
TEST(Aggregates, IteratorsMissNoChange) {
    constexpr unsigned count = 1000000, many = 1 << 16;
    VeldDesign* design = VELD.newDesign("steps");
    std::vector<shp_point*> points(count);
    auto* list = veld_make<ListOfshp_point>(design);
    for (auto*& point : points) list->add(point = veld_make<shp_point>(design));
    // The number given to the list has to survive all the changes below, which is checked after
    // the walk.
    list->oid(7);
    unsigned met = 0, end = count;
    for (shp_point* point : *list) {
        ASSERT_EQ(point, points[met]);
        ++met;
        // Removes all that was visited so far, 65536 elements in front of the iterator's next one.
        // Ten visits later as many go from the end, and another ten later all from many + 30 on.
        if (met == many)
            for (unsigned i = 0; i < many; ++i) list->removeValue(points[i]);
        if (met == many + 10)
            for (unsigned i = 0; i < many; ++i) list->removeValue(points[--end]);
        if (met == many + 20)
            while (end > many + 30) list->removeValue(points[--end]);
    }
    // 65536 + 30 visits; the elements left are the 30 after the first 65536.
    EXPECT_EQ(met, many + 30);
    EXPECT_EQ(list->size(), 30u);
    EXPECT_EQ(list->oid(), 7u);
    EXPECT_EQ(design->findObject(7), static_cast<VeldObject*>(list));

    // Nor does a change get lost among those of others.
    auto* other = veld_make<ListOfshp_point>(design);
    for (shp_point* point : *list) {
        list->removeValue(point);
        // Goes on below when 20, 10 and 0 elements are left.
        if (list->size() % 10) continue;
        // 1200000 changes to another list within one step of the walk. The cut to 2 keeps that
        // list short, with point always in front.
        for (unsigned i = 0; i < 400000; ++i) other->insert(point, other->size() / 2)->insert(point, 0)->size(2, 0);
        EXPECT_EQ(*other->begin(), point);
    }
    EXPECT_EQ(list->size(), 0u);
    VELD.closeDesign(design);
}

TEST(Aggregates, IteratorsStayWithTheirElements) {
    ListOfInteger list, others;
    for (int i = 0; i < 8; ++i) list.add(i);
    std::vector<int> met;
    for (int value : list) {
        // Inserted ahead of the walk, between 3 and 4, so it is visited there, unlike an element
        // put directly behind the current one.
        if (value == 0) list.insert(99, 4);
        met.push_back(value);
    }
    EXPECT_EQ(met, (std::vector<int>{0, 1, 2, 3, 99, 4, 5, 6, 7}));

    // The iterator is at position 6. Removing 99 in front of it makes that 5, and inserting -1 at
    // the start makes it 6 again, with 9 elements in all.
    auto five = std::find(list.begin(), list.end(), 5);
    list.removeValue(99);
    list.insert(-1, 0);
    // Neither an empty list nor a temporary one may run the body even once.
    for (int value : others) FAIL() << value;
    for (char* text : ListOfString()) FAIL() << text;
    for (int i = 0; i < 100000; ++i) others.insert(i, others.size() / 2)->removeValue(i);
    EXPECT_EQ(*five, 5);
    EXPECT_EQ(five - list.begin(), 6);
    EXPECT_EQ(list.end() - five, 3);

    list.removeValue(7);
    // 5 is at position 6, and its place now holds 7. The iterator follows the place when an
    // element is replaced, not the value.
    list.put(7, static_cast<unsigned>(list.find(5)));
    EXPECT_EQ(*five, 7) << "which took the place of 5, and was behind it before";

    // What an algorithm leaves behind the end may be in the list twice.
    ListOfString texts;
    texts.add("a")->add("b")->add("c")->add("d");
    // remove_if moves pointers: a, b, c, d becomes b, d, c, d. Nothing in the list points to the
    // text "a" any more, so it is kept here and freed below.
    char* written_over = texts.first();
    auto end =
        std::remove_if(texts.begin(), texts.end(), [](const char* text) { return *text == 'a' || *text == 'c'; });
    texts.put("new", 2);
    // Cuts off "new" and the second pointer to "d". The text of "d" must stay, because position 1
    // still uses it.
    texts.size(static_cast<unsigned>(end - texts.begin()), 0);
    EXPECT_STREQ(texts.first(), "b");
    EXPECT_STREQ(texts.last(), "d");
    std::free(written_over);  // only in a design does it go with the rest

    // Takes minutes if each time all others are looked at.
    for (int i = 0; i < 200000; ++i) texts.add("old");
    for (unsigned i = 0; i < texts.size(); ++i) texts.put("new", i);
    // The 200000 added texts and the two that were there before.
    EXPECT_EQ(std::count_if(texts.begin(), texts.end(), [](const char* text) { return text[0] == 'n'; }), 200002);
}

// Each of these takes minutes if the others are moved up, or looked through, each time.
TEST(Aggregates, LargeOnesLoseManySingleElements) {
    constexpr unsigned count = 200000;
    VeldDesign* design = VELD.newDesign("thinned");
    auto* section = design->dflt_section();
    std::vector<shp_point*> points(count), odd, even;
    for (unsigned i = 0; i < count; ++i) {
        points[i] = new (section, nullptr) shp_point;
        (i % 2 ? odd : even).push_back(points[i]);
    }
    std::vector<shp_point*> mixed = odd;
    // A fixed seed, so that each run removes in the same order.
    std::shuffle(mixed.begin(), mixed.end(), std::mt19937(1));
    // Takes a function that makes an empty aggregate, and gives each way of removing the odd
    // points a new one.
    auto check = [&](auto make) {
        using Aggregate = std::remove_pointer_t<decltype(make())>;
        auto thin = [&](auto take_out) {
            Aggregate* all = make();
            all->oid(7);  // a note on it, though not on its elements
            for (shp_point* point : points) all->add(point);
            take_out(all);
            // Whatever way was used, the even points have to be left in their order, and the
            // accesses by position, iterator, array and end have to agree on it.
            EXPECT_EQ(all->size(), even.size());
            EXPECT_EQ(all->objectAt(8), static_cast<VeldObject*>(even[8]));
            EXPECT_TRUE(std::equal(all->begin(), all->end(), even.begin(), even.end())) << "their order stays";
            EXPECT_EQ(all->_data()[7], even[7]);
            EXPECT_EQ(all->last(), even.back());
        };
        thin([&](Aggregate* all) {
            for (shp_point* point : mixed) all->removeValue(point);
        });
        thin([&](Aggregate* all) {
            bool is_odd = false;
            // The walk goes on to the next element after a removal, so every second visit meets an
            // odd point.
            for (auto* point : *all) {
                if (is_odd) all->removeValue(point);
                is_odd = !is_odd;
            }
        });
        thin([&](Aggregate* all) {
            // After 1 is removed from 0, 1, 2, 3, the 3 is at position 2, where i arrives next.
            for (unsigned i = 1; i < all->size(); ++i) all->removeValue(all->get(i));
        });
        thin([&](Aggregate* all) {
            // Each round removes an even and an odd point from the front and adds the even one at
            // the end. After the last round the even ones have come round once, in their old
            // order.
            for (shp_point* point : even) {
                all->removeValue(all->first());
                all->removeValue(all->first());
                all->add(point);
            }
        });
    };
    // With no more room than these need, as after reading.
    check([&] { return new (section, nullptr) ListOfshp_point(count); });
    check([&] { return new (section, nullptr) SetOfshp_item(count); });

    // What was deleted is taken out as what it reads as, the second time also in front of where the first one ended.
    auto* all = new (section, nullptr) SetOfshp_item;
    for (shp_point* point : points) all->add(point);
    for (unsigned i = 0; i < mixed.size(); ++i) {
        veld_delete(mixed[i]);
        // Goes on only when half of the odd points, and when all of them, are deleted. The walk
        // then takes out each element that reads as null.
        if (i + 1 != mixed.size() / 2 && i + 1 != mixed.size()) continue;
        for (shp_item* item : *all)
            if (!item) all->removeValue(item);
    }
    EXPECT_TRUE(std::equal(all->begin(), all->end(), even.begin(), even.end()));
    EXPECT_FALSE(all->contains(nullptr));
    // Positions still have to be right after so many removals: a newly deleted object is found at
    // 3.
    veld_delete(even[3]);
    EXPECT_EQ(all->find(nullptr), 3u);
    VELD.closeDesign(design);
}

// Whatever is done to one with gaps, it does the same as a vector.
TEST(Aggregates, WithGapsBehaveLikeOthers) {
    std::vector<std::unique_ptr<shp_point>> points(20000);
    for (auto& point : points) point.reset(new shp_point);
    std::mt19937 random(1);
    // count must not be 0. Of 20000 elements at most 3000 can be removed, so expected is never
    // empty.
    auto any = [&random](std::size_t count) { return static_cast<unsigned>(random() % count); };
    ListOfshp_point list;
    std::vector<shp_point*> expected;
    for (auto& point : points) {
        list.add(point.get());
        expected.push_back(point.get());
    }
    for (int round = 0; round < 3000; ++round) {
        shp_point* point = points[any(points.size())].get();
        // Used again for the removal below, which works because expected does not change before
        // the switch.
        auto found = std::find(expected.begin(), expected.end(), point);
        ASSERT_EQ(list.find(point), found == expected.end() ? veld_not_found : found - expected.begin());
        unsigned i = any(expected.size());
        ASSERT_EQ(list.get(i), expected[i]);
        // 53 of 60 rounds remove, 4 add at the end, and one each inserts, replaces and reads the
        // array, so gaps keep arising among the other operations.
        switch (any(60)) {
            case 0:
                list.insert(point, i);
                expected.insert(expected.begin() + i, point);
                break;
            case 1:
                list.put(point, i);
                expected[i] = point;
                break;
            case 2:
                // The array has to show the elements one after another, whatever was taken out
                // before.
                ASSERT_TRUE(std::equal(expected.begin(), expected.end(), list._data()));
                break;
            case 3:
            case 4:
            case 5:
            case 6:
                list.add(point);
                expected.push_back(point);
                break;
            default:
                // The point may be gone already, in which case the list must stay as it is, like
                // the vector.
                list.removeValue(point);
                if (found != expected.end()) expected.erase(found);
        }
        ASSERT_EQ(list.size(), expected.size());
    }
    EXPECT_TRUE(std::equal(list.begin(), list.end(), expected.begin(), expected.end()));
}

TEST(Aggregates, OfValuesWorkLikeThoseOfObjects) {
    ListOfDouble numbers;
    numbers.add(1)->add(2)->add(2)->addIfAbsent(2)->insert(0.5, 0);
    EXPECT_EQ(std::vector<double>(numbers.begin(), numbers.end()), (std::vector<double>{0.5, 1, 2, 2}));
    // For numbers, 0 stands for a place that is not there, and for those that put fills: 7 at
    // position 5 leaves a 0 at 4.
    EXPECT_EQ(numbers.get(9), 0);
    numbers.put(7, 5);
    EXPECT_EQ(numbers.size(), 6u);
    EXPECT_EQ(numbers.get(4), 0);
    numbers.removeValue(2);
    // The first 2 has gone, and the second has moved from 3 to 2.
    EXPECT_EQ(numbers.find(2), 2u);

    SetOfInteger set;
    for (int round = 0; round < 2; ++round)
        for (int i = 0; i < 100; ++i) set.add(i);
    EXPECT_EQ(set.size(), 100u);
    SetOfString names;
    // The numbers 0 to 49 come twice, each time as a new temporary text, so strings are compared
    // by content and have to be copied.
    for (int i = 0; i < 100; ++i) names.add(std::to_string(i % 50).c_str());
    EXPECT_EQ(names.size(), 50u);

    VeldDesign* design = VELD.newDesign("texts");
    auto* texts = new (design->dflt_section(), nullptr) ListOfString;
    std::string text = "one";
    texts->add(text.c_str())->add(nullptr)->add("");
    // Changes the caller's text after it was added; the list has to keep its own copy.
    text = "two";
    EXPECT_STREQ(texts->get(0), "one");
    EXPECT_EQ(texts->find("one"), 0u);
    EXPECT_EQ(texts->find(""), 2u);
    // Null is an element of its own, apart from the empty text at 2.
    EXPECT_EQ(texts->find(nullptr), 1u);
    // The text given here is the list's own, and must be read before the list does anything to it.
    texts->add(texts->get(0));
    EXPECT_STREQ(texts->last(), "one");
    EXPECT_TRUE(texts->putString("five", 5));
    EXPECT_EQ(texts->get(4), nullptr);
    EXPECT_STREQ((*texts)[5], "five");
    VELD.closeDesign(design);
}

TEST(Aggregates, OfValuesCanBeChangedWhileTheyAreWalked) {
    VeldDesign* design = VELD.newDesign("values");
    auto check = [](auto* list, auto a, auto b) {
        auto fill = [&] {
            list->size(0, 0);
            // Has repetitions side by side and apart, as values cannot be told from each other by
            // address like objects.
            list->add(a)->add(a)->add(b)->add(a)->add(b)->add(b);
        };
        fill();
        for (auto value : *list) list->removeValue(value);
        EXPECT_EQ(list->size(), 0u);

        fill();
        unsigned visits = 0;
        for (auto value : *list) {
            list->removeValue(value);
            // Each visit removes one element and adds two, so 6 become 12. What is added is not
            // visited.
            list->add(a)->add(b);
            ASSERT_LE(++visits, 6u);
        }
        EXPECT_EQ(visits, 6u);
        EXPECT_EQ(list->size(), 12u);

        fill();
        for (auto value : *list) {
            EXPECT_EQ(list->find(value), 0u);
            // Empties the list under the iterator and puts in a new a. The walk must end here and
            // not take it for the next element.
            list->size(0, 0);
            list->add(a);
        }
        EXPECT_EQ(list->size(), 1u);
    };
    auto* section = design->dflt_section();
    check(new (section, nullptr) ListOfString, "a", "b");
    check(new (section, nullptr) ListOfDouble, 1., 2.);
    check(new (section, nullptr) ListOfInteger, 1, 2);
    check(new (section, nullptr) ListOfBoolean, veld_true, veld_false);
    check(new (section, nullptr) ListOfshp_colour, shp_colour_red, shp_colour_green);

    ListOfDouble numbers;
    // 7 and 1000 have no common divisor, so each number from 0 to 999 comes once, out of order.
    for (int i = 0; i < 1000; ++i) numbers.add(i * 7 % 1000);
    std::sort(numbers.begin(), numbers.end());
    // The reference writes into the list: the sorted numbers are now 0.5 to 999.5, so 730.5 is at
    // 730, and the first not below 99 is 99.5 at 99.
    for (double& number : numbers) number += 0.5;
    EXPECT_EQ(numbers.find(730.5), 730u);
    EXPECT_EQ(std::lower_bound(numbers.begin(), numbers.end(), 99.) - numbers.begin(), 99);
    VELD.closeDesign(design);
}

TEST(Aggregates, OfEnumerationValuesAnswerUnset) {
    ListOfshp_colour colours;
    EXPECT_EQ(colours.first(), shp_colour_unset);
    // The list is green, green, unset, red, since put fills the place before position 3 with the
    // unset value.
    colours.add(shp_colour_green)->add(shp_colour_green)->put(shp_colour_red, 3);
    EXPECT_EQ(colours.size(), 4u);
    EXPECT_EQ(colours.get(2), shp_colour_unset);
    EXPECT_EQ(colours.last(), shp_colour_red);
    EXPECT_EQ(colours.get(4), shp_colour_unset);
    colours.insert(shp_colour_red, 0);
    EXPECT_EQ(colours.find(shp_colour_red), 0u);
    colours.removeValue(shp_colour_red);
    // Only the red inserted at the front has gone, and the other is at 3 again.
    EXPECT_EQ(colours.find(shp_colour_red), 3u);
    EXPECT_EQ(&colours.slotType(nullptr, 0), &veldtype_shp_colour);
}

}  // namespace
