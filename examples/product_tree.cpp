// Prints what an exchange file holds: its protocol and units, the tree of products with the faces, edges and
// tolerances of each, and what the reader had to report. With a second file name it writes the design there.
//
//     product_tree examples/pinned_plate.stp [copy.stp]

#include <meklib/meklib.h>
#include <meklib/product.h>
#include <meklib/representation.h>
#include <meklib/tolerances.h>
#include <meklib/topology.h>

#include <algorithm>
#include <cstdio>
#include <map>
#include <set>
#include <string>
#include <vector>

// Gathers what the instances of a design say about each product definition, then prints the
// definitions as a tree. `find_components`, `find_shapes` and `find_tolerances` fill the static
// maps below from relations that stand anywhere in the file; `print_part` then walks from assembly
// to component and counts faces and edges on the way. All three have to be done before the first
// part is printed, because a shape is followed or left out depending on which others belong to
// parts.
struct Part {
    std::vector<std::pair<mek_product_definition*, double>> components;  // with their quantities
    std::vector<mek_representation*> shapes;
    unsigned tolerances = 0;
    bool is_component = false;
    bool printed = false;
};
// Indexing makes an entry where there is none. References to entries stay good while others are
// added, which `find_components` and `print_part` rely on.
static std::map<mek_product_definition*, Part> parts;

// Any reference in a file can be missing or of a kind that is not asked for here; both read as null.

static mek_product_definition* product(mek_product_definition_or_reference* reference) {
    return reference ? reference->_product_definition() : nullptr;
}

static mek_product_definition* product(mek_property_definition* property) {
    auto* described = property ? property->definition() : nullptr;
    auto* definition = described ? described->_characterized_product_definition() : nullptr;
    return definition ? definition->_product_definition() : nullptr;
}

static void find_components(VeldDesign* design) {
    for (auto* usage : veld_instances<mek_next_assembly_usage_occurrence>(design)) {
        auto* assembly = product(usage->relating_product_definition());
        auto* component = product(usage->related_product_definition());
        if (!assembly || !component) continue;

        double quantity = 1;
        // A usage without a quantity counts as one. Usages of the same component in the same
        // assembly are added up: one with a quantity of 4 and a plain one give 5.
        if (auto* several = veld_cast<mek_quantified_assembly_component_usage>(usage))
            if (several->quantity() && several->quantity()->value_component())
                quantity = several->quantity()->value_component()->_count_measure();

        auto& components = parts[assembly].components;
        auto known = std::find_if(components.begin(), components.end(), [&](auto& c) { return c.first == component; });
        // Starts at 0, so that the line below serves new and known components alike. `insert` may
        // move the vector, hence the new iterator. Components keep the order in which they were
        // first met.
        if (known == components.end()) known = components.insert(known, {component, 0});
        known->second += quantity;
        parts[component].is_component = true;
    }
}

// Representations of parts, and those that are related to each other.
static std::set<mek_representation*> owned;
// Holds each relation in both directions, because the solids may be on either side of it.
static std::multimap<mek_representation*, mek_representation*> related;

static void find_shapes(VeldDesign* design) {
    for (auto* link : veld_instances<mek_shape_definition_representation>(design)) {
        auto* part = product(link->definition() ? link->definition()->_property_definition() : nullptr);
        if (!part || !link->used_representation()) continue;
        parts[part].shapes.push_back(link->used_representation());
        owned.insert(link->used_representation());
    }
    for (auto* relation : veld_instances<mek_representation_relationship>(design)) {
        if (!relation->rep_1() || !relation->rep_2()) continue;
        related.emplace(relation->rep_1()->_representation(), relation->rep_2()->_representation());
        related.emplace(relation->rep_2()->_representation(), relation->rep_1()->_representation());
    }
}

// A tolerance applies to a shape, to a feature of it, or to the size or distance of such features.
template <class Target>
static void count_tolerance(Target* target, mek_product_definition_shape* shape, mek_shape_aspect* feature) {
    if (auto* size = target->_dimensional_size()) feature = size->applies_to();
    if (auto* distance = target->_dimensional_location()) feature = distance->relating_shape_aspect();
    if (feature) shape = feature->of_shape();
    ++parts[product(shape)].tolerances;
}

static void find_tolerances(VeldDesign* design) {
    for (auto* tolerance : veld_instances<mek_geometric_tolerance>(design))
        if (auto* target = tolerance->toleranced_shape_aspect())
            count_tolerance(target, target->_product_definition_shape(), target->_shape_aspect());
    for (auto* tolerance : veld_instances<mek_plus_minus_tolerance>(design))
        if (auto* target = tolerance->toleranced_dimension()) count_tolerance(target, nullptr, nullptr);
}

// The faces and edges of a part. Often its solids stand in another representation, which is related to the part's own
// or shown in it as a mapped item; representations of other parts are left to those.
struct Shape {
    std::set<mek_representation*> seen;
    std::set<mek_face*> faces;
    std::set<mek_edge*> edges;

    void add(mek_representation* shape) {
        // `related` leads back to where it came from, so without `seen` this would not end.
        if (!shape || !seen.insert(shape).second) return;
        for (mek_representation_item* item : *shape->items()) add(item);
        for (auto [it, end] = related.equal_range(shape); it != end; ++it)
            if (!owned.count(it->second)) add(it->second);
    }

    void add(mek_representation_item* item) {
        if (auto* solid = veld_cast<mek_manifold_solid_brep>(item)) add(solid->outer());
        // No `else`: a solid with voids is also a `mek_manifold_solid_brep`, so its outer shell is
        // added above and its hollows here.
        if (auto* solid = veld_cast<mek_brep_with_voids>(item))
            for (mek_oriented_closed_shell* hollow : *solid->voids())
                if (hollow) add(hollow->closed_shell_element());
        if (auto* surfaces = veld_cast<mek_shell_based_surface_model>(item))
            for (mek_shell* shell : *surfaces->sbsm_boundary())
                if (shell) add(shell->_closed_shell()), add(shell->_open_shell());
        if (auto* mapped = veld_cast<mek_mapped_item>(item))
            if (auto* map = mapped->mapping_source(); map && !owned.count(map->mapped_representation()))
                add(map->mapped_representation());
    }

    void add(mek_connected_face_set* shell) {
        if (!shell) return;
        for (mek_face* face : *shell->cfs_faces()) {
            // The edges of a known face have been collected already.
            if (!face || !faces.insert(face).second) continue;
            for (mek_face_bound* bound : *face->bounds())
                if (auto* path = bound ? veld_cast<mek_path>(bound->bound()) : nullptr)
                    for (mek_oriented_edge* use : *path->edge_list())
                        if (use && use->edge_element()) edges.insert(use->edge_element());
        }
    }
};

// Prints the line of a part, then its components one level deeper. A part that occurs in several
// places gets a line in each, but its components are listed the first time only. The quantity is
// the one within the assembly directly above, not multiplied up to the top.
static void print_part(mek_product_definition* definition, double quantity, int depth) {
    Part& part = parts[definition];
    Shape shape;
    for (mek_representation* own : part.shapes) shape.add(own);

    auto* product = definition->formation() ? definition->formation()->of_product() : nullptr;
    const char* name = product ? product->name() : nullptr;
    // The id stands in for a name that is missing or empty.
    if (product && (!name || !*name)) name = product->id();
    // `%*s` with an empty string prints as many spaces as the width says, two for each level.
    std::printf("%*s%g x %s: %zu faces, %zu edges, %u tolerances%s\n", 2 * depth, "", quantity, name ? name : "?",
                shape.faces.size(), shape.edges.size(), part.tolerances,
                part.printed && !part.components.empty() ? " (components as above)" : "");
    if (part.printed) return;  // also keeps a part that contains itself from being printed for ever
    // Must be set before the components are printed, as one of them may lead back here.
    part.printed = true;
    for (auto& [component, count] : part.components) print_part(component, count, depth + 1);
}

static std::string unit_name(mek_named_unit* unit) {
    if (auto* si = veld_cast<mek_si_unit>(unit)) {
        // A value below 0 gives no text, so a unit without a prefix is printed under its plain
        // name. Otherwise prefix and name are joined without a space.
        auto item = [](VeldTypePtr& type, int value) { return value < 0 ? "" : type->variables()[value].name; };
        return std::string(item(veldtype_mek_si_prefix, si->prefix())) + item(veldtype_mek_si_unit_name, si->name());
    }
    auto* conversion = veld_cast<mek_conversion_based_unit>(unit);
    return conversion && conversion->name() ? conversion->name() : "?";
}

int main(int argc, char** argv) {
    if (argc < 2 || argc > 3) {
        std::fprintf(stderr, "usage: %s FILE [COPY]\n", argv[0]);
        return 2;
    }
    meklib_init();

    VeldP21Report report;
    VeldDesign* design = VeldP21Parser::read(argv[1], &report);
    if (!design) return 1;

    // The set prints each unit once and in the same order, even if many contexts name it.
    std::set<std::string> units;
    for (auto* context : veld_instances<mek_global_unit_assigned_context>(design))
        for (mek_unit* unit : *context->units())
            if (unit && unit->_named_unit()) units.insert(unit_name(unit->_named_unit()));
    std::printf("protocol: %s\nunits:", meklib_get_schema_name(design));
    for (const std::string& unit : units) std::printf(" %s", unit.c_str());
    std::printf("\n\n");

    find_components(design);
    find_shapes(design);
    find_tolerances(design);
    // The first round starts from the parts that are no component of another. If a contains b and
    // b contains a, neither is printed then; the second round starts from one of them, which
    // prints the other below it.
    for (bool top : {true, false})  // then those that contain each other, if any
        for (auto* definition : veld_instances<mek_product_definition>(design))
            if (!parts[definition].printed && !(top && parts[definition].is_component)) print_part(definition, 1, 0);

    std::printf("\n%llu records, %llu errors, %llu warnings\n", static_cast<unsigned long long>(report.records),
                static_cast<unsigned long long>(report.errors), static_cast<unsigned long long>(report.warnings));

    // Errors in the report don't change the result, which is 1 if the file can't be read or the
    // copy can't be written. The design is closed after writing, and the pointers in `parts`,
    // `owned` and `related` must not be used after that.
    bool written = argc < 3 || VeldP21Writer::write(design, argv[2]);
    VELD.closeDesign(design);
    return written ? 0 : 1;
}
