// Reading and writing a large exchange file, against merely looking through its bytes and copying them.

#include "bench.h"

#include <meklib/meklib.h>
#include <meklib/representation.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <random>
#include <vector>

namespace {

const std::string head =
    "ISO-10303-21;\nHEADER;\nFILE_DESCRIPTION((''),'2;1');\nFILE_NAME('','',(''),(''),'','','');\n"
    "FILE_SCHEMA(('AUTOMOTIVE_DESIGN { 1 0 10303 214 3 1 1 }'));\nENDSEC;\nDATA;\n";
const std::string tail = "ENDSEC;\nEND-ISO-10303-21;\n";

// The records between the sections' ends, again and again under new instance numbers, until they have the size.
std::string repeated(const std::string& data, std::size_t size) {
    // The highest instance number is the step from one copy to the next: records #1 to #5 become
    // #6 to #10 in the second copy. A '#' inside a text is looked at too, which can only make the
    // step larger.
    std::uint64_t highest = 0;
    for (std::size_t i = 0; (i = data.find('#', i)) != std::string::npos;)
        highest = std::max<std::uint64_t>(highest, std::strtoull(&data[++i], nullptr, 10) % (1u << 31));
    std::string all = head;
    // The loop ends with the first copy that reaches the size, so the text may exceed it by up to
    // one copy, and later copies grow because their numbers have more digits.
    all.reserve(size + size / 4 + data.size());
    for (std::uint64_t shift = 0; all.size() < size; shift += highest) {
        bool in_text = false;
        for (std::size_t i = 0; i < data.size();) {
            char c = data[i++];
            all += c;
            // A quote within a text is written twice, which switches the flag off and on again, so
            // the state is right after it.
            if (c == '\'') in_text = !in_text;
            if (c != '#' || in_text) continue;
            char* end;
            all += std::to_string(std::strtoull(&data[i], &end, 10) % (1u << 31) + shift);
            // Goes on behind the old digits, which the new number has replaced.
            i = static_cast<std::size_t>(end - data.data());
        }
    }
    return all + tail;
}

std::string data_of(const char* path) {
    std::ifstream file(path, std::ios::binary);
    std::string text{std::istreambuf_iterator<char>(file), {}};
    // If the first search fails, the second starts at npos and fails too. The 5 below is the
    // length of "DATA;".
    std::size_t begin = text.find("DATA;"), end = text.find("ENDSEC;", begin);
    if (begin == std::string::npos || end == std::string::npos) {
        std::fprintf(stderr, "%s has no data section.\n", path);
        std::exit(1);
    }
    return text.substr(begin + 5, end - begin - 5);
}

class Records {
public:
    // Returns the new record's reference, so calls can be nested. Arguments are evaluated before
    // the call, so an inner record gets the lower number and stands first: a vertex around a new
    // point gives #1 for the point and #2 for the vertex.
    template <class... Part> std::string add(Part&&... parts) {
        std::string number = "#" + std::to_string(++m_count);
        m_text += number + "=";
        ((m_text += parts), ...);
        m_text += ";\n";
        return number;
    }
    const std::string& text() const { return m_text; }

private:
    std::string m_text;
    int m_count = 0;
};

// A solid with the records that a curved part has most of: points, directions, edges and faces in a net.
std::string net(int side) {
    Records records;
    // The fixed seed makes repeated runs of one build use the same numbers.
    std::mt19937 random(1);
    // std::to_string gives six decimals and the suffix makes them ten: 12.345678 becomes
    // 12.3456787351.
    auto number = [&] { return std::to_string(std::uniform_real_distribution<>(-100, 100)(random)) + "7351"; };
    auto triple = [&](const char* entity) {
        return records.add(entity, "('',(", number(), ",", number(), ",", number(), "))");
    };
    auto placement = [&] {
        std::string point = triple("CARTESIAN_POINT"), axis = triple("DIRECTION"), across = triple("DIRECTION");
        return records.add("AXIS2_PLACEMENT_3D('',", point, ",", axis, ",", across, ")");
    };
    std::vector<std::string> vertices;
    // Vertex i stands in row i / side and column i % side.
    for (int i = 0; i < side * side; ++i)
        vertices.push_back(records.add("VERTEX_POINT('',", triple("CARTESIAN_POINT"), ")"));
    auto edge = [&](int from, int to) {
        std::string vector = records.add("VECTOR('',", triple("DIRECTION"), ",1.)");
        std::string line = records.add("LINE('',", triple("CARTESIAN_POINT"), ",", vector, ")");
        return records.add("EDGE_CURVE('',", vertices[from], ",", vertices[to], ",", line, ",.T.)");
    };
    std::vector<std::string> right, down;
    for (int i = 0; i < side * side; ++i) {
        // Both directions wrap around, so the net closes on itself and has no border. With a side
        // of 40, the edge to the right of vertex 39 leads to 0 and that of 79 to 40, while the
        // edge down from 1570 leads to 10.
        right.push_back(edge(i, i / side * side + (i + 1) % side));
        down.push_back(edge(i, (i + side) % (side * side)));
    }
    std::string faces;
    for (int i = 0; i < side * side; ++i) {
        auto use = [&](const std::string& edge, const char* sense) {
            return records.add("ORIENTED_EDGE('',*,*,", edge, sense);
        };
        int next = i / side * side + (i + 1) % side, below = (i + side) % (side * side);
        // Goes around the face: right along its top, down its far side, back along the top of the
        // face below and up its own left side. The last two run against their edges, hence .F., so
        // the two faces at an edge use it in opposite senses. With a side of 40, face 39 takes
        // right[39], down[0], right[79] and down[39].
        std::string loop = use(right[i], ",.T.)") + "," + use(down[next], ",.T.)") + "," + use(right[below], ",.F.)") +
                           "," + use(down[i], ",.F.)");
        loop = records.add("EDGE_LOOP('',(", loop, "))");
        std::string bound = records.add("FACE_OUTER_BOUND('',", loop, ",.T.)");
        std::string surface = records.add("CYLINDRICAL_SURFACE('',", placement(), ",", number(), ")");
        faces += (i ? "," : "") + records.add("ADVANCED_FACE('',(", bound, "),", surface, ",.T.)");
    }
    records.add("MANIFOLD_SOLID_BREP('',", records.add("CLOSED_SHELL('',(", faces, "))"), ")");
    return records.text();
}

// The faces have no bounds and share one plane, so the file is mostly the shell's one long list
// and what it refers to. For 100,000 faces the plane is #1, the faces are #2 to #100001 and the
// shell is #100002.
std::string one_shell(int faces) {
    Records records;
    std::string surface = records.add("PLANE('',$)"), all;
    for (int i = 0; i < faces; ++i) all += (i ? "," : "") + records.add("ADVANCED_FACE('',(),", surface, ",.T.)");
    records.add("CLOSED_SHELL('',(", all, "))");
    return head + records.text() + tail;
}

// Finds where the records end and does nothing else.
std::size_t scan(const std::string& text) {
    std::size_t records = 0;
    bool in_text = false;
    for (char c : text) {
        // The same rule for quotes as in repeated(). In #1=A('x;y'); the first semicolon lies in a
        // text, so one record is counted.
        in_text ^= c == '\'';
        records += c == ';' && !in_text;
    }
    return records;
}

// A design that has hardly any objects of its own.
VeldDesign* referring_to(VeldDesign* other) {
    VeldDesign* design = VELD.newDesign("references");
    // The design that is passed in must have at least one schema, since front() of an empty
    // container is undefined.
    design->addSchema(other->schemas().front());
    auto* all = new (design->dflt_section(), nullptr) mek_representation;
    // The new representation lists the items of the other design, so writing it has to deal with
    // references from one design into another.
    for (auto* item : veld_instances<mek_representation_item>(other)) all->items()->add(item);
    return design;
}

void save(const std::string& text, const std::string& path) {
    std::filesystem::remove(path);
    std::FILE* file = std::fopen(path.c_str(), "wb");
    // fclose() is checked as well because buffered bytes may be written only then. In a
    // measurement the exit ends just the child, and in_child() reports its status.
    if (!file || std::fwrite(text.data(), 1, text.size(), file) != text.size() || std::fclose(file) != 0) std::exit(1);
}

VeldDesign* read(const std::string& path) {
    VeldDesign* design = VeldP21Parser::read(path.c_str());
    if (!design) std::exit(1);
    return design;
}

// From the file's name to the design.
Cost reading(const std::string& path) {
    return best(3, [&] {
        // The design stays open, so the second resident() still includes it; the end of the child
        // frees it. Both memory figures are differences from the start and leave out what the
        // parent had already used.
        double before = resident(), time = seconds([&] { read(path); });
        return Cost{time, resident() - before, peak() - before};
    });
}

double reading_time(const std::string& text, const std::string& path) {
    save(text, path);
    return reading(path).seconds;
}

}  // namespace

void bench_part21(const char* path) {
    const std::string data = path ? data_of(path) : net(40);
    const std::string text = repeated(data, 120'000'000);
    const double size = static_cast<double>(text.size());
    std::printf("an exchange file of %.0f MB, %s\n", size / 1e6, path ? path : "made of nets of faces");
    // Messages are dropped, so that printing them neither disturbs the output nor counts in the
    // times. The children inherit this handler.
    veld_on_message([](const VeldMessage&) {});
    // The process number keeps benchmarks that run at the same time apart.
    std::string folder = std::filesystem::temp_directory_path() / ("bench-" + std::to_string(getpid()));
    std::filesystem::create_directory(folder);
    std::string source = folder + "/read.stp", target = folder + "/written.stp";
    save(text, source);

    double scanned = best(3, [&] {
                         // A volatile result keeps the compiler from leaving out the scan, whose
                         // value is not used otherwise.
                         volatile std::size_t records;
                         return Cost{seconds([&] { records = scan(text); })};
                     }).seconds;
    Cost opened = reading(source);
    // Both runs handle the same bytes, so the ratio of speeds is the inverse ratio of times: 0.1 s
    // for the scan and 0.125 s for reading give 0.80.
    std::printf("  reading: %.0f MB/s, %.2f of the speed of finding where records end (aim: 0.8)\n",
                size / opened.seconds / 1e6, scanned / opened.seconds);
    std::printf("  memory: %.2f bytes for each byte of the file, at most %.2f while reading (aim: 2.5)\n",
                opened.bytes / size, opened.most_bytes / size);

    double copied = best(3, [&] { return Cost{seconds([&] { save(text, target); })}; }).seconds;
    auto writing = [&](const std::function<VeldDesign*()>& prepare) {
        return best(3,
                    [&] {
                        // Prepared in the child but before the clock starts, so reading the source
                        // does not count as writing.
                        VeldDesign* design = prepare();
                        std::filesystem::remove(target);  // replacing it would wait for the disk
                        return Cost{seconds([&] {
                            if (!VeldP21Writer::write(design, target.c_str())) std::exit(1);
                        })};
                    })
            .seconds;
    };
    double written = writing([&] { return read(source); });
    std::printf("  writing: %.0f MB/s, %.2f of the speed of copying the bytes to a file (aim: 0.33)\n",
                size / written / 1e6, copied / written);

    double elsewhere = writing([&] { return referring_to(read(source)); });
    std::printf("  writing objects of another design takes %.2f times as long (aim: 2)\n", elsewhere / written);

    // From here on reading_time() overwrites the source file, so the measurements that need the
    // whole text must come before.
    std::string tenth = repeated(data, text.size() / 10);
    // Time for a byte of the small file divided by that of the large one: 0.1 s for 12 MB against
    // 1 s for 120 MB gives 1.
    std::printf("  a tenth of the data takes %.2f times as long for each byte (aim: 1)\n",
                reading_time(tenth, source) / static_cast<double>(tenth.size()) * size / opened.seconds);
    // The factor 10 makes up for the number of faces: 0.1 s against 1 s gives 1. Each call saves
    // its own file before it reads, so the order in which the two are evaluated does not matter.
    std::printf("  a shell of 100,000 faces takes %.2f times as long for each face as one of a million (aim: 1)\n",
                10 * reading_time(one_shell(100'000), source) / reading_time(one_shell(1'000'000), source));
    std::filesystem::remove_all(folder);
}
