#include "shapes.h"

#include <gtest/gtest.h>

#include <memory>

namespace {

TEST(Aggregates, ListsKeepOrderAndRepetitions) {
    VeldDesign* design = VELD.newDesign("lists");
    auto* section = design->dflt_section();
    auto* list = new (section, nullptr) ListOfshp_point;
    EXPECT_EQ(list->first(), nullptr);
    EXPECT_EQ(list->last(), nullptr);
    EXPECT_EQ(list->get(0), nullptr);
    shp_point* points[4];
    for (auto*& point : points) point = new (section, nullptr) shp_point;

    list->add(points[0])->add(points[0])->addIfAbsent(points[0])->add(points[1]);
    EXPECT_EQ(list->size(), 3u);
    list->insert(points[2], 1)->insert(points[3], 100);
    EXPECT_EQ(list->get(1), points[2]);
    EXPECT_EQ(list->last(), points[3]);
    EXPECT_EQ(list->find(points[0]), 0u);
    EXPECT_EQ(list->find(nullptr), veld_not_found);
    list->removeValue(points[0]);
    EXPECT_EQ(list->size(), 4u);
    EXPECT_EQ(list->find(points[0]), 1u) << "only the first goes";
    list->put(points[1], 6);
    EXPECT_EQ(list->size(), 7u);
    EXPECT_EQ(list->get(5), nullptr);
    EXPECT_EQ(list->get(6), points[1]);
    EXPECT_EQ(list->get(7), nullptr);
    EXPECT_EQ(&list->slotType(nullptr, 0), &veldtype_shp_point);
    EXPECT_FALSE(list->putObject(points[0], veld_not_found));
    EXPECT_EQ(list->size(), 7u);
    EXPECT_FALSE(list->addObject(list));
    EXPECT_TRUE(list->addObject(points[0]));
    int visits = 0;
    for (shp_point* point : *list) {
        if (++visits == 1) list->removeValue(list->last());
        (void)point;
    }
    EXPECT_EQ(visits, 7) << "of 8, one of which went on the way";
    ASSERT_EQ(list->first(), points[2]);
    veld_delete(points[2]);
    EXPECT_EQ(list->find(nullptr), 0u) << "what was deleted can still be taken out";
    VELD.closeDesign(design);
}

// Filling a set of this size takes minutes if each addition looks through it.
TEST(Aggregates, LargeSetsStaySets) {
    constexpr unsigned count = 200000;
    VeldDesign* design = VELD.newDesign("sets");
    auto* section = design->dflt_section();
    std::vector<shp_item*> items(count);
    for (auto*& item : items) item = new (section, nullptr) shp_point;
    std::unique_ptr<SetOfshp_item> on_heap(new SetOfshp_item);
    for (SetOfshp_item* set : {new (section, nullptr) SetOfshp_item, on_heap.get()}) {
        for (int round = 0; round < 2; ++round)
            for (shp_item* item : items) set->add(item);
        ASSERT_EQ(set->size(), count);
        set->removeValue(items[5]);
        EXPECT_FALSE(set->contains(items[5]));
        EXPECT_EQ(set->find(items[6]), 5u);
        std::swap(set->_data()[0], set->_data()[1]);
        EXPECT_EQ(set->find(items[0]), 1u);
        set->put(items[5], 0);
        EXPECT_EQ(set->find(items[5]), 0u);
        EXPECT_TRUE(set->putObject(items[7], 1u));
        set->add(items[7]);
        EXPECT_EQ(set->size(), count - 1) << "it is there already";
        set->size(100, -1);
        EXPECT_FALSE(set->contains(items[150]));
        set->add(items[150]);
        EXPECT_EQ(set->size(), 101u);
    }
    VELD.closeDesign(design);
}

TEST(Aggregates, OfValuesWorkLikeThoseOfObjects) {
    ListOfDouble numbers;
    numbers.add(1)->add(2)->add(2)->addIfAbsent(2)->insert(0.5, 0);
    EXPECT_EQ(std::vector<double>(numbers.begin(), numbers.end()), (std::vector<double>{0.5, 1, 2, 2}));
    EXPECT_EQ(numbers.get(9), 0);
    numbers.put(7, 5);
    EXPECT_EQ(numbers.size(), 6u);
    EXPECT_EQ(numbers.get(4), 0);
    numbers.removeValue(2);
    EXPECT_EQ(numbers.find(2), 2u);

    SetOfInteger set;
    for (int round = 0; round < 2; ++round)
        for (int i = 0; i < 200000; ++i) set.add(i);
    EXPECT_EQ(set.size(), 200000u);
    SetOfString names;
    for (int i = 0; i < 100; ++i) names.add(std::to_string(i % 50).c_str());
    EXPECT_EQ(names.size(), 50u);

    VeldDesign* design = VELD.newDesign("texts");
    auto* texts = new (design->dflt_section(), nullptr) ListOfString;
    std::string text = "one";
    texts->add(text.c_str())->add(nullptr)->add("");
    text = "two";
    EXPECT_STREQ(texts->get(0), "one");
    EXPECT_EQ(texts->find("one"), 0u);
    EXPECT_EQ(texts->find(""), 2u);
    EXPECT_EQ(texts->find(nullptr), 1u);
    texts->add(texts->get(0));
    EXPECT_STREQ(texts->last(), "one");
    EXPECT_TRUE(texts->putString("five", 5));
    EXPECT_EQ(texts->get(4), nullptr);
    EXPECT_STREQ((*texts)[5], "five");
    VELD.closeDesign(design);
}

TEST(Aggregates, OfEnumerationValuesAnswerUnset) {
    ListOfshp_colour colours;
    EXPECT_EQ(colours.first(), shp_colour_unset);
    colours.add(shp_colour_green)->add(shp_colour_green)->put(shp_colour_red, 3);
    EXPECT_EQ(colours.size(), 4u);
    EXPECT_EQ(colours.get(2), shp_colour_unset);
    EXPECT_EQ(colours.last(), shp_colour_red);
    EXPECT_EQ(colours.get(4), shp_colour_unset);
    colours.insert(shp_colour_red, 0);
    EXPECT_EQ(colours.find(shp_colour_red), 0u);
    colours.removeValue(shp_colour_red);
    EXPECT_EQ(colours.find(shp_colour_red), 3u);
    EXPECT_EQ(&colours.slotType(nullptr, 0), &veldtype_shp_colour);
}

}  // namespace
