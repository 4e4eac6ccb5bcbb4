// Ten million points in a design, against the same objects on the heap.

#include "bench.h"

#include <meklib/geometry.h>
#include <meklib/meklib.h>

#include <cstdio>
#include <vector>

static constexpr int count = 10'000'000;

// Point i gets i, i + 1 and i + 2, so both measurements store the same values.
static void fill(mek_cartesian_point* point, ListOfDouble* coordinates, int i) {
    coordinates->add(i)->add(i + 1)->add(i + 2);
    point->coordinates(coordinates);
}

static Cost in_design() {
    Cost cost;
    double before = resident();
    cost.seconds = seconds([&] {
        VeldDesign* design = VELD.newDesign("points");
        VeldDesignSection* section = design->dflt_section();
        for (int i = 0; i < count; ++i)
            fill(new (section, nullptr) mek_cartesian_point, new (section, nullptr) ListOfDouble(3), i);
        // Read while the points still exist: closing the design counts in the time but not in the
        // bytes.
        cost.bytes = resident() - before;
        VELD.closeDesign(design);
    });
    return cost;
}

static Cost on_heap() {
    Cost cost;
    double before = resident();
    cost.seconds = seconds([&] {
        std::vector<mek_cartesian_point*> points;
        // Saves the vector from growing and copying within the timed run. The pointers do count in
        // the bytes, 8 for a point on a 64-bit machine.
        points.reserve(count);
        for (int i = 0; i < count; ++i) {
            points.push_back(new mek_cartesian_point);
            fill(points.back(), new ListOfDouble(3), i);
        }
        cost.bytes = resident() - before;
        for (mek_cartesian_point* point : points) {
            // The list goes first because it is reached through the point.
            delete point->coordinates();
            delete point;
        }
    });
    return cost;
}

void bench_objects() {
    // Called in the parent, so that the forked runs inherit an initialised library and do not time
    // this. bench_part21() runs later in the same process and does not call it again.
    meklib_init();
    Cost design = best(3, in_design), heap = best(3, on_heap);
    std::printf("ten million points, created, filled and closed\n");
    // One second for the ten million points is 100 ns each.
    std::printf(
        "  in a design %.0f ns and %.0f bytes each, on the heap %.0f ns and %.0f bytes: %.1f times as fast (aim: 2)\n",
        design.seconds / count * 1e9, design.bytes / count, heap.seconds / count * 1e9, heap.bytes / count,
        heap.seconds / design.seconds);
}
