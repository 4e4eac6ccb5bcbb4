// Files as wholes: headers, protocols, instance numbers, damage.
#include <meklib/expressions.h>
#include <meklib/geometry.h>
#include <meklib/management.h>
#include <meklib/presentation.h>
#include <meklib/representation.h>
#include <meklib/topology.h>
#include "exchange.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstring>
#include <fstream>
#include <limits>
#include <thread>

using namespace std::string_literals;

// Header records are kept in the design and come back in their order with their values, even
// user-defined ones such as !OTHER(1). A program reaches them by lower-case names through
// header(), and a walk over the objects passes them by.
TEST_F(Exchange, HeadersStayWithTheDesign) {
    const std::string header =
        "ISO-10303-21;HEADER;FILE_DESCRIPTION(('a','b'),'2;1');FILE_NAME('n','2020-01-01T00:00:00',(''),(''),'p','s',''"
        ");"
        "FILE_SCHEMA(('AUTOMOTIVE_DESIGN','OTHER'));SECTION_LANGUAGE($,'en');OWN(DATA('x'));!OTHER(1);ENDSEC;DATA;";
    // Differs from header by one comment, before the semicolon of !OTHER(1). The expected output
    // has no trace of it.
    std::string laid_out = header;
    laid_out.insert(laid_out.find(";ENDSEC"), " /* a */");
    read(laid_out + "#1=REPRESENTATION_ITEM('');ENDSEC;END-ISO-10303-21;");
    // write() puts the lines without a number under 0, so the DATA; at the end of header is
    // directly followed by the ENDSEC; of the data section.
    EXPECT_EQ(write()[0], header + "ENDSEC;END-ISO-10303-21;");
    int objects = 0;
    for (VeldWalk walk(design, nullptr); walk.next();) ++objects;
    EXPECT_EQ(objects, 1) << "the header is none of them";
    ASSERT_NE(design->header("file_name"), nullptr);
    EXPECT_STREQ(design->header("file_name")->getString("originating_system"), "s");
    design->header("file_name")->putString("it's new", "originating_system", 0);
    EXPECT_NE(write()[0].find("'p','it''s new',''"), std::string::npos);

    // Another protocol, other schema.
    meklib_put_schema(design, meklib_schema_ap203);
    EXPECT_NE(write()[0].find("FILE_SCHEMA(('CONFIG_CONTROL_DESIGN'));"), std::string::npos);

    // A list that the file leaves out is there to be filled.
    read("ISO-10303-21;HEADER;FILE_NAME('n',$,$,$,$,$,$);ENDSEC;DATA;ENDSEC;END-ISO-10303-21;");
    // The file has $ for the author, yet getObject gives a list. Asking for it changes nothing in
    // the output; the $ gives way once the list holds a text.
    VeldObject* author = design->header("file_name")->getObject("author");
    ASSERT_NE(author, nullptr);
    EXPECT_NE(write()[0].find("FILE_NAME('n',$,$,$,$,$,$);"), std::string::npos);
    author->putString("Jane Doe", 0);
    EXPECT_NE(write()[0].find("FILE_NAME('n',$,('Jane Doe'),$,$,$,$);"), std::string::npos);

    // A name that only this library knows, and none at all.
    for (const char* schema : {"('step_merged_ap_schema')", "('')", "$", "()"}) {
        read(std::string("ISO-10303-21;HEADER;FILE_SCHEMA(") + schema + ");ENDSEC;DATA;ENDSEC;END-ISO-10303-21;");
        // Both counts agree, so a message about the schema counts as an error and not as a
        // warning. The design then goes by the AP242 name in place of what the file said.
        EXPECT_EQ(report.errors, messages.size());
        EXPECT_NE(write()[0].find("FILE_SCHEMA(('AP242_MANAGED_MODEL_BASED_3D_ENGINEERING_MIM_LF"), std::string::npos);
    }

    close();
    design = VELD.newDesign("new", nullptr);
    design->header("file_description");
    EXPECT_NE(write()[0].find("FILE_SCHEMA(('AP242_MANAGED_MODEL_BASED_3D_ENGINEERING_MIM_LF"), std::string::npos);
    new (design->dflt_section(), nullptr) mek_direction;
    auto written = write();
    // While nobody has asked for file_name, the name of the written file stands in it. Further
    // down, after putString on that record, the name is 'new', that of the design.
    EXPECT_NE(written[0].find("FILE_NAME('written.stp','2"), std::string::npos) << written[0];
    EXPECT_NE(written[0].find("FILE_SCHEMA(('AP242_MANAGED_MODEL_BASED_3D_ENGINEERING_MIM_LF"), std::string::npos);
    EXPECT_EQ(written[1], "DIRECTION($,())");
    design->header("file_name")->putString("CAM 1.0", "originating_system", 0);
    design->header("file_description")->getObject("description")->putString("made by hand", 0);
    written = write();
    EXPECT_NE(written[0].find("FILE_DESCRIPTION(('made by hand'),'2;1');FILE_NAME('new','2"), std::string::npos);
    EXPECT_NE(written[0].find("+00:00',(''),(''),'veld','CAM 1.0','');"), std::string::npos);
    // A name that the header has no record for, and a null name, give null and not an empty
    // record.
    EXPECT_EQ(design->header("file_population"), nullptr);
    EXPECT_EQ(design->header(nullptr), nullptr);
}

// Both records have the same values and differ in name alone, since AP203 has a name of its own
// for this entity. Each case reads them under one protocol, may switch the design to another and
// compares the names written.
TEST_F(Exchange, NamesFollowTheProtocol) {
    const std::string records = "#1=CC_DESIGN_APPROVAL($,());\n#2=APPLIED_APPROVAL_ASSIGNMENT($,());";
    const struct {
        const char* read_as;
        MeklibSchemaType written_for;
        int short_names;
        const char *first, *second;
    } cases[] = {
        {ap203, meklib_schema_ap203, 0, "CC_DESIGN_APPROVAL($,())", "APPLIED_APPROVAL_ASSIGNMENT($,())"},
        {ap203, meklib_schema_ap203, 1, "CCDSAP($,())", "APAPAS($,())"},
        {ap203, meklib_schema_ap214, 0, "APPLIED_APPROVAL_ASSIGNMENT($,())", "APPLIED_APPROVAL_ASSIGNMENT($,())"},
        {ap214, meklib_schema_ap214, 0, "CC_DESIGN_APPROVAL($,())", "APPLIED_APPROVAL_ASSIGNMENT($,())"},
        {ap214, meklib_schema_ap203, 0, "CC_DESIGN_APPROVAL($,())", "CC_DESIGN_APPROVAL($,())"},
    };
    for (auto& one : cases) {
        SCOPED_TRACE(&one - cases);
        read(file(records, one.read_as));
        // Putting a schema is left out where the design has it already, so three of the five cases
        // show the names as they are after reading alone. From AP214 to AP203 both records become
        // CC_DESIGN_APPROVAL; the other way both become APPLIED_APPROVAL_ASSIGNMENT.
        if (meklib_get_schema(design) != one.written_for) meklib_put_schema(design, one.written_for);
        // This is a static member and holds for writes of other designs too. It goes back to 0
        // right after the write, so that no later case or test inherits it.
        VeldP21Writer::use_short_names = one.short_names;
        auto written = write();
        VeldP21Writer::use_short_names = 0;
        EXPECT_EQ(written[1], one.first);
        EXPECT_EQ(written[2], one.second);
    }
}

// Another edition of its protocol changes the header only.
TEST_F(Exchange, ADesignThatIsGivenItsOwnSchemaStaysAsItIs) {
    // file() sets the schema between quotes, so the quotes and comma inside these make two names
    // in the header.
    for (const char* schema : {"AUTOMOTIVE_DESIGN { 1 0 10303 214 1 1 1 1 }','MORE", "UNHEARD_OF','MORE"}) {
        read(file("#1=MACHINING_FEATURE('','','',$,$,.T.);\n#2=CC_DESIGN_APPROVAL($,());", schema));
        auto before = write();
        ASSERT_NE(before[0].find(schema), std::string::npos);
        // The copy keeps the argument apart from the string that the design itself handed out,
        // which this call may replace.
        meklib_put_schema_name(design, std::string(meklib_get_schema_name(design)).c_str());
        // Whole maps are compared, the header under 0 included: the second schema name, the
        // edition and the names of both records have to survive.
        EXPECT_EQ(write(), before);
    }
    // The name put here lacks the edition that the file gave, so the header loses the numbers in
    // braces. The record keeps MACHINING_FEATURE all the same, though a change to AP242 would
    // rename it.
    read(file("#1=MACHINING_FEATURE('','','',$,$,.T.);", ap214));
    meklib_put_schema_name(design, "AUTOMOTIVE_DESIGN");
    auto written = write();
    EXPECT_NE(written[0].find("FILE_SCHEMA(('AUTOMOTIVE_DESIGN'));"), std::string::npos) << written[0];
    EXPECT_EQ(written[1], "MACHINING_FEATURE('','','',$,$,.T.)");
}

// AP203 has names of its own for contexts, and files have both in one record.
TEST_F(Exchange, PartsOfRecordsKeepTheirNames) {
    const char* const record = "(APPLICATION_CONTEXT_ELEMENT('n',$)MECHANICAL_CONTEXT()PRODUCT_CONTEXT('mechanical'))";
    // This one goes in as the last record and brings its own semicolon, since file() adds none;
    // the comparison adds back the semicolon that write() cut off.
    const char* const without_a_place =
        "(APPLICATION_CONTEXT_ELEMENT('n',$)GEOMETRIC_REPRESENTATION_ITEM()MANIFOLD_SOLID_BREP($)"
        "PRODUCT_DEFINITION_CONTEXT('design')REPRESENTATION_ITEM('')SOLID_MODEL());";
    read(file(std::string("#1=") + record + ";\n#2=CCDSAP($,());\n#3=MCHCNT('',$,'');\n#4=" + without_a_place, ap203));
    auto written = write();
    EXPECT_EQ(written[1], record);
    EXPECT_EQ(written[4] + ';', without_a_place);
    EXPECT_EQ(written[2], "CC_DESIGN_APPROVAL($,())");  // short names are a matter of the file
    EXPECT_EQ(written[3], "MECHANICAL_CONTEXT('',$,'')");

    // Nor do short names change what they are.
    const std::string context = "PRODUCT_CONTEXT('',$,'')";
    // The way there and back: PRODUCT_CONTEXT is written as PRDCNT, and a file with PRDCNT read
    // under AP203 gives PRODUCT_CONTEXT again.
    read(file("#1=" + context + ";", ap203));
    VeldP21Writer::use_short_names = 1;
    const std::string written_short = write()[1];
    VeldP21Writer::use_short_names = 0;
    EXPECT_EQ(written_short, "PRDCNT('',$,'')");
    read(file("#1=" + written_short + ";", ap203));
    EXPECT_EQ(write()[1], context);
}

// Older protocols have combinations that lack a part here.
TEST_F(Exchange, RecordsGetNoPartsThatTheyNeverHad) {
    // The third, for one, has LENGTH_UNIT and SI_UNIT but no NAMED_UNIT. Looking at the objects
    // between reading and writing must not add such a part.
    for (const std::string record :
         {"(NAMED_UNIT(#2)VOLUME_UNIT())", "(CONVERSION_BASED_UNIT('l',$)NAMED_UNIT(#2)VOLUME_UNIT())",
          "(LENGTH_UNIT()SI_UNIT(.MILLI.,.METRE.))",
          "(GEOMETRIC_REPRESENTATION_CONTEXT(3)GLOBAL_UNIT_ASSIGNED_CONTEXT(()))"}) {
        SCOPED_TRACE(record);
        read(file("#1=" + record + ";\n#2=DIMENSIONAL_EXPONENTS(3.,0.,0.,0.,0.,0.,0.);"));
        look_at_everything(design);
        EXPECT_EQ(write()[1], record);
    }
    // Object 1 is still that of the last round, which had no REPRESENTATION_CONTEXT. A value set
    // in the missing part brings the part into the output, with $ for its other value.
    object<mek_representation_context>(1)->context_type("3D");
    EXPECT_EQ(write()[1],
              "(GEOMETRIC_REPRESENTATION_CONTEXT(3)GLOBAL_UNIT_ASSIGNED_CONTEXT(())REPRESENTATION_CONTEXT($,'3D'))");
}

// The first one counts, also when the file is read again.
TEST_F(Exchange, PartsThatARecordHasTwice) {
    const std::string record =
        "(LENGTH_UNIT()LENGTH_UNIT()NAMED_UNIT(*)SI_UNIT(.MILLI.,.METRE.)SI_UNIT(.MICRO.,.METRE.))";
    read(file("#1=" + record + ";"));
    EXPECT_EQ(write()[1], record);
    // Short names stay on across the second read, so both outputs are compared in the same form.
    // The prefix checked at the end is that of the first SI_UNIT, milli, and not micro from the
    // second.
    VeldP21Writer::use_short_names = 1;
    const std::string written = write()[1];
    read(file("#1=" + written + ";"));
    EXPECT_EQ(write()[1], written);
    VeldP21Writer::use_short_names = 0;
    EXPECT_EQ(object<mek_si_unit>(1)->prefix(), mek_si_prefix_milli);
}

TEST_F(Exchange, RecordsKeepTheNameThatTheyWereReadWith) {
    // The third record has two values where the fourth and fifth have three: it begins with the
    // list of items. The index plus one is the number of the record.
    const char* const records[] = {
        "MACHINING_FEATURE('','','',$,$,.T.)",        "INSTANCED_FEATURE('','','',$,$,.T.)",
        "ADVANCED_BREP_REPRESENTATION((#1),$)",  // has no place for the name
        "ADVANCED_BREP_REPRESENTATION('box',(#1),$)", "ADVANCED_BREP_SHAPE_REPRESENTATION('',(#1),$)",
    };
    std::string text;
    for (int i = 0; i < 5; ++i) text += '#' + std::to_string(i + 1) + '=' + records[i] + ";\n";
    read(file(text));
    auto written = write();
    for (unsigned i = 0; i < 5; ++i) EXPECT_EQ(written[i + 1], records[i]);

    auto* shape = object<mek_advanced_brep_shape_representation>(3);
    // The missing place reads as an empty text. A name has no room in the form with two values, so
    // 'bolt' makes the writer use the longer form under ADVANCED_BREP_SHAPE_REPRESENTATION; an
    // empty name lets the form from the file return.
    EXPECT_STREQ(shape->name(), "");
    shape->name("bolt");
    EXPECT_EQ(write()[3], "ADVANCED_BREP_SHAPE_REPRESENTATION('bolt',(#1),$)");
    shape->name("");
    EXPECT_EQ(write()[3], records[2]);

    // A change of protocol ends this: the first record is then written as the second, and the
    // third as the fifth, with '' in the place for the name.
    meklib_put_schema(design, meklib_schema_ap242);
    written = write();
    EXPECT_EQ(written[1], records[1]);
    EXPECT_EQ(written[3], records[4]);
}

// Numbers from the file stay where they can be used, and a new object gets one above the highest,
// passing over numbers that are merely referred to. So a dangling reference can't come to mean an
// object made later.
TEST_F(Exchange, NumbersAreKeptAndNewOnesAreFree) {
    // In no order, beyond 48 bits, in two sections; 71 is referred to, but nowhere.
    read(
        file("#70=VERTEX_POINT('',#3);\n#3=CARTESIAN_POINT('',(1.));\n#281474976710656=VERTEX_POINT('',#71);\nENDSEC;\n"
             "DATA('more',('AUTOMOTIVE_DESIGN'));\n#4=VERTEX_POINT('',#3);"));
    EXPECT_EQ(report.records, 4u);
    EXPECT_EQ(object<mek_vertex_point>(70)->p21_id(), 70u);
    EXPECT_EQ(object<mek_vertex_point>(281474976710656)->p21_id(), 281474976710656u);
    // Neither this object nor the one outside has a number from a file. Both have theirs when
    // write() returns, the point right after the vertex that refers to it.
    auto* made = new (design->dflt_section(), nullptr) mek_vertex_point;
    // One that lives outside all designs comes along.
    auto* outside = new mek_cartesian_point;
    made->vertex_geometry(outside);
    auto written = write();
    EXPECT_EQ(written[281474976710656], "VERTEX_POINT('',#71)");
    EXPECT_EQ(written[made->p21_id()], "VERTEX_POINT($,#" + std::to_string(made->p21_id() + 1) + ")");
    EXPECT_EQ(written[made->p21_id() + 1], "CARTESIAN_POINT($,())");
    // Seven entries: four records read, the two made here and the header under 0.
    EXPECT_EQ(written.size(), 7u);
    // Numbers given by the first write are kept, so a second one yields the same file.
    EXPECT_EQ(write(), written);
    made->vertex_geometry(nullptr);
    delete outside;

    // 70 is the highest record, but it waits for 71, so the direction gets 72.
    read(file("#70=VERTEX_POINT('',#71);"));
    new (design->dflt_section(), nullptr) mek_direction;
    EXPECT_EQ(write().count(72), 1u);

    // Numbers that no record can have. References to one beyond 64 bits mean nothing, #0 means what has that number.
    const std::string beyond = "#99999999999999999999=CARTESIAN_POINT('a',(1.));\n";
    // The first number needs more than 64 bits, so its record gets a free one, 2. No record is #0
    // here, and the reference stays as it is without a further error.
    read(file(beyond + "#1=VERTEX_POINT('',#0);"));
    EXPECT_EQ(report.errors, 1u);
    written = write();
    EXPECT_EQ(written[1], "VERTEX_POINT('',#0)");
    EXPECT_EQ(written[2], "CARTESIAN_POINT('a',(1.))");
    // Now a record claims 0. It gets 3, after the 2 for the first record, and the reference to #0
    // follows it. The two unusable numbers make two errors.
    read(file(beyond + "#1=VERTEX_POINT('',#0);\n#0=CARTESIAN_POINT('b',(1.));"));
    EXPECT_EQ(report.errors, 2u);
    EXPECT_EQ(write()[1], "VERTEX_POINT('',#3)");

    // A number that two records claim stands for the first; the other one gets a new one.
    read(
        file("#1=VERTEX_POINT('',#5);\n#5=CARTESIAN_POINT('a',(1.));\n#5=CARTESIAN_POINT('b',(1.));\n"
             "#6=CARTESIAN_POINT('c',(1.));"));
    // The second record with the number 5 gets 7, as 6 is in use further down. A free number can
    // be told only when the later records are known.
    EXPECT_EQ(report.errors, 1u);
    written = write();
    EXPECT_EQ(written[5], "CARTESIAN_POINT('a',(1.))");
    EXPECT_EQ(written[7], "CARTESIAN_POINT('b',(1.))");

    // After the highest number there is none, so a new object gets the lowest that is free.
    read(file("#1=VERTEX_POINT('',$);\n#18446744073709551615=VERTEX_POINT('',#2);"));
    new (design->dflt_section(), nullptr) mek_direction;
    written = write();
    EXPECT_EQ(written[3], "DIRECTION($,())");
    EXPECT_EQ(written[std::numeric_limits<std::uint64_t>::max()], "VERTEX_POINT('',#2)");
}

// A malformed record costs that record, and a message says where.
TEST_F(Exchange, DamageStaysWhereItIs) {
    // What remains shows how far a record can be mended: open parentheses are closed, and a value
    // that can't be read becomes $ so that those after it keep their places. In (1.,2 the 2
    // becomes $ too, as the number may go on. A record without a number, an equals sign or values
    // is gone.
    const struct {
        const char *record, *remains;  // null: nothing
    } cases[] = {
        {"#1=DIRECTION('a',(1.,2.)", "DIRECTION('a',(1.,2.))"},
        {"#1=DIRECTION('a',(1.,2.))", "DIRECTION('a',(1.,2.))"},
        {"#1=DIRECTION('a,(1.,2.));", "DIRECTION($,(1.,2.))"},
        {"#1=DIRECTION('a',(1.)) DIRECTION('b',(2.));", "DIRECTION('a',(1.))"},
        {"#1=DIRECTION('a';", "DIRECTION('a')"},
        {"#1=DIRECTION('a',(1.,2", "DIRECTION('a',(1.,$))"},
        {"#1=DIRECTION('a',(1.,2.,));", "DIRECTION('a',(1.,2.))"},
        {"#1=PRODUCT('Bolt 3/4'','',$,(#7));", "PRODUCT('Bolt 3/4''','',$,(#7))"},
        {"#1=PRODUCT('a','b,'c',(#7));", "PRODUCT('a','b','c',(#7))"},
        {"#1=PRODUCT('Bob's A>B','x|y','',(#7));", "PRODUCT('Bob''s A>B','x|y','',(#7))"},
        {"#1=DIRECTION('a',(1>5,0.));", "DIRECTION('a',($,0.))"},
        {"#1=VECTOR('a',/*$,1.);", "VECTOR('a',$,1.)"},
        {"#1=NO_SUCH(.M.)/*;", "NO_SUCH(.M.)"},
        {"#1=(NO_SUCH(.M.)/*;", "(NO_SUCH(.M.))"},
        {"#1=DIRECTION('a');", "DIRECTION('a')"},
        {"#1=VECTOR('a',$);", "VECTOR('a',$)"},
        {"#1=DIRECTION('a',(1.,x y));", "DIRECTION('a',(1.,$))"},
        {"#1=DIRECTION('a',(.5,1 0,5));", "DIRECTION('a',(0.5,$,5.))"},
        {"#1=(LENGTH_UNIT(x y,.METRE.)NAMED_UNIT(*));", "(LENGTH_UNIT($,.METRE.)NAMED_UNIT(*))"},
        {"#1=DIRECTION;", nullptr},
        {"#1=", nullptr},
        {"#1=DIRECTION('a); #9=DIRECTION('b',(1.));", "DIRECTION($)"},
        {"#1 DIRECTION('a',(1.));", nullptr},
        {"#=DIRECTION('a',(1.));", nullptr},
        {"#1=(LENGTH_UNIT()SI_UNIT;", "LENGTH_UNIT($)"},
        {"DIRECTION('a',(1.));", nullptr},
    };
    for (auto& [record, remains] : cases) {
        SCOPED_TRACE(record);
        read(
            file(std::string("#7=CARTESIAN_POINT('before',(1.));\n") + record + "\n#8=CARTESIAN_POINT('after',(1.));"));
        ASSERT_NE(design, nullptr);
        ASSERT_FALSE(messages.empty());
        EXPECT_EQ(messages[0].line, 9u) << messages[0].text;
        auto written = write();
        EXPECT_EQ(written[7], "CARTESIAN_POINT('before',(1.))");
        EXPECT_EQ(written[8], "CARTESIAN_POINT('after',(1.))");
        // count() comes before the brackets, which would put an empty record under 1 into the map.
        EXPECT_EQ(written.count(1), remains != nullptr);
        if (remains) {
            EXPECT_EQ(written[1], remains);
        }
    }
    // These give no design at all, unlike the damage above. The first bytes tell archives,
    // compressed files and UTF-16 apart, so the single error can name the format; a file without a
    // data section is refused too.
    const struct {
        const char *text, *message;
    } foreign[] = {
        {"", "not an exchange file"},
        {"PK\3\4;", "ZIP"},
        {"\x1F\x8B", "gzip"},
        {"\xFF\xFEI", "UTF-16"},
        {"ISO-10303-21;HEADER;ENDSEC;", "no data"},
        {"ISO-10303-21;", "no data"},
    };
    for (auto& one : foreign) {
        read(one.text);
        EXPECT_EQ(design, nullptr);
        ASSERT_EQ(report.errors, 1u);
        EXPECT_NE(messages[0].text.find(one.message), std::string::npos) << messages[0].text;
    }
    // Every way in which a file can break off leaves the records before.
    const std::string whole = file(
        "#1=DIRECTION('a',(1.));\n#2=(LENGTH_UNIT()NAMED_UNIT(*)SI_UNIT($,.METRE.));\n"
        "#3=MEASURE_WITH_UNIT(LENGTH_MEASURE(2.),#2);/* */");
    // The cuts go from just before #2 up to the longest piece, which ends in END-ISO. So the end
    // mark is incomplete in each of them and a message is due, while #1 is whole in all.
    for (std::size_t size = whole.find("#2"); size < whole.size() - 10; ++size) {
        read(whole.substr(0, size));
        ASSERT_NE(object<mek_direction>(1), nullptr);
        EXPECT_FALSE(messages.empty());
    }
}

// Whatever the byte, and wherever: the records before and after it are read as if nothing had happened.
TEST_F(Exchange, OneWrongByteCostsOneRecord) {
    // The handler from SetUp is replaced, since this test reads a file for each byte and place and
    // would gather a great many messages. The checks go by the report instead.
    veld_on_message([](const VeldMessage&) {});
    // The suffix s keeps the zero byte at the end of bytes, which a plain C string would lose.
    // After the damage, comments and two records on one line follow, so a stray quote or comment
    // mark has something to swallow.
    const std::string before = "#1=CARTESIAN_POINT('a',(1.,2.));\n",
                      after = "\n/* b */\n#3=VERTEX_POINT('c',#1);/* d */#4=VERTEX_POINT('',#3);",
                      bytes = "';(),#=*/\n\\.A\0"s;
    for (const std::string damaged :
         {"#2=PRODUCT('it''s','','x',(#9,#8));", "#2=(LENGTH_UNIT()NAMED_UNIT(*)SI_UNIT(.MILLI.,.METRE.));",
          "#2=MEASURE_WITH_UNIT(LENGTH_MEASURE(2.5),#9);", "#2=NO_SUCH('b',(1.5,$),#9);",
          "/* a */#2=PRODUCT_DEFI\nNITION('#5=A(1);','',#9,#3);",
          "#2=CURVE_STYLE('',#3,POSITIVE_LENGTH_MEASURE(1.),$);"})
        for (std::size_t at = before.size(); at <= before.size() + damaged.size(); ++at)
            for (std::size_t i = 0; i <= 2 * bytes.size(); ++i) {
                // For the 14 bytes i runs from 0 to 28. Even values insert a byte at the place,
                // odd ones put it over the one there: 4 inserts an opening parenthesis and 5
                // substitutes it. The last value, 28, takes a byte away.
                std::string text = before + damaged + after;
                if (i == 2 * bytes.size())
                    text.erase(at, 1);
                else
                    text.replace(at, i % 2, 1, bytes[i / 2]);
                read(file(text));
                auto* point = object<mek_cartesian_point>(1);
                auto *vertex = object<mek_vertex_point>(3), *last = object<mek_vertex_point>(4);
                ASSERT_TRUE(point && vertex && last) << text;
                // Finding the neighbours is not enough: their values and the reference from #3 to
                // #1 must be as in the undamaged text.
                ASSERT_TRUE(point->coordinates()->size() == 2 && point->coordinates()->last() == 2) << text;
                ASSERT_TRUE(vertex->vertex_geometry() == point && std::strcmp(vertex->name(), "c") == 0) << text;
                // The damaged record itself may be changed or gone, but if #2 is missing the
                // report has to say so, by lossy or by a warning.
                ASSERT_TRUE(design->findObject(2) || report.lossy || report.warnings) << text;
            }
    read(file("#1=DIRECTION('',(1.))x#2=DIRECTION('',(1.));"));
    EXPECT_TRUE(design->findObject(1) && design->findObject(2)) << "though they share a line";
}

// What the grammar makes a text or comment is one, whatever it holds; a message tells where that may be wrong.
TEST_F(Exchange, TextsAndCommentsMayHoldRecords) {
    const struct {
        std::string records;
        const char *first, *second;  // what #1 and #2 are
        std::uint64_t line;          // of the message; 0 when there is none
        bool lossy;
    } cases[] = {
        {"#1=VERTEX_POINT('',#2);\n/* was: #2=CARTESIAN_POINT('old',(0.)); */\n#2=CARTESIAN_POINT('new',(5.));",
         "VERTEX_POINT('',#2)", "CARTESIAN_POINT('new',(5.))", 0, false},
        {"#1=VERTEX_POINT('',#2);\n/* was: #2=CARTESIAN_POINT('old',(0.)); /* moved "
         "*/\n#2=CARTESIAN_POINT('new',(5.));",
         "VERTEX_POINT('',#2)", "CARTESIAN_POINT('new',(5.))", 0, false},
        // A comment that has its own end keeps what it holds, though that is missing.
        {"#1=VERTEX_POINT('',#9);\n/* was: #9=CARTESIAN_POINT('old',(0.)); */\n#2=DIRECTION('',(1.));",
         "VERTEX_POINT('',#9)", "DIRECTION('',(1.))", 8, false},
        {"#1=VERTEX_POINT('see #2=A(1);',$);\n#2=DIRECTION('',(1.));", "VERTEX_POINT('see #2=A(1);',$)",
         "DIRECTION('',(1.))", 0, false},
        {"#1=VERTEX_POINT('a\n#3=A(1);',$);\n#2=DIRECTION('',(1.));", "VERTEX_POINT('a#3=A(1);',$)",
         "DIRECTION('',(1.))", 9, true},
        {"#1=(CONVERSION_BASED_UNIT('\n#3=A(1);',$)LENGTH_UNIT()NAMED_UNIT(*));\n#2=DIRECTION('',(1.));",
         "(CONVERSION_BASED_UNIT('#3=A(1);',$)LENGTH_UNIT()NAMED_UNIT(*))", "DIRECTION('',(1.))", 9, true},
        // Two quotes are missing. Where the entity has other values, that costs no record between them.
        {"#1=VERTEX_POINT(',$);\n#2=DIRECTION('',(1.));\n#3=PRODUCT(','','',$);", "VERTEX_POINT($,$)",
         "DIRECTION('',(1.))", 8, true},
        {"#1=VERTEX_POINT(',$);\n#2=DIRECTION('',(1.));\n#3=VERTEX_POINT(',$);",
         "VERTEX_POINT(',$);#2=DIRECTION('',(1.));#3=VERTEX_POINT(',$)", "", 9, true},
    };
    // The last two cases differ in how many values come out if the text of #1 runs to the next
    // single quote. With PRODUCT at the end #1 would have four values, too many for a vertex. With
    // VERTEX_POINT it has two, a text and $, so this reading fits and #1 swallows both records.
    for (auto& one : cases) {
        SCOPED_TRACE(one.records);
        read(file(one.records));
        EXPECT_EQ(report.lossy, one.lossy);
        EXPECT_EQ(messages.empty(), !one.line);
        if (one.line) {
            EXPECT_EQ(messages[0].line, one.line) << messages[0].text;
        }
        auto written = write();
        EXPECT_EQ(written[1], one.first);
        // The brackets give an empty text for a number that isn't there, which is what the last
        // case has for #2.
        EXPECT_EQ(written[2], one.second);
    }
}

// A file shows by its references which records it lacks. So two damaged places cost nothing of what lies between them.
TEST_F(Exchange, NothingIsLostBetweenDamagedPlaces) {
    // The references tie the records between the damaged ones together: #2 and #4 need #3, and #6
    // needs #2. If a text or comment swallowed them, these references would give it away.
    const std::string whole = file(
        "#1=VERTEX_POINT('',#7);\n#2=VERTEX_POINT('',#3);\n#3=CARTESIAN_POINT('',(3.,0.));\n#4=VERTEX_POINT('',#3);\n"
        "#5=VERTEX_POINT('',#7);\n#6=VERTEX_LOOP('',#2);\n#7=CARTESIAN_POINT('',(7.));");
    read(whole);
    const auto expected = write();
    const struct {
        std::vector<std::array<const char*, 2>> damage;  // what becomes what, everywhere
        const char* touched;                             // the numbers of these records
        bool lossy;
    } cases[] = {
        {{{"#1=VERTEX_POINT('", "#1=VERTEX_POINT("}, {"#5=VERTEX_POINT('", "#5=VERTEX_POINT("}}, "15", true},
        {{{"\n", ""}, {"#1=VERTEX_POINT('", "#1=VERTEX_POINT("}, {"#5=VERTEX_POINT('", "#5=VERTEX_POINT("}},
         "15",
         true},
        {{{"#2=", "/* a\n#2="}, {"#5=", "/* b */\n#5="}}, "", false},
        {{{"#2=", "/* a #2="}, {"#3=", "/* b #3="}, {"#5=", "/* c */ #5="}}, "", false},  // #2 tells that #3 is missing
        {{{"#1=VERTEX_POINT('',", "#1=VERTEX_POINT('',/* a "}, {"#5=", "/* b */\n#5="}}, "1", true},
        {{{";\n#6=", ";#6="}, {"#1=VERTEX_POINT('", "#1=VERTEX_POINT("}, {"#5=VERTEX_POINT('", "#5=VERTEX_POINT("}},
         "15",
         true},
        {{{"#2=VERTEX_POINT('',#3);\n", "#2=VERTEX_POI"}}, "2", true},  // a hole ends before #3
        {{{"#3=", "x /* was: #3=CARTESIAN_POINT('old',(0.)); */ #3="}}, "", true},
        // Marks of quotes in mails, numbers of lines, blanks and line breaks that are none.
        {{{"\n", "\n> "}}, "", false},
        {{{"(", "(\n"}, {"\n", "\n> "}}, "", false},
        {{{"\n", "\n12: "}}, "", true},
        {{{"#", "\xC2\xA0#"}, {"=", "\xC2\xA0=\xA0"}, {"('", "(\xA0'"}}, "", false},
        {{{"(", "(\n"}, {"\n", "\\r\\n"}}, "", false},
    };
    for (auto& one : cases) {
        SCOPED_TRACE(&one - cases);
        std::string text = whole;
        // The replacements work one after the other on the whole text, each on what the one before
        // left. So where ( has first gained a line break, the quote mark goes into these new lines
        // too. The step by the length of the replacement keeps it from being searched again: a
        // line break replaced by itself and a mark would have no end.
        for (auto& [what, with] : one.damage)
            for (std::size_t at = 0; (at = text.find(what, at)) != std::string::npos; at += std::strlen(with))
                text.replace(at, std::strlen(what), with);
        read(text);
        ASSERT_NE(design, nullptr);
        EXPECT_FALSE(messages.empty());
        EXPECT_EQ(report.lossy, one.lossy);
        auto written = write();
        // Records whose digits are in touched may have changed. With an empty touched all seven
        // have to equal those of the whole file.
        for (std::uint64_t number = 1; number <= 7; ++number)
            if (!std::strchr(one.touched, static_cast<char>('0' + number))) {
                EXPECT_EQ(written[number], expected.at(number));
            }
    }
}

// People and programs write lines into files that quote records, sections and old values. They cost no record and leave
// the header as it is.
TEST_F(Exchange, RemarksCostNothing) {
    // The text of #4 runs over two lines, and the second looks like a record #9. Taking lines for
    // records would damage #4 and add a #9.
    const std::string whole = file(
        "#1=VERTEX_POINT('',#3);\n#2=DIRECTION('',(2.));\n#3=CARTESIAN_POINT('',(3.));\n"
        "#4=VERTEX_POINT('a\n#9=A(1);',$);");
    read(whole);
    const auto expected = write();
    const struct {
        const char *before, *remark;
    } cases[] = {
        {"#2=", "// was: #3=CARTESIAN_POINT('old',(0.));\n"},
        {"#2=", "-- don't take #2=DIRECTION('',(0.)); #3=CARTESIAN_POINT('',(0.));\n"},
        {"#2=", "* was: #3=CARTESIAN_POINT('old',(0.)); */\n"},
        {"#2=", "WARNING: #3=CARTESIAN_POINT(... <-- here\n"},
        {"#2=", "WARNING: #2=DIRECTION('',(0.)); #3=CARTESIAN_POINT('',(0.)); differ\n"},
        {"#2=", "-#2=DIRECTION('',(0.));\n+"},
        {"#2=", "// #7=DIRECTION('taken out',(0.));\n"},
        {"#2=", "can't open x "},
        {"#2=", "Signature: Bob\n// was: #3=CARTESIAN_POINT('old',(0.));\n"},
        {"\n#2=", " // was: #1=VERTEX_POINT('old',$);"},
        {"ENDSEC;\nEND", "Data of the plant:\n"},
        {"ENDSEC;\nDATA", "#10 = P1\n"},
        {"FILE_SCHEMA", "// test data (v2)\n"},
        {"FILE_SCHEMA", "-- main point is #10 = P1\n"},
        {"FILE_SCHEMA", "// until END-ISO-10303-21;\n"},
        {"FILE_SCHEMA", ">>>>>>> data/rev-b\n"},
        {"FILE_SCHEMA", "#3=CARTESIAN_POINT('old',(0.)); is old\n"},
        {"FILE_SCHEMA", "x "},
        {"FILE_SCHEMA", "Points:\n#10 = P1\ndata (old)\n"},
        {"ISO-10303-21;\nHEADER", "Data:\n#10 = P1\n// until END-ISO-10303-21;\n"},
    };
    for (auto& [before, remark] : cases) {
        SCOPED_TRACE(remark);
        std::string text = whole;
        // The remark goes in at the first place where the words in before occur. As expected holds
        // the header under 0 too, a remark there must not change it either.
        read(text.insert(text.find(before), remark));
        ASSERT_NE(design, nullptr);
        EXPECT_FALSE(messages.empty());
        EXPECT_EQ(write(), expected);
    }
    // What others refer to was not meant to be taken out, nor was what that refers to.
    std::string text = whole;
    // #5, added below, needs #1, and #1 needs #3. So both lines behind // count as records, unlike
    // the #7 in the cases above, which nothing refers to.
    for (const char* record : {"#1=", "#3="}) text.insert(text.find(record), "// ");
    text.insert(text.find("#4="), "#5=VERTEX_LOOP('',#1);\n");
    read(text);
    auto written = write();
    EXPECT_EQ(written[1], expected.at(1));
    EXPECT_EQ(written[3], expected.at(3));
    // Logs and programs have words before each line.
    text = "INFO: " + whole;
    // find gives npos after the last line break, and npos + 1 is 0, which ends the loop. The
    // search goes on at the words just put in, which hold no line break.
    for (std::size_t at = 0; (at = text.find('\n', at) + 1) != 0;) text.insert(at, "INFO: ");
    // The seven characters are the line break and INFO: with its blank. This line belongs to the
    // text of #4, where the added word would become part of the value.
    text.replace(text.find("\nINFO: #9"), 7, "\n");  // which is in a text
    read(text);
    EXPECT_EQ(write(), expected);
    // Where all records are in one line, a remark ends before the next one.
    std::string line = whole;
    // Line breaks are not part of a text, so #4 is expected unchanged although its text loses one
    // here.
    line.erase(std::remove(line.begin(), line.end(), '\n'), line.end());
    for (const char* before : {"#2=", "#3=", "FILE_SCHEMA"})
        for (const char* remark : {"abc def;", "// a;"}) {
            text = line;
            read(text.insert(text.find(before), remark));
            EXPECT_EQ(write(), expected);
        }
    // A note about a record that is gone is no record in a text that lacks its end.
    read(file("#1=VERTEX_POINT('a\n#5=removed',#5);\n#2=VERTEX_POINT('b\n#6=A(1);',$);"));
    written = write();
    EXPECT_EQ(written[1], "VERTEX_POINT('a#5=removed',#5)");
    EXPECT_EQ(written[2], "VERTEX_POINT('b#6=A(1);',$)");
}

// A power failure or a broken copy leaves zeros in the place of what was there.
TEST_F(Exchange, NothingIsJoinedAcrossHoles) {
    // What stands on both sides of a hole must not become one value: 1 and 0.75 around it would
    // read as 10.75. The number at the edge is given up as well, since digits may be missing.
    const std::string hole(512, '\0');
    const struct {
        std::string text;
        const char* remains;  // of #1
        // True unless a case says otherwise. In the last three, a single zero before a line break
        // or at the end costs nothing: the values stay. Their literals need the suffix s, or the
        // text would end at its first zero.
        bool lossy = true;
    } cases[] = {
        {"#1=CARTESIAN_POINT('',(1.," + hole + "2.,3.));", "CARTESIAN_POINT('',(1.,$))"},
        {"#1=CARTESIAN_POINT('',(1" + hole + "0.75,2.));", "CARTESIAN_POINT('',($))"},
        {"#1=DIRECTION('a" + hole + "b',(1.));", "DIRECTION($)"},
        {"#1=DIRECTION('a',(1.))" + hole + "b',(1.));", "DIRECTION('a',(1.))"},
        {"#1=NO_SUCH(1" + hole + "2);", "NO_SUCH($)"},
        {"#1=DIRECTION('a',(1.));" + hole, "DIRECTION('a',(1.))"},
        {"#1=DIRECTION('a',(1.));\n#" + hole,
         "DIRECTION('a',(1.))"},  // of another record only this remains, or its end
        {"#1=DIRECTION('a',(1.));\n,$,$);", "DIRECTION('a',(1.))"},
        {"#1=DIRECTION('a',(1.,\0\n2.));\0"s, "DIRECTION('a',(1.,2.))", false},
        {"#1=NO_SUCH('a',\0\n2);"s, "NO_SUCH('a',2)", false},
        {"#1=NO_SUCH('a',/* \0\n */2);"s, "NO_SUCH('a',/*  */2)", false},
    };
    for (auto& one : cases) {
        SCOPED_TRACE(&one - cases);
        read(file(one.text + "\n#8=DIRECTION('after',(1.));"));
        EXPECT_EQ(report.lossy, one.lossy);
        auto written = write();
        EXPECT_EQ(written[1], one.remains);
        EXPECT_EQ(written[8], "DIRECTION('after',(1.))");
    }
}

// What careless writers leave out costs no record, and a message says what was odd.
TEST_F(Exchange, OddFilesAreRead) {
    const std::string end = "ENDSEC;\nEND-ISO-10303-21;\n", header = "ISO-10303-21;\nHEADER;\nFILE_SCHEMA(('X'));\n",
                      records = "#1=VERTEX_POINT('',#2);\n#2=CARTESIAN_POINT('',(1.));\n";
    const struct {
        std::string text;
        std::uint64_t line;
        const char* message;
        bool lossy;
    } cases[] = {
        {header + "ENDSEC;\nDATA;\n" + records + end, 0, nullptr, false},
        {"\xEF\xBB\xBF" + header + "ENDSEC;\nDATA;\n" + records + end, 0, nullptr, false},
        // Semicolons and quotes.
        {header + "ENDSEC\nDATA;\n" + records + end, 4, "no semicolon after ENDSEC", false},
        {header + "FILE_NAME('O'Brien.stp','');\nENDSEC;\nDATA;\n" + records + end, 4, "apostrophe", false},
        {header + "FILE_NAME('a','2020'),('Jane'),'');\nENDSEC;\nDATA;\n" + records + end, 4, "left out: \",('Jane')",
         true},
        {header + "OWN('Bob's');\nENDSEC;\nDATA;\n" + records + end, 4, "apostrophe", false},
        {header + "OWN('a')\nOTHER('b');\nENDSEC;\nDATA;\n" + records + end, 4, "a semicolon", false},
        {header + "FILE_NAME('O)\nENDSEC;\nDATA;\n" + records + end, 4, "left out: \"'O", true},
        {header + "ENDSEC;\nDATA;\n#1=VERTEX_POINT('',#2) /* a */ #2=CARTESIAN_POINT('',(1.));" + end, 6, "semicolon",
         false},
        {header + "ENDSEC;\nDATA;\n#1=VERTEX_POINT('',#2);\n#2=CARTESIAN_POINT('',(1.))" + end, 7, "semicolon", false},
        {header + ";ENDSEC;;\nDATA;;\n" + records + "ENDSEC;\nEND-ISO-10303-21", 0, nullptr, false},
        {header + "ENDSEC;\nDATA;;\n" + records + "ENDSEC\nEND-ISO-10303-21", 7, "after ENDSEC", false},
        {header + "ENDSEC;\nDATA;\n#1=VERTEX_POINT('',#2);\n#2=CARTESIAN_POINT('',(1.))\nEND-ISO-10303-21;", 7,
         "semicolon", false},
        {header + "ENDSEC;\nDATA;\n" + records + "ENDSEC;\n/* ; */", 9, "ends without", false},
        {header + "ENDSEC;\nDATA;\n" + records, 7, "no end", true},
        {header + "ENDSEC;\nDATA;\n" + records + "/* ; */", 8, "no end", true},
        {header + "ENDSEC;\nDATA;\n#1=VERTEX_POINT('',#\n2);\n#2=CARTESIAN_POINT('',(1\n.));\n" + end, 6,
         "no line break", false},
        {header + "ENDSEC;\nmade by me (v1);\nDATA;\n" + records + end, 5, "no record", true},
        // Sections and records that have no place.
        {header + "ENDSEC;\nOTHER;\n<a>=#1;\nENDSEC;\nDATA;\n" + records + end, 5, "section OTHER", true},
        {header + "ENDSEC;\nDATA;\nENDSEC;\nOTHER;\n/*\n#1=A();*/ a;\n" + records + end, 7, "section OTHER", true},
        {header + "ENDSEC;\nDATA('S',('X'));\n" + records + end, 5, "name and schemas", true},
        {header + "ENDSEC;\nDATA;\n#1=VERTEX_POINT('',#2);\nEND-ISO-10303-21;;\n#2=CARTESIAN_POINT('',(1.));\n" + end,
         8, "goes on", false},
        {header + "ENDSEC;\nDATA;\n" + records + end + "SIGNATURE;\nabc\nENDSEC;", 10, "SIGNATURE", true},
        {header + "ENDSEC;\nDATA;\n" + records + end + "b.stp: " + header +
             "ENDSEC;\nDATA;\n#3=VERTEX_POINT('b',#2);\n" + end,
         11, "left out: HEADER", true},
        {header + "ENDSEC;\nDATA;\n" + records + end + "made by hand;\n/*\nDATA;\n*/", 0, nullptr, false},
        {header + "ENDSEC;\nDTA;\n" + records + end, 6, "no DATA;", false},
        {header + "ENDSEC;\nDA'TA;\n" + records + end, 6, "no DATA;", true},
        {"ISO-1030-21;\nHEADER;\nFILE_SCHEMA(('X'));\nENDSEC;\nDATA;\n" + records + end, 1, "begin with ISO", false},
        {header + "ENDSEC;\nDATA;\n/* never closed\n" + records + end, 6, "no record", true},
        // Among words, a path begins no comment.
        {"see d:/parts/*.stp\n" + header + "ENDSEC;\nDATA;\n/* points */" + records + end, 1, "begin with ISO", false},
        {"see /*.stp\n" + header + "ENDSEC;\nDATA;\n/* points */" + records + end, 1, "begin with ISO", false},
        {header + "ENDSEC;\nDATA;\nold /*was:\n#2=CARTESIAN_POINT('',(0.));\n*/\n" + records + end, 6, "no record",
         true},
    };
    // Without an expected message the file must cause none at all. Otherwise one message has to
    // have both the line and the words; others beside it are allowed.
    auto expect = [this](std::uint64_t line, const char* message, bool lossy) {
        ASSERT_NE(design, nullptr);
        EXPECT_EQ(report.lossy, lossy);
        if (!message) {
            EXPECT_TRUE(messages.empty()) << messages[0].text;
            return;
        }
        bool told = false;
        for (auto& one : messages) told |= one.line == line && one.text.find(message) != std::string::npos;
        EXPECT_TRUE(told) << message;
    };
    for (auto& one : cases) {
        SCOPED_TRACE(one.text);
        read(one.text);
        expect(one.line, one.message, one.lossy);
        auto written = write();
        EXPECT_EQ(written[1], "VERTEX_POINT('',#2)");
        EXPECT_EQ(written[2], "CARTESIAN_POINT('',(1.))");
        // The header and the two records. Neither a remark nor another section may add one, such
        // as the #3 of the second file that one case appends.
        EXPECT_EQ(written.size(), 3u);
        // Very old files have lines without feeds.
        std::string old = one.text;
        // A carriage return takes the place of each line feed, so there are as many lines as
        // before and the messages must give the same numbers.
        std::replace(old.begin(), old.end(), '\n', '\r');
        read(old);
        expect(one.line, one.message, one.lossy);
        EXPECT_EQ(write()[2], "CARTESIAN_POINT('',(1.))");
    }
}

// Were the rest of the file looked through for each of them, this would take minutes.
TEST_F(Exchange, ManyDamagedRecordsAreNoBurden) {
    // Each record lacks an end or a comma, or has an open quote or comment, so mending it could
    // mean looking ahead to the end of the file. With 200,000 of them that would come to some 20
    // billion looks at later records.
    const struct {
        const char *record, *remains;  // null: nothing
    } cases[] = {
        {"=DIRECTION('' 1.,2.);\n", "DIRECTION($,2.)"},
        {"=DIRECTION(''(1.,2.));\n", "DIRECTION('',(1.,2.))"},
        {"=DIRECTION('a',(1.,2.)\n", "DIRECTION('a',(1.,2.))"},
        {"=DIRECTION('a,(1.,2.)\n", "DIRECTION($,(1.,2.))"},
        {"=DIRECTION(/**/'a',/*\n", "DIRECTION('a',$)"},  // each begins in a comment of the one before
        {"=(LENGTH_UNIT()NAMED_UNIT(*)SI_UNIT($,.METRE.)\n", "(LENGTH_UNIT()NAMED_UNIT(*)SI_UNIT($,.METRE.))"},
    };
    constexpr int count = 200'000;
    for (auto& [record, remains] : cases) {
        SCOPED_TRACE(record);
        std::string records;
        for (int i = 1; i <= count; ++i) records += '#' + std::to_string(i) + record;
        read(file(records + "#" + std::to_string(count + 1) + "=DIRECTION('after',(1.));"));
        ASSERT_NE(design, nullptr);
        auto written = write();
        EXPECT_EQ(written[count + 1], "DIRECTION('after',(1.))");
        // The last damaged record stands for the others. Its count is asked first, as the brackets
        // would add it.
        EXPECT_EQ(written.count(count), remains != nullptr);
        if (remains) {
            EXPECT_EQ(written[count], remains);
        }
    }
    // Nor are many values without commas in one list.
    const char* const lists[][2] = {{"NO_SUCH((", "'a'(1)"},      {"PERSON('1',$,$,(", "'a'(1)"},
                                    {"CLOSED_SHELL('',(", "#2 "}, {"NO_SUCH((1", ",'see #2='"},
                                    {"PRODUCT(('a'", "'a'#9"},    {"FACE('',(#2));$(", "#3=END-ISO-10303-21;$"}};
    // A search to the end of the list for each of the 200,000 values would be just as slow. Some
    // values also look like a record or like the end of the file, and #2 after the list has to be
    // found all the same.
    for (auto& [begin, value] : lists) {
        std::string list = begin;
        for (int i = 0; i < count; ++i) list += value;
        read(file("#1=" + list + "));\n#2=FACE('',());"));
        EXPECT_EQ(write()[2], "FACE('',())");
    }
}

// Of a large file, what was read makes room for objects while the rest is still being read.
TEST_F(Exchange, ALargeFileIsReadLikeItsText) {
    // The text comes to some ten megabytes, with each seventh record a complex one. #100000 has a
    // line break inside and a reference among its numbers: what is said of it, and for which line,
    // must not depend on how the text came in.
    std::string records;
    for (int i = 1; i < 100'000; ++i)
        records += "#" + std::to_string(i) +
                   (i % 7 ? "=DIRECTION('" + std::string(80, 'a') + "',(1.,2.,3.));\n"
                          : "=(LENGTH_UNIT()NAMED_UNIT(*)SI_UNIT($,.METRE.));\n");
    records += "#100000=DIRECTION('a',\n(1.,#5));\n#100001=VERTEX_POINT('',#1);";
    const std::string text = file(records);
    read(text);
    auto expected_messages = messages;
    auto expected = write();
    // The fixture's read() takes text and not a path, so for the file on disk its work is done by
    // hand: the first design is closed and the messages, copied above, are emptied.
    close();
    messages.clear();
    const std::string path = (folder / "test.stp").string();
    std::ofstream(path, std::ios::binary) << text;
    design = VeldP21Parser::read(path.c_str());
    // Asserted, not merely expected, since the loop goes through both lists with one index.
    ASSERT_EQ(messages.size(), expected_messages.size());
    for (std::size_t i = 0; i < messages.size(); ++i) {
        EXPECT_EQ(messages[i].text, expected_messages[i].text);
        EXPECT_EQ(messages[i].line, expected_messages[i].line);
    }
    // EXPECT_TRUE keeps a failure from printing two maps of 100,000 records.
    EXPECT_TRUE(write() == expected);
}

// Some writers cut all lines at a fixed width, be it in the middle of a name, a number or a text.
TEST_F(Exchange, LinesCutAtAnyWidth) {
    std::string whole = file(
        "#11=(LENGTH_UNIT()NAMED_UNIT(*)SI_UNIT(.MILLI.,.METRE.));\n#12=PRODUCT('it''s','a','\\X2\\03B1\\X0\\',(#11));"
        "\n"
        "#13=CARTESIAN_POINT('',(-1.25E-05,22.5,3.));\n#1314=VERTEX_POINT('',#13);\n"
        "#1315=ADVANCED_BREP_REPRESENTATION((#13),$);");  // has no place for the name, so its length is another
    read(whole);
    auto expected = write();
    ASSERT_EQ(expected.size(), 6u);
    whole.erase(std::remove(whole.begin(), whole.end(), '\n'), whole.end());
    for (std::size_t width = 17; width < 100; ++width) {
        SCOPED_TRACE(width);
        std::string cut = whole;
        // The step is one more than width because of the line break just put in: at width 17 the
        // breaks go to 17, 35 and 53, and each full line has 17 characters.
        for (std::size_t end = width; end < cut.size(); end += width + 1) cut.insert(end, "\n");
        read(cut);
        ASSERT_NE(design, nullptr);
        // A break within a name, a number or the doubled quote of it''s has to be taken out again
        // without loss; messages about it are allowed.
        EXPECT_FALSE(report.lossy);
        EXPECT_EQ(write(), expected);
    }

    // What is damaged all the same costs no other record.
    read(file("#1=CARTESIAN_PO\nINT('',(1.));\n#2=B_SPLINE_\nX;\n#3=DIRECTION('',(1.));\n#4=B_SPLINE_\nX;"));
    auto written = write();
    // The header, #1 and #3. #1 is put together from its halves, whereas #2 and #4 have no values
    // and are dropped.
    EXPECT_EQ(written.size(), 3u);
    EXPECT_EQ(written[3], "DIRECTION('',(1.))");
}

// Lasting names and references into other files are kept as texts whose numbers follow the objects.
TEST_F(Exchange, SectionsBesideTheHeader) {
    // #2 stands here as a reference, but also in the name of an anchor and in a text; #1 stands as
    // a reference and in the addresses. Renumbering and deleting may change the references alone.
    const std::string anchors = "ANCHOR;<face/* #2 */1>=#2{part:'#2;'};<x>=(#1,@3,$);ENDSEC;",
                      references = "REFERENCE;#4=<other.stp#1>;@5=<http://a.b/c's;d=#1>;#ORIGIN=<#1>;ENDSEC;";
    std::string text = file(
        "#1=VERTEX_POINT('',#4);\n#2=VERTEX_POINT('',#1);\n#3=CIRCLE('',#ORIGIN,@5);\n#6=VERTEX_POINT('',#3);\n"
        "#7=DIRECTION('',(@5,1.));");
    text.insert(text.find("DATA;"), anchors + "\n" + references + "\n");
    read(text);
    EXPECT_FALSE(report.lossy);
    auto written = write();
    EXPECT_NE(written[0].find("ENDSEC;" + anchors + references + "DATA;"), std::string::npos) << written[0];
    EXPECT_EQ(written[1], "VERTEX_POINT('',#4)");
    EXPECT_EQ(written[3], "CIRCLE('',#ORIGIN,@5)");

    // 2 becomes 20 and #1 goes. So =#2 turns into =#20 and the #1 in the list into $, while the
    // addresses that end in #1 stay.
    design->findObject(2)->p21_id(20);
    veld_delete(design->findObject(1));
    auto* made = new (design->dflt_section(), nullptr) mek_direction;
    written = write();
    EXPECT_NE(written[0].find("<face/* #2 */1>=#20{part:'#2;'};<x>=($,@3,$);"), std::string::npos) << written[0];
    EXPECT_NE(written[0].find(references), std::string::npos) << written[0];
    // 20 is the highest number by now, so the new object gets 21.
    EXPECT_EQ(made->p21_id(), 21u);

    // What their texts and comments hold is nobody's business.
    text = file("#1=VERTEX_POINT('a\n#77=B(1);',#2);\n/* was: #2=CARTESIAN_POINT('old',(0.)); /* */\n#2=NO_SUCH();");
    // The anchor's text holds what looks like the end of the file, and its comment what looks like
    // a record. Taken as such, they would cut off the data or add a #77; the size of 3 stands for
    // the header, #1 and #2.
    read(text.insert(text.find("DATA;"), "ANCHOR;\n<a>='#77\nEND-ISO-10303-21;';/* #77=B(2); */\nENDSEC;\n"));
    written = write();
    EXPECT_EQ(written[1], "VERTEX_POINT('a#77=B(1);',#2)");
    EXPECT_EQ(written[2], "NO_SUCH()");
    EXPECT_EQ(written.size(), 3u);

    // What is no such section is left out.
    for (const char* broken : {"ANCHOR;<a>='x;ENDSEC;", "ANCHOR;nonsense;ENDSEC;", "REFERENCE;#4=<a;ENDSEC;"}) {
        text = file("#1=DIRECTION('',(1.));");
        read(text.insert(text.find("DATA;"), std::string(broken) + "\n"));
        ASSERT_NE(design, nullptr) << broken;
        EXPECT_TRUE(report.lossy);
        EXPECT_EQ(write()[1], "DIRECTION('',(1.))");
    }
}

TEST_F(Exchange, NestingIsLimitedAndSizeIsNot) {
    std::string deep, list, numbers, texts;
    // 100,000 levels with two parentheses each and a value in the innermost. Code that called
    // itself once for each level could run out of stack here; the record has to come back as it
    // was.
    for (int i = 0; i < 100000; ++i) deep += "MATHS_TUPLE((";
    deep += "MATHS_INTEGER(1)";
    for (int i = 0; i < 100000; ++i) deep += "))";
    // With the #2 that set adds at its end, these are 300,001 references, the number of faces
    // checked below.
    for (int i = 0; i < 300000; ++i) list += "#2,";
    // 200 numbers will be followed by one text, and 200 texts by one number. A value of the wrong
    // kind at the end must leave the long list before it as it was.
    for (int i = 0; i < 200; ++i) {
        numbers += std::to_string(i) + ".,";
        texts += "'" + std::to_string(i) + "',";
    }
    const std::string tuple = "MATHS_TUPLE_LITERAL((" + deep + "))",
                      set = "CONNECTED_FACE_SET(''," + ("(" + list) + "#2))",
                      point = "CARTESIAN_POINT('',(" + numbers + "'x'))",
                      person = "PERSON('1',$,$,(" + texts + "5),$,$)";
    // #4 opens 100,000 parentheses and closes none; the records after it must still be read.
    read(file("#1=" + tuple + ";\n#2=FACE('',());\n#3=" + set + ";\n#4=FACE" + std::string(100000, '(') +
              ";\n#5=" + point + ";\n#6=" + person + ";"));
    ASSERT_NE(design, nullptr);
    EXPECT_EQ(object<mek_connected_face_set>(3)->cfs_faces()->size(), 300001u);
    auto written = write();
    // EXPECT_TRUE, as a failure would otherwise print texts of about a megabyte.
    EXPECT_TRUE(written[1] == tuple);
    EXPECT_TRUE(written[3] == set);
    EXPECT_EQ(written[5], point);
    EXPECT_EQ(written[6], person);
}

// What can not stand in a file becomes '$' and is reported.
TEST_F(Exchange, WhatCanNotBeWritten) {
    design = VELD.newDesign("new", nullptr);
    VeldDesignSection* section = design->dflt_section();
    auto* point = new (section, nullptr) mek_cartesian_point;
    // A NaN has no form in the file. It becomes $ in its place, and the 1 before it stays the
    // first value.
    point->coordinates()->add(1)->add(std::numeric_limits<double>::quiet_NaN());
    auto* curve = new (section, nullptr) mek_b_spline_curve;
    // 77 has no name in the enumeration, so there is no word between dots to write for it.
    curve->curve_form(static_cast<mek_b_spline_curve_form>(77));
    auto* binary = new (section, nullptr) mek_binary_literal;
    binary->lit_value("0x1");
    auto* vertex = new (section, nullptr) mek_vertex_point;
    auto* gone = new (section, nullptr) mek_cartesian_point;
    vertex->vertex_geometry(gone);
    // The vertex still refers to the deleted point and gets $. The point leaves no gap in the
    // numbers: the literal made next is written as #5.
    veld_delete(gone);
    auto* literal = new (section, nullptr) mek_maths_tuple_literal;
    auto* value = new (section, nullptr) mek_maths_value;
    auto* tuple = new (section, nullptr) ListOfmek_maths_value;
    tuple->add(value);
    // The tuple holds a value that holds the tuple again. The writer has to notice the circle: it
    // goes into MATHS_TUPLE once and puts $ where it would begin anew.
    value->_maths_tuple(tuple);
    literal->lit_value(tuple);

    auto written = write();
    EXPECT_EQ(written[1], "CARTESIAN_POINT($,(1.,$))");
    EXPECT_EQ(written[2], "B_SPLINE_CURVE($,0,(),$,.F.,.F.)");
    EXPECT_EQ(written[3], "BINARY_LITERAL($)");
    EXPECT_EQ(written[4], "VERTEX_POINT($,$)");
    EXPECT_EQ(written[5], "MATHS_TUPLE_LITERAL((MATHS_TUPLE($)))");
    // One error for each of the five records, and one message for each error.
    EXPECT_EQ(report.errors, 5u);
    EXPECT_TRUE(report.lossy);
    EXPECT_EQ(messages.size(), 5u);
}

// Sets can hold no '$', so what was deleted leaves them; lists and arrays keep its place.
TEST_F(Exchange, DeletedObjectsLeaveSets) {
    read(file(
        "#1=CARTESIAN_POINT('',(1.));\n#2=CARTESIAN_POINT('',(1.));\n#3=GEOMETRIC_SET('',(#1,#2,$));\n"
        "#4=REPRESENTATION('',(#1,#2),$);\n#5=COMPOUND_REPRESENTATION_ITEM('',LIST_REPRESENTATION_ITEM((#1,#2,$)));\n"
        "#6=CLOSED_SHELL('',(#1,#2));\n#7=GEOMETRIC_SET('',(#1));"));
    // #3 has its $ from the file, while this null comes from the program. The first is written as
    // it was, the second leaves the set together with the deleted #1.
    object<mek_representation>(4)->items()->add(nullptr);
    veld_delete(design->findObject(1));
    auto written = write();
    EXPECT_EQ(written[3], "GEOMETRIC_SET('',(#2,$))");  // as the file had it
    EXPECT_EQ(written[4], "REPRESENTATION('',(#2),$)");
    EXPECT_EQ(written[5], "COMPOUND_REPRESENTATION_ITEM('',LIST_REPRESENTATION_ITEM(($,#2,$)))");
    EXPECT_EQ(written[6], "CLOSED_SHELL('',(#2))") << "though no point is a face";
    EXPECT_EQ(written[7], "GEOMETRIC_SET('',())");
    EXPECT_EQ(report.warnings, 2u) << "of the set with a null and of the empty one";
    // This one is for the list in #5, where the deleted object leaves a $.
    EXPECT_EQ(report.errors, 1u);

    // One that is still awaited has not been deleted: that it is missing is a loss.
    auto* items = object<mek_representation>(4)->items();
    // The first slot, emptied by deleting #1, is set to wait for an object 99 that doesn't exist.
    // Now the place is written as $ although this is a set, and it counts as an error on top of
    // the one for #5.
    veld_defer_object(items, items->_data(), veldtype_mek_representation_item, 99);
    EXPECT_EQ(write()[4], "REPRESENTATION('',($,#2),$)");
    EXPECT_EQ(report.errors, 2u);
}

// The part that a list refers to may be the last word of its object: what follows is the next one's.
TEST_F(Exchange, DeletedObjectsLeaveAPlaceInLists) {
    design = VELD.newDesign("new", nullptr);
    VeldDesignSection* section = design->dflt_section();
    auto* variables = (new (section, nullptr) mek_definite_integral_expression)->variables();
    for (int i = 0; i < 2; ++i) variables->add(new (section, nullptr) mek_real_numeric_variable);
    // Both entries lose their object. The list keeps two places, each written as $, and there are
    // two errors.
    veld_delete(variables->get(0));
    veld_delete(variables->get(1));
    EXPECT_EQ(write()[1], "DEFINITE_INTEGRAL_EXPRESSION((),($,$),.F.,.F.)");
    EXPECT_EQ(report.errors, 2u);
}

TEST_F(Exchange, KeptTextsLoseWhatWasDeleted) {
    // NO_SUCH is kept as text, so references have to be found within it. The '#1' in quotes is no
    // reference, and #11 must not be taken for #1 with a digit after it.
    read(file(
        "#1=DIRECTION('',(1.));\n#2=NO_SUCH(/* it's */'#1',#1,#11) /* a /* b */;\n#3=PERSON_AND_ORGANIZATION(#1,$);\n"
        "#4=(LENGTH_UNIT()NAMED_UNIT(*)NO_SUCH((#1))SI_UNIT($,.METRE.));"));
    veld_delete(design->findObject(1));
    auto written = write();
    // The comment among the values stays; the one between the closing parenthesis and the
    // semicolon is left out.
    EXPECT_EQ(written[2], "NO_SUCH(/* it's */'#1',$,#11)");
    EXPECT_EQ(written[3], "PERSON_AND_ORGANIZATION($,$)");
    EXPECT_EQ(written[4], "(LENGTH_UNIT()NAMED_UNIT(*)NO_SUCH(($))SI_UNIT($,.METRE.))");
    // One for each of the three records that referred to #1.
    EXPECT_EQ(report.errors, 3u);
    EXPECT_TRUE(report.lossy);
}

// What was kept as text means the objects that had those numbers when it was read.
TEST_F(Exchange, KeptTextsFollowTheirObjects) {
    read(
        file("#1=DIRECTION('a',(1.));\n#2=DIRECTION('b',(1.));\n#3=NO_SUCH(#1,#2,#5,#7);\n#4=CLOSED_SHELL('',(#2));\n"
             "#5=DIRECTION('first',(1.));\n#5=DIRECTION('second',(1.));"));
    VeldObject *a = design->findObject(1), *b = design->findObject(2);
    // 1 and 2 change places by way of 20, so that no number belongs to two objects at a time.
    // Afterwards a is #2 and b is #1, and the kept text #1,#2 has to turn into #2,#1.
    a->p21_id(20);
    b->p21_id(1);
    a->p21_id(2);
    EXPECT_NE(object<mek_direction>(6), nullptr);  // it has its new number at once
    // This is the first of the two records that claimed 5. The kept text meant this one, so it
    // gets $ there, although the second one lives on as #6.
    veld_delete(design->findObject(5));
    new (design->dflt_section(), nullptr) mek_direction;
    auto written = write();
    EXPECT_EQ(written[3], "NO_SUCH(#2,#1,$,#7)");
    EXPECT_EQ(written[4], "CLOSED_SHELL('',(#1))");
    EXPECT_EQ(written.count(7), 0u);  // no new object is what somebody refers to
    EXPECT_EQ(report.errors, 1u);
    veld_delete(b);
    EXPECT_EQ(write()[3], "NO_SUCH(#2,$,$,#7)");
}

TEST_F(Exchange, MessagesHaveOneLineWhateverTheyQuote) {
    // The quoted text has an escape character, a control byte, another one encoded in two bytes, a
    // line separator in three and a letter outside ASCII. The letter stays; each byte of the
    // control characters becomes ? and each byte of the separator a blank.
    read(file("#1=VERTEX_POINT('',?\x1B[2J\x9B\xC2\x9B\xE2\x80\xA8\xC3\xA4\nerror: all is lost);"));
    ASSERT_FALSE(messages.empty());
    // The literal is split after \xA4 because the e of error would be read as another hexadecimal
    // digit.
    EXPECT_NE(messages[0].text.find("??[2J??"
                                    "?   \xC3\xA4"
                                    "error: all"),
              std::string::npos)
        << messages[0].text;

    // A line break in a message from the program becomes a blank, so the words after it can't pass
    // for a message of their own.
    VELD.error("no %s", "such\nerror: thing\x1B[2J");
    EXPECT_EQ(messages.back().text, "no such error: thing?[2J");
    std::string umlauts;
    // 10,000 bytes, two for each letter, so an even size after shortening means that no letter was
    // cut in half.
    for (int i = 0; i < 5000; ++i) umlauts += "\xC3\xA4";
    VELD.error("%s", umlauts.c_str());
    EXPECT_EQ(messages.back().text.size() % 2, 0u) << "is cut between characters";
    // Without a handler the messages go to stderr, where the test catches them. The file name is
    // treated like other quoted text: its line break becomes a blank and its 0x7F a question mark.
    veld_on_message(nullptr);
    testing::internal::CaptureStderr();
    VeldP21Parser::read("none\nerror: all is lost\x7F.stp");
    std::string printed = testing::internal::GetCapturedStderr();
    EXPECT_NE(printed.find("none error: all is lost?.stp: "), std::string::npos) << printed;
}

TEST_F(Exchange, MessagesOfOneKindEndInASum) {
    std::string records;
    for (unsigned count = 1; count <= 25; ++count) {
        // The text grows by one record a round and is read again, so the messages are counted
        // below, at and above the limit: 20 stand alone, and from 21 records on there is one more.
        // With 25 records it sums up the remaining 5.
        records += "#" + std::to_string(count) + "=NO_SUCH();\n";
        read(file(records));
        EXPECT_EQ(report.warnings, count);
        EXPECT_EQ(messages.size(), std::min(count, 21u));
    }
    EXPECT_EQ(messages.back().text.find("And 5 more of this kind, the last: #25: "), 0u) << messages.back().text;

    // What was mended in many hides nothing else that was mended.
    records.clear();
    for (unsigned i = 1; i <= 25; ++i) records += "#" + std::to_string(i) + "=REPRESENTATION_ITEM('it's');\n";
    // #26 lacks its closing parenthesis, a different kind of mending from the apostrophes in the
    // 25 before it, so their sum must not take its message in.
    read(file(records + "#26=REPRESENTATION_ITEM('';"));
    auto tells = [](const Message& message) { return message.instance == 26; };
    EXPECT_TRUE(std::any_of(messages.begin(), messages.end(), tells));
}

// A program can take a value out of an optional select, but not the select.
TEST_F(Exchange, AnEmptySelectIsNoValue) {
    read(
        file("#1=CURVE_STYLE('',$,#3,$);\n#2=CURVE_STYLE('',$,DESCRIPTIVE_MEASURE('thin'),$);\n"
             "#3=MEASURE_WITH_UNIT($,$);"));
    // The select stays with the object but holds nothing now, in #1 where it led to an object and
    // in #2 where it held a text. Both are written as $ without a message.
    object<mek_curve_style>(1)->curve_width()->_measure_with_unit(nullptr);
    object<mek_curve_style>(2)->curve_width()->_descriptive_measure(nullptr);
    auto written = write();
    EXPECT_EQ(written[1], "CURVE_STYLE('',$,$,$)");
    EXPECT_EQ(written[2], "CURVE_STYLE('',$,$,$)");
    EXPECT_TRUE(messages.empty());
    // Who made one meant to give it a value.
    object<mek_curve_style>(1)->curve_width(veld_make<mek_size_select>(design));
    EXPECT_EQ(write()[1], "CURVE_STYLE('',$,$,$)");
    EXPECT_TRUE(report.lossy);
}

TEST_F(Exchange, AnyBitMakesABooleanTrue) {
    read(file("#1=ORIENTED_EDGE('',*,*,$,.F.);\n#2=BOOLEAN_LITERAL(.F.);"));
    // 6 & 4 is 4: the lowest bit is not set, so a comparison with 1 would give .F. here.
    object<mek_oriented_edge>(1)->orientation(6 & 4);
    // 0x80 is negative where char is signed, so a test for more than zero would not do either.
    object<mek_boolean_literal>(2)->the_value(static_cast<char>(0x80));
    auto written = write();
    EXPECT_EQ(written[1], "ORIENTED_EDGE('',*,*,$,.T.)");
    EXPECT_EQ(written[2], "BOOLEAN_LITERAL(.T.)");
    EXPECT_TRUE(messages.empty());
    // This bit pattern is written with a message. messages was empty until here, so the 1 counts
    // what this write said.
    object<mek_boolean_literal>(2)->the_value(veld_unknown);
    write();
    EXPECT_EQ(messages.size(), 1u) << "somebody may have meant no such bit";
}

TEST_F(Exchange, ANumberGivenTwiceIsReported) {
    read(file("#1=DIRECTION('a',(1.));\n#2=DIRECTION('b',(1.));"));
    VeldObject* b = design->findObject(2);
    // Now both objects have the number 1. The writer leaves it to the first and gives b another,
    // which b->p21_id() tells after write().
    b->p21_id(1);
    auto written = write();
    EXPECT_EQ(written[1], "DIRECTION('a',(1.))");
    EXPECT_EQ(written[b->p21_id()], "DIRECTION('b',(1.))");
    ASSERT_EQ(messages.size(), 1u);
    // The message belongs to the new number and names the old one in its text.
    EXPECT_EQ(messages[0].instance, b->p21_id());
    EXPECT_NE(messages[0].text.find("#1"), std::string::npos);
}

TEST_F(Exchange, NewObjectsAreNotWhatOthersWaitFor) {
    read(file("#1=VERTEX_POINT('',$);"));
    auto* vertex = object<mek_vertex_point>(1);
    // The address of the empty slot lets the test register a wait for #2, as if the file had
    // referred to it.
    VeldDataPtr slot = vertex->slotAddress(vertex->getAttribute("vertex_geometry"), 0);
    veld_defer_object(vertex, slot.address(), veldtype_mek_point, 2);
    // A point would fit the slot, so with the number 2 it would become what the vertex refers to.
    // It has to get 3.
    new (design->dflt_section(), nullptr) mek_cartesian_point;
    auto written = write();
    EXPECT_EQ(written.count(2), 0u);
    EXPECT_EQ(written.count(3), 1u);
}

TEST_F(Exchange, ObjectsOfOtherDesignsBringNoForeignNumbers) {
    // The two bytes in the name must come through as they are. #2 is kept as text and refers to
    // #9, which its own file lacks.
    const std::string text = file("#1=VERTEX_POINT('\xC8\xCE',#2);\n#2=NO_SUCH(#1,#9);");
    VeldDesign* other = VeldP21Parser::read(text.data(), text.size(), "other.stp");
    read(file("#1=VERTEX_LOOP('',$);\n#2=CARTESIAN_POINT('',(1.));"));
    // The loop now refers to an object whose number, 1, is the loop's own in this design. The
    // foreign objects get 3 and 4, after the two here, and the references among them change along.
    object<mek_vertex_loop>(1)->loop_vertex(veld_cast<mek_vertex>(other->findObject(1)));
    auto written = write();
    EXPECT_EQ(written[1], "VERTEX_LOOP('',#3)");
    EXPECT_EQ(written[3], "VERTEX_POINT('\xC8\xCE',#4)");
    EXPECT_EQ(written[4], "NO_SUCH(#3,$)");  // its file had no #9
    EXPECT_TRUE(report.lossy);
    // Closed after the write, which needs the objects of both designs.
    VELD.closeDesign(other);

    // Nor does a list, whether it was read or is the text of one that could not be.
    const std::string points = file("#5=FACE('',());\n#6=CARTESIAN_POINT('',(1.,#5));\n#7=CARTESIAN_POINT('',#5);");
    other = VeldP21Parser::read(points.data(), points.size(), "other.stp");
    read(file("#5=CARTESIAN_POINT('',());\n#6=CARTESIAN_POINT('',());"));
    // Each point takes over the list of the foreign object one number higher: 5 that of #6, 6 that
    // of #7. The #5 they mean is a face, while #5 here is a point, so the number has to change.
    // The face comes along as #7.
    for (int number : {5, 6})
        object<mek_cartesian_point>(number)->coordinates(
            veld_cast<mek_cartesian_point>(other->findObject(number + 1))->coordinates());
    written = write();
    EXPECT_EQ(written[5], "CARTESIAN_POINT('',(1.,#7))");
    EXPECT_EQ(written[6], "CARTESIAN_POINT('',#7)");
    EXPECT_EQ(written[7], "FACE('',())");
    VELD.closeDesign(other);

    // Nor the names of another protocol.
    const std::string ap203_text = file("#1=CC_DESIGN_APPROVAL($,());", ap203);
    other = VeldP21Parser::read(ap203_text.data(), ap203_text.size(), "other.stp");
    read(file("#1=APPROVAL_RELATIONSHIP($,$,$,$);\n#2=APPLIED_IDENTIFICATION_ASSIGNMENT($,$,());"));
    auto* item = new (design->dflt_section(), nullptr) mek_identification_item;
    // The approval was read under AP203 as CC_DESIGN_APPROVAL and is reached through a select in
    // #2. It gets the name that goes with the protocol of the design being written.
    item->_applied_approval_assignment(veld_cast<mek_applied_approval_assignment>(other->findObject(1)));
    object<mek_applied_identification_assignment>(2)->items()->add(item);
    EXPECT_EQ(write()[3], "APPLIED_APPROVAL_ASSIGNMENT($,())");
    VELD.closeDesign(other);
}

TEST_F(Exchange, SeveralDesignsGoIntoOneFile) {
    // Both designs use the numbers 1 and 4, so some have to change in the common file.
    const std::string text =
        file("#1=VERTEX_POINT('',#3);\n#2=NO_SUCH(#1);\n#3=CARTESIAN_POINT('b',(1.));\n#4=NOR_SUCH();");
    VeldDesign* other = VeldP21Parser::read(text.data(), text.size(), "other.stp");
    read(file("#1=VERTEX_LOOP('',$);\n#4=CARTESIAN_POINT('a',(1.));", ap203));
    object<mek_vertex_loop>(1)->loop_vertex(veld_cast<mek_vertex>(other->findObject(1)));
    std::string path = (folder / "written.stp").string();
    // The null is passed over and the second mention of design adds nothing: the 6 records are two
    // from design and four from other.
    ASSERT_TRUE(VeldP21Writer::write({design, other, nullptr, design}, path.c_str(), &report));
    EXPECT_FALSE(report.lossy);
    EXPECT_EQ(report.records, 6u);
    // Both are closed before reading, so what is found below comes from the file. The schema there
    // is that of the first design in the list, as the other one was AP214.
    close();
    VELD.closeDesign(other);
    design = VeldP21Parser::read(path.c_str());
    EXPECT_EQ(meklib_get_schema(design), meklib_schema_ap203);
    EXPECT_STREQ(object<mek_cartesian_point>(4)->name(), "a");
    auto* vertex = veld_cast<mek_vertex_point>(object<mek_vertex_loop>(1)->loop_vertex());
    ASSERT_TRUE(vertex);
    EXPECT_STREQ(veld_cast<mek_cartesian_point>(vertex->vertex_geometry())->name(), "b");
    EXPECT_FALSE(VeldP21Writer::write(std::vector<VeldDesign*>(), path.c_str()));
}

TEST_F(Exchange, ObjectsOfSeveralDesignsAreWrittenOnceEach) {
    read(file("#1=REPRESENTATION('',(),$);"));
    auto* items = object<mek_representation>(1)->items();
    // The vertex goes in before its point, so the point is listed by itself and also reached
    // through the vertex, yet has to be written once.
    auto add = [items](mek_vertex_point* vertex) { items->add(vertex)->add(vertex->vertex_geometry()); };
    constexpr int designs = 3, count = 20'000;
    std::vector<VeldDesign*> others;
    for (int i = 0; i < designs; ++i) {
        std::string records;
        for (int n = 1; n < 2 * count; n += 2) {
            // A vertex and its point share a name made of the design's index and the vertex's
            // number, such as 0,1. The numbers repeat between the designs but the names don't, so
            // a reference to the wrong design's point shows.
            const std::string name = "('" + std::to_string(i) + "," + std::to_string(n) + "',";
            records += "#" + std::to_string(n) + "=VERTEX_POINT" + name + "#" + std::to_string(n + 1) + ");#" +
                       std::to_string(n + 1) + "=CARTESIAN_POINT" + name + "(1.));";
        }
        const std::string text = file(records);
        others.push_back(VeldP21Parser::read(text.data(), text.size(), "other.stp"));
        for (mek_vertex_point* vertex : veld_instances<mek_vertex_point>(others.back())) add(vertex);
    }
    mek_vertex_point vertex;  // in no design
    mek_cartesian_point point;
    vertex.name("own");
    vertex.vertex_geometry(&point);
    point.name("own");
    add(&vertex);
    auto written = write();
    // The header, the representation and 60,001 pairs: 120,004 entries.
    EXPECT_EQ(written.size(), 2u + 2 * (designs * count + 1));
    const std::string begin = "VERTEX_POINT('";
    int sound = 0;
    for (auto& [number, record] : written) {
        if (record.compare(0, begin.size(), begin) != 0) continue;
        // For VERTEX_POINT('0,1',#5) this is 0,1 with its closing quote, which keeps it from
        // matching a point called 0,11.
        const std::string name = record.substr(begin.size(), record.find(",#") - begin.size());
        const std::string& its_point = written[std::stoull(record.substr(record.find(",#") + 2))];
        // 17 is the length of CARTESIAN_POINT and the two signs after it. The coordinates behind
        // the name are not compared.
        sound += its_point.compare(0, 17 + name.size(), "CARTESIAN_POINT('" + name) == 0;
    }
    EXPECT_EQ(sound, designs * count + 1);
    for (VeldDesign* other : others) VELD.closeDesign(other);
}

// The smallest manager, with a type number and nothing else, to be attached to the designs of the
// threads.
struct Manager : VeldManager {
    unsigned manager_type() override { return 1; }
};

TEST_F(Exchange, ThreadsReadAndWriteDesignsOfTheirOwn) {
    const std::string records =
        "#1=ADVANCED_BREP_REPRESENTATION((#2),#9);\n#2=CARTESIAN_POINT('a',(1.,2.));\n"
        "#3=CC_DESIGN_SECURITY_CLASSIFICATION($,());";
    // The handler from SetUp would append to messages from several threads at once, which a vector
    // does not allow.
    veld_on_message([](const VeldMessage&) {});  // comes from all threads
    std::atomic<int> sound{0};
    std::vector<std::thread> threads;
    // A thread gets the path of its own file by value. records and sound are shared by reference,
    // so they have to outlive the threads, and sound is atomic.
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([&, path = (folder / std::to_string(i)).string()] {
            for (int round = 0; round < 20; ++round) {
                // Gives a name such as CONFIG_CONTROL_DESIGN { 7 }. The four threads go through
                // the same names, so several may bring a new one at about the same time.
                const std::string schema = ap203 + (" { " + std::to_string(round)) + " }";  // new to the process
                const std::string text = file(records, schema.c_str());
                VeldDesign* own = VeldP21Parser::read(text.data(), text.size(), "test.stp");
                own->add_manager(new Manager);
                double sum = 0;
                for (auto* point : veld_instances<mek_cartesian_point>(own)) sum += point->coordinates()->last();
                // Adds one for a round in which the last coordinate came out as 2 and the file was
                // written; with a wrong sum the write is skipped.
                sound += sum == 2 && VeldP21Writer::write(own, path.c_str());
                VELD.closeDesign(own);
            }
        });
    for (std::thread& thread : threads) thread.join();
    // 4 threads times 20 rounds.
    EXPECT_EQ(sound, 80);
}
