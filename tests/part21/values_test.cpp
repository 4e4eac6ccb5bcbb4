// What the text of a value means, and how it is written again.
#include <meklib/expressions.h>
#include <meklib/geometry.h>
#include <meklib/kinematics.h>
#include <meklib/management.h>
#include <meklib/representation.h>
#include <meklib/tolerances.h>
#include <meklib/topology.h>
#include "exchange.h"

#include <cfloat>
#include <cmath>

// A text goes back with the bytes it came with; a changed one is written in the library's own way.
TEST_F(Exchange, Texts) {
    const struct {
        const char *given, *meant, *written, *kept = nullptr;  // null: as given
    } cases[] = {
        {"", "", ""},
        {"it''s", "it's", "it''s"},
        {"\\X\\FC\\X\\41", "\u00FCA", "\\X\\FCA"},
        {"\\X2\\03B1\\X0\\\\X2\\03B2\\X0\\.", "\u03B1\u03B2.", "\\X2\\03B103B2\\X0\\."},
        {"\\X2\\D83DDE00\\X0\\", "\U0001F600", "\\X4\\0001F600\\X0\\"},
        {"\\X4\\0001F600\\X0\\\\X\\E4", "\U0001F600\u00E4", "\\X4\\0001F600\\X0\\\\X\\E4"},
        {"\\S\\d\\PE\\\\S\\P\\S\\d", "\u00E4\u0430\u0444", "\\X\\E4\\X2\\04300444\\X0\\"},
        {"\\X2\\0430\\X0\\\\X\\E4", "\u0430\u00E4", "\\X2\\043000E4\\X0\\"},
        {"\xC3\xA4", "\u00E4", "\\X\\E4"},
        {"/* ; #1= ) */", "/* ; #1= ) */", "/* ; #1= ) */"},
        {"long\r\ner it'\n's", "longer it's", "longer it''s", "longer it''s"},
        {"O'Neill's", "O'Neill's", "O''Neill''s", "O''Neill''s"},
        // Not UTF-8.
        {"\xE4 \xC3\xA4", "\u00E4 \u00C3\u00A4", "\\X\\E4 \\X\\C3\\X\\A4"},
        {"\xC8\xCE\xBA\xCE", "\u00C8\u00CE\u00BA\u00CE", "\\X\\C8\\X\\CE\\X\\BA\\X\\CE"},
        // Backslashes that nobody escaped.
        {"C:\\\\a\\X\\FC", "C:\\a\u00FC", "C:\\\\a\\X\\FC"},
        {"C:\\temp\\new", "C:\\temp\\new", "C:\\\\temp\\\\new"},
        {"D:\\PC\\X\\bearing", "D:\\PC\\X\\bearing", "D:\\\\PC\\\\X\\\\bearing"},
        {"\\\\disk\\x\\S\\part", "\\\\disk\\x\\S\\part", "\\\\\\\\disk\\\\x\\\\S\\\\part"},
        {"\\X2\\zz\\X\\g", "\\X2\\zz\\X\\g", "\\\\X2\\\\zz\\\\X\\\\g"},
    };
    std::string records;
    // The record number is the index of the case plus one, taken from its address in the array.
    // That works because the loop holds a reference: a copy would lie outside the array and the
    // subtraction would mean nothing. The check below gets its numbers the same way.
    for (auto& text : cases)
        records += "#" + std::to_string(&text - cases + 1) + "=REPRESENTATION_ITEM('" + text.given + "');\n";
    read(file(records));
    // The records stand in one file, and a kind of trouble is told once, not per record: two texts
    // have bytes that are not UTF-8, yet one message speaks of the encoding. The stray backslashes
    // bring no message.
    ASSERT_EQ(messages.size(), 2u);
    EXPECT_NE(messages[0].text.find("apostrophe"), std::string::npos);
    EXPECT_NE(messages[1].text.find("encoding"), std::string::npos);
    // Writes the whole design afresh for one comparison, so it shows the state at the moment of
    // the call, before and after the name is set.
    auto expect = [this](std::uint64_t number, const std::string& text) {
        EXPECT_EQ(write()[number], "REPRESENTATION_ITEM('" + text + "')");
    };
    for (auto& text : cases) {
        auto number = static_cast<std::uint64_t>(&text - cases + 1);
        auto* item = object<mek_representation_item>(number);
        EXPECT_STREQ(item->name(), text.meant);
        expect(number, text.kept ? text.kept : text.given);
        // One more character makes the text a changed one. The temporary string is gone by the
        // time expect writes, so the setter must have taken a copy.
        item->name((std::string(item->name()) + "!").c_str());
        expect(number, text.written + std::string("!"));
    }
}

// An apostrophe before the closing quote looks like a doubled one when nobody doubled it; what follows tells.
TEST_F(Exchange, TextsWithAQuoteTooManyOrTooFew) {
    // In 'Universita'',$ the second apostrophe closes the text and the first belongs to it,
    // because a value follows the comma; hence three in a row when written. In '10'', 5'' pipe'
    // the pair before the comma stays a doubled apostrophe, since what follows the comma is no
    // value. The last two rows lack a comma and a closing quote, which are put in.
    const struct {
        const char *given, *written;
    } cases[] = {
        {"ORGANIZATION('Universita'',$,$)", "ORGANIZATION('Universita''',$,$)"},
        {"ORGANIZATION('1','Universita'','Roma')", "ORGANIZATION('1','Universita''','Roma')"},
        {"ORGANIZATION('1','Universita'' ,'')", "ORGANIZATION('1','Universita''','')"},
        {"PRODUCT('PIPE 10'','PIPE 10'','',())", "PRODUCT('PIPE 10''','PIPE 10''','',())"},
        {"PRODUCT('10'', 5'' pipe','10'','',())", "PRODUCT('10'', 5'' pipe','10''','',())"},
        {"VERTEX_POINT('Pipe 10', galvanised',#2)", "VERTEX_POINT('Pipe 10'', galvanised',#2)"},
        {"VERTEX_POINT('5' 3'' x (GB)',#2)", "VERTEX_POINT('5'' 3'' x (GB)',#2)"},
        {"PROPERTY_DEFINITION('a' 'b',#2)", "PROPERTY_DEFINITION('a','b',#2)"},
        {"PRODUCT('a, b,'c',$,())", "PRODUCT('a, b','c',$,())"},
    };
    for (auto& one : cases) {
        SCOPED_TRACE(one.given);
        // Record 2 is the witness: if the quotes of record 1 were paired wrongly, its text could
        // run on and swallow the record behind it.
        read(file(std::string("#1=") + one.given + ";\n#2=REPRESENTATION_ITEM('it''s');"));
        // A guess about quotes is reported but does not count as a loss, because the characters of
        // the text are still there.
        EXPECT_FALSE(report.lossy);
        ASSERT_FALSE(messages.empty());
        auto written = write();
        EXPECT_EQ(written[1], one.written);
        EXPECT_EQ(written[2], "REPRESENTATION_ITEM('it''s')");
    }
}

TEST_F(Exchange, Numbers) {
    // Numbers do not come back as typed, unlike texts: what is written is the shortest decimal
    // that reads as the same double. 0.1 needs one digit, but 0.1 + 0.2 needs seventeen,
    // 0.30000000000000004. 123456.789 is written plainly, while 1000000. and 1.E-05 take an
    // exponent. 1.E-400 is too small for a double and reads as zero, without a message.
    const struct {
        const char* given;
        double meant;
        const char* written;
    } cases[] = {
        {"0.", 0, "0."},
        {"-0.", -0.0, "-0."},
        {"5", 5, "5."},
        {"+5.0", 5, "5."},
        {"0.E+000", 0, "0."},
        {"1.E-05", 1e-5, "1.E-05"},
        {"-3.396234E-002", -0.03396234, "-0.03396234"},
        {"0.1", 0.1, "0.1"},
        {"0.30000000000000004", 0.1 + 0.2, "0.30000000000000004"},
        {"9.863965753791867", 9.863965753791867, "9.863965753791867"},
        {"3.8753340477276477", 3.8753340477276477, "3.8753340477276477"},
        {"123456.789", 123456.789, "123456.789"},
        {"1000000.", 1e6, "1.E+06"},
        {"1234567890123456789012.", 1234567890123456789012., "1.2345678901234568E+21"},
        {"2.2250738585072014E-308", DBL_MIN, "2.2250738585072014E-308"},
        {"1.7976931348623157E308", DBL_MAX, "1.7976931348623157E+308"},
        {"1.E-400", 0, "0."},
    };
    std::string records;
    for (auto& number : cases)
        records += "#" + std::to_string(&number - cases + 1) + "=CARTESIAN_POINT('',(" + number.given + "));\n";
    read(file(records));
    auto written = write();
    for (auto& number : cases) {
        auto instance = static_cast<std::uint64_t>(&number - cases + 1);
        double meant = object<mek_cartesian_point>(instance)->coordinates()->get(0);
        EXPECT_EQ(meant, number.meant);
        // EXPECT_EQ takes -0. and 0. for equal, so the sign has to be compared by itself.
        EXPECT_EQ(std::signbit(meant), std::signbit(number.meant));
        EXPECT_EQ(written[instance], std::string("CARTESIAN_POINT('',(") + number.written + "))");
    }
    EXPECT_TRUE(messages.empty());

    // Six whole numbers make a valid list, so nothing fails to read here. The message comes from
    // the pattern: three coordinates such as 1,500000 cut in two by their decimal commas.
    read(file("#1=CARTESIAN_POINT('',(1,500000,2,000000,3,250000));"));
    ASSERT_EQ(messages.size(), 1u);
    EXPECT_NE(messages[0].text.find("commas for decimal points"), std::string::npos);
}

// Each record stands as number 1 beside those that it refers to.
TEST_F(Exchange, RecordsComeBackAsTheyWere) {
    // These records are there to be pointed at. #26 refers forward to #28, so a reference may be
    // met before its target has been read.
    const std::string others = R"(
#20=CARTESIAN_POINT('',(0.,0.,0.));
#21=DIRECTION('',(0.,0.,1.));
#22=VERTEX_POINT('',#20);
#23=VECTOR('',#21,1.);
#24=LINE('',#20,#23);
#25=EDGE_CURVE('',#22,#22,#24,.T.);
#26=BOOLEAN_RESULT('',.UNION.,#28,#27);
#27=SPHERE('',1.,#20);
#28=BOOLEAN_RESULT('',.DIFFERENCE.,#27,#27);
#29=PRODUCT_DEFINITION('','',$,$);
#30=CLOSED_SHELL('',());
)";
    // A row with one string leaves the second null, which means that the record returns as given.
    // The rows with two show what is not kept, such as layout, comments, lower case and the form
    // of numbers. INT_LITERAL(-0.) loses its point because the attribute is whole, while
    // COUNT_MEASURE(20000000000000000) becomes 2.E+16 because the measure is held as a real.
    // 18014398509481984 is 2^54, which a double holds exactly, so it passes as an integer.
    const char* const cases[][2] = {
        // What has no value, and what a subtype derives.
        {"ORIENTED_EDGE('',*,*,#25,.F.)"},
        {"ORIENTED_CLOSED_SHELL('',*,#30,.F.)"},
        {"CARTESIAN_TRANSFORMATION_OPERATOR_3D('a','b',$,$,$,#20,$,$)"},
        {"CARTESIAN_TRANSFORMATION_OPERATOR_3D('a','b',$,$,$,#20,0.,$)"},
        {"PERSON('1',$,$,$,$,$)"},
        {"PERSON('1','','',('a','b'),(),$)"},
        {"PRODUCT('a',$,$,())"},
        {"PRODUCT('a',$,$,$)"},
        {"EDGE_CURVE($,$,*,$,$)"},
        {"SPHERE('',$,#20)"},
        {"SI_UNIT(*,$,.METRE.)"},
        {"SI_UNIT(#99,.MILLI.,.METRE.)"},
        {"(LENGTH_UNIT()NAMED_UNIT(*)SI_UNIT(.MILLI.,.METRE.))"},
        {"(CONVERSION_BASED_UNIT('INCH',$)LENGTH_UNIT()NAMED_UNIT(*))"},
        // Kinds of values.
        {"BOOLEAN_LITERAL(.T.)"},
        {"LOGICAL_LITERAL(.U.)"},
        {"LOGICAL_LITERAL(.F.)"},
        {"BINARY_LITERAL(\"23B\")"},
        {"INT_LITERAL(5)"},
        {"INT_LITERAL(-0.)", "INT_LITERAL(-0)"},
        {"INTEGER_REPRESENTATION_ITEM('',-70000000000)"},
        {"INTEGER_REPRESENTATION_ITEM('',-20000000000000000)"},  // which a double holds
        {"INTEGER_REPRESENTATION_ITEM('',0018014398509481984.0)", "INTEGER_REPRESENTATION_ITEM('',18014398509481984)"},
        {"REAL_LITERAL(5.)"},
        {"INTEGER_TUPLE_LITERAL((1,-2,0))"},
        {"LISTED_LOGICAL_DATA(1,*,(.T.,.U.,.F.))"},
        {"TESSELLATED_CURVE_SET('',$,((1,2),(3)))"},
        // Selects: direct members, those of selects in them, and typed values.
        {"CSG_SOLID('',#26)"},
        {"PROPERTY_DEFINITION('','',#29)"},
        {"MEASURE_WITH_UNIT(POSITIVE_LENGTH_MEASURE(2.5),$)"},
        {"MEASURE_WITH_UNIT(LENGTH_MEASURE(0.),$)"},
        {"MEASURE_WITH_UNIT(BOX_HEIGHT(2.5),$)"},
        {"MEASURE_WITH_UNIT(COUNT_MEASURE(20000000000000000),$)", "MEASURE_WITH_UNIT(COUNT_MEASURE(2.E+16),$)"},
        {"MEASURE_WITH_UNIT(PARAMETER_VALUE(1.7976931348623157E+308),$)"},
        {"MEASURE_WITH_UNIT(LENGTH_MEASURE(100000000000000000000000),$)",
         "MEASURE_WITH_UNIT(LENGTH_MEASURE(1.E+23),$)"},
        {"COMPOUND_REPRESENTATION_ITEM('',LIST_REPRESENTATION_ITEM((#20,#21)))"},
        {"MATHS_TUPLE_LITERAL((MATHS_TUPLE((MATHS_INTEGER(1),MATHS_STRING('a'))),MATHS_BOOLEAN(.F.)))"},
        // Combined records, in the order of their names.
        {"(BOUNDED_CURVE()B_SPLINE_CURVE(1,(#20,#20),.UNSPECIFIED.,.F.,.U.)B_SPLINE_CURVE_WITH_KNOTS((2,2),(0.,1.),"
         ".UNSPECIFIED.)CURVE()GEOMETRIC_REPRESENTATION_ITEM()RATIONAL_B_SPLINE_CURVE((1.,0.5))REPRESENTATION_ITEM('c')"
         ")"},
        {"( SI_UNIT($,.RADIAN.) PLANE_ANGLE_UNIT() /* b */ NAMED_UNIT(*) )",
         "(NAMED_UNIT(*)PLANE_ANGLE_UNIT()SI_UNIT($,.RADIAN.))"},
        // Layout and case.
        {"Cartesian_Point /* a */ ( 'a' , ( 1. , /* ; */ 2. ) )", "CARTESIAN_POINT('a',(1.,2.))"},
        {"\\N\\Direction/*\n#3=NO_SUCH(1);\n#4=NO_SUCH(2);\n*/('a\n#5'\\F\\,(1.)) /* b */", "DIRECTION('a#5',(1.))"},
        {"crtpnt('',(1.))", "CARTESIAN_POINT('',(1.))"},
        {"B_SPLINE_CURVE('',1,(#20),.unspecified.,.t.,.f.)", "B_SPLINE_CURVE('',1,(#20),.UNSPECIFIED.,.T.,.F.)"},
        {"B_SPLINE_CURVE('',1.,(#20),.UNSPECIFIED.,.T.,.F.)", "B_SPLINE_CURVE('',1,(#20),.UNSPECIFIED.,.T.,.F.)"},
    };
    for (auto& [given, expected] : cases) {
        SCOPED_TRACE(given);
        // #99 is added for the row SI_UNIT(#99,...), which needs exponents to refer to.
        read(file(std::string("#1=") + given + ";" + others + "#99=DIMENSIONAL_EXPONENTS(0.,0.,0.,0.,0.,0.,0.);"));
        // The record must come out the same after look_at_everything has gone through the design,
        // so looking at a value may not leave a trace in what is written.
        look_at_everything(design);
        EXPECT_EQ(write()[1], expected ? expected : given);
        // What follows << is evaluated when the check has failed, so front() is not called on the
        // empty list.
        EXPECT_TRUE(messages.empty()) << messages.front().text;
        EXPECT_FALSE(report.lossy);
    }
}

// What the schema has no place for reads as null, is reported with its place, and is written as it stood.
TEST_F(Exchange, WhatHasNoPlaceIsKept) {
    const std::string others = R"(
#20=DIRECTION('',(0.,0.,1.));
#21=VECTOR('',#20,1.);
#22=PRODUCT_TYPE('x',(#20,#21));
)";
    // Several rows lie just past what a number can hold. 9007199254740993 is 2^53 + 1, which a
    // double would round to 9007199254740992, so it is reported and kept. 4294967297 is 2^32 + 1
    // and would become a degree of 1 if cut to 32 bits. #18446744073709551615 is the largest
    // unsigned 64-bit number, and the longer reference two rows below overflows even that; both
    // end as a reference that no record has.
    const struct {
        const char *record, *message;
    } cases[] = {
        {"PERSON_AND_ORGANIZATION(#18446744073709551615,$)", "which no record has"},
        {"PERSON_AND_ORGANIZATION($,#21)", "vector"},
        {"PERSON_AND_ORGANIZATION(#99999999999999999999999,$)", "which no record has"},
        {"PRODUCT('',$,$,(#22,#21))", "vector"},
        {"APPLIED_ORGANIZATION_ASSIGNMENT($,$,(#20,#22))", "organization_item"},
        {"PRODUCT_TYPE('a',(#20),A(1.5),$)", "PRODUCT_TYPE"},
        {"!OWN('a')", "!OWN"},
        {"SPHERE('',.T.,$)", "sphere.radius"},
        {"SPHERE('',1.E999,$)", "sphere.radius"},
        {"B_SPLINE_CURVE('',4294967297,$,$,$,$)", "b_spline_curve.degree"},
        {"B_SPLINE_CURVE('',2.5,$,$,$,$)", "b_spline_curve.degree"},
        {"B_SPLINE_CURVE('',-0.,$,$,$,$)", "b_spline_curve.degree"},
        {"INT_LITERAL(9007199254740993)", "int_literal"},
        {"B_SPLINE_CURVE('',1,$,.ROUND.,.U.,.X.)", "b_spline_curve.curve_form"},
        {"SI_UNIT(*,.MIL.,.METRES.)", "si_unit.prefix"},
        {"INTEGER_TUPLE_LITERAL((1,9999999999))", "integer_tuple_literal.lit_value"},
        {"CARTESIAN_POINT('',(1.,$))", "cartesian_point.coordinates"},
        {"CARTESIAN_POINT('',(1.,'x',3.))", "cartesian_point.coordinates"},
        {"GEOMETRIC_TOLERANCE_WITH_MODIFIERS('',$,$,$,(.FREE_STATE.,.NEW_ONE.))", "geometric_tolerance_modifier"},
        {"PERSON('1',$,$,('a',5,$),$,$)", "person.middle_names"},
        {"TESSELLATED_CURVE_SET('',$,((1,.T.),2))", "tessellated_curve_set.line_strips"},
        {"BINARY_LITERAL(\"8F\")", "binary_literal.lit_value"},
        {"BINARY_LITERAL(\"\")", "binary_literal.lit_value"},
        {"INSTANCED_FEATURE('f','','face','',$,.T.,'more',#20)", "kept as text"},
        {"(CIRCLE(1.)CONIC($,5)CURVE()GEOMETRIC_REPRESENTATION_ITEM()REPRESENTATION_ITEM('c'))", "kept as text"},
        {"(LENGTH_UNIT(.T.)NAMED_UNIT(*,#20)SI_UNIT(.MILLI.,.METRE.))", "kept as text"},
        {"(LENGTH_UNIT(.T.)NAMED_UNIT(*))", "kept as text"},
        {"REPRESENTATION_ITEM('\\X\\00')", "representation_item.name"},
        {"MEASURE_WITH_UNIT(NO_MEASURE(2.),#20)", "measure_with_unit.value_component"},
        {"MEASURE_WITH_UNIT(COUNT_MEASURE(-20241224173748001),#20)", "measure_with_unit.value_component"},
        {"NO_SUCH(.5,1E5)", "NO_SUCH"},
        {"(APPLICATION_CONTEXT_ELEMENT('n',$)MECHANICAL_CONTEXT()PRODUCT_CONTEXT('m'))", "product_context"},
    };
    for (auto& [record, message] : cases) {
        SCOPED_TRACE(record);
        read(file(std::string("\n#1=") + record + ";" + others));
        EXPECT_GE(report.warnings, 1u);
        EXPECT_FALSE(report.lossy);
        bool told = false;
        // One message has to match in text, line and instance together. Others may stand beside
        // it, which is why the warnings are checked as at least one.
        for (auto& [text, line, instance] : messages)
            told |= text.find(message) != std::string::npos && line == 9 && instance == 1;
        EXPECT_TRUE(told) << messages.front().text;
        look_at_everything(design);
        // The record has to survive being looked at: a value that reads as null must not be
        // written as $.
        EXPECT_EQ(write()[1], record);
    }
}

// One element that can not be read leaves the others as they are, wherever they go.
TEST_F(Exchange, ElementsAreReadOneByOne) {
    read(
        file("#1=GEOMETRIC_TOLERANCE_WITH_MODIFIERS('',$,$,$,(.FREE_STATE.,.NEW_ONE.));\n"
             "#2=CARTESIAN_POINT('',(1.,'x',$,4.));\n#3=PERSON('1',$,$,('a',5,'c'),$,$);"));
    auto* modifiers = object<mek_geometric_tolerance_with_modifiers>(1)->modifiers();
    EXPECT_EQ(modifiers->get(0), mek_geometric_tolerance_modifier_free_state);
    // The unknown .NEW_ONE. takes up index 1, so the added value goes behind it.
    modifiers->add(mek_geometric_tolerance_modifier_common_zone);
    auto* coordinates = object<mek_cartesian_point>(2)->coordinates();
    // 'x' and $ give no number but hold their places, so the size is four and 4. is found at index
    // 3. An element that could not be read must not be taken for a zero, or contains(0) would find
    // one.
    EXPECT_EQ(coordinates->size(), 4u);
    EXPECT_EQ(coordinates->get(3), 4);
    EXPECT_FALSE(coordinates->contains(0)) << "there is no such value";
    // The new zero pushes the unread elements on with the others: 'x' goes from index 1 to 2 and $
    // from 2 to 3.
    coordinates->insert(0, 0);
    auto* names = object<mek_person>(3)->middle_names();
    // Removing 'a' moves the unread 5 to index 0 and 'c' to index 1, so what is kept for an
    // element has to follow it when the list shrinks.
    names->removeValue("a");
    EXPECT_STREQ(names->get(1), "c");
    auto written = write();
    EXPECT_EQ(written[1], "GEOMETRIC_TOLERANCE_WITH_MODIFIERS('',$,$,$,(.FREE_STATE.,.NEW_ONE.,.COMMON_ZONE.))");
    EXPECT_EQ(written[2], "CARTESIAN_POINT('',(0.,1.,'x',$,4.))");
    EXPECT_EQ(written[3], "PERSON('1',$,$,(5,'c'),$,$)");
    // put sets 0 over the 'x' at index 2, and size then cuts the list to three, which drops $ and
    // 4. Growing to four afterwards brings a new 0 and not the old $, so what was kept for an
    // element must go when the element goes.
    coordinates->put(0, 2)->size(3, 0);
    coordinates->size(4, 0);
    // Index 0 holds the unread 5; the value put there replaces it in what is written.
    names->put("b", 0);
    written = write();
    EXPECT_EQ(written[2], "CARTESIAN_POINT('',(0.,1.,0.,0.))");
    EXPECT_EQ(written[3], "PERSON('1',$,$,('b','c'),$,$)");
    EXPECT_FALSE(report.lossy);
}

// What can not even be kept becomes '$', so that the others keep their places.
TEST_F(Exchange, OddLists) {
    const std::string others = "\n#20=FACE('a',());\n#21=FACE('b',());";
    // lossy tells whether something of the record is gone. Missing or surplus commas can be
    // mended, as in (#20 #21,#21), and so can D exponents or a number broken by a line end, where
    // 2 and .5 give 2.5. nan can not be written again, so $ holds its place and 4. stays the
    // fourth coordinate. A record that breaks off counts as lossy even where no $ is needed, as in
    // (#20,#21, without an end.
    const struct {
        const char *given, *written;
        bool lossy;
    } cases[] = {
        {"CARTESIAN_POINT('',(1.,nan,-1.#IND,4.))", "CARTESIAN_POINT('',(1.,$,$,4.))", true},
        {"CARTESIAN_POINT('',(1.5D0,1.D1,1.23456789012345678d+2))", "CARTESIAN_POINT('',(1.5,10.,123.45678901234568))",
         false},
        {"CLOSED_SHELL('',(#20,#21,))", "CLOSED_SHELL('',(#20,#21))", false},
        {"CLOSED_SHELL('',(#20,#21,", "CLOSED_SHELL('',(#20,#21))", true},
        {"CLOSED_SHELL('',", "CLOSED_SHELL('',$)", true},
        {"CLOSED_SHELL('',(#20 #21,#21))", "CLOSED_SHELL('',(#20,#21,#21))", false},
        {"CLOSED_SHELL('',(#20 21,#21))", "CLOSED_SHELL('',($,#21))", true},
        {"TESSELLATED_CURVE_SET('',$,((1,2)(2,3)))", "TESSELLATED_CURVE_SET('',$,((1,2),(2,3)))", false},
        {"CLOSED_SHELL('',#20)", "CLOSED_SHELL('',#20)", false},
        {"CARTESIAN_POINT('',1.)", "CARTESIAN_POINT('',1.)", false},
        {"CARTESIAN_POINT('',(1.,2\n.5,3.))", "CARTESIAN_POINT('',(1.,2.5,3.))", false},
        {"TESSELLATED_CURVE_SET('',$,((1,x),(2,3)))", "TESSELLATED_CURVE_SET('',$,((1,$),(2,3)))", true},
        {"COLOUR_RGB(1.,0.5,0.)", "COLOUR_RGB(1.,0.5,0.)", false},
        {"CARTESIAN_POINT(''(1.,2.))", "CARTESIAN_POINT('',(1.,2.))", false},
        {"PERSON('1','Doe'('a','b'),$('c'),$)", "PERSON('1','Doe',('a','b'),$,('c'),$)", false},
        {"ORIENTED_FACE('',*#20,.T.)", "ORIENTED_FACE('',*,#20,.T.)", false},
        {"MEASURE_WITH_UNIT(LENGTH_MEASURE(1\n2.)#20)", "MEASURE_WITH_UNIT(LENGTH_MEASURE(12.),#20)", false},
        // In texts of other records, too.
        {"NO_SUCH('Bob's part' /* a */,A(''(1.)),'O'Neill'(2)(3),#20 #21)",
         "NO_SUCH('Bob''s part',A('',(1.)),'O''Neill',(2),(3),#20,#21)", false},
        {"(NO_SUCH('Bob's part',nan)NOR_THIS())", "(NO_SUCH('Bob''s part',$)NOR_THIS())", true},
        {"(LENGTH_UNIT()NAMED_UNIT(*)NO_SUCH('Bob's')SI_UNIT(.MILLI.,.METRE.))",
         "(LENGTH_UNIT()NAMED_UNIT(*)NO_SUCH('Bob''s')SI_UNIT(.MILLI.,.METRE.))", false},
        {"NO_SUCH('a',(1.,nan),B(x),#20)", "NO_SUCH('a',(1.,$),B($),#20)", true},
        {"(NO_SUCH(1.#IND,#20)NOR_THIS())", "(NO_SUCH($,#20)NOR_THIS())", true},
        {"(LENGTH_UNIT()NAMED_UNIT(*)NO_SUCH(nan,2.)SI_UNIT(.MILLI.,.METRE.))",
         "(LENGTH_UNIT()NAMED_UNIT(*)NO_SUCH($,2.)SI_UNIT(.MILLI.,.METRE.))", true},
    };
    for (auto& one : cases) {
        SCOPED_TRACE(one.given);
        read(file(std::string("#1=") + one.given + ";" + others));
        EXPECT_EQ(report.lossy, one.lossy);
        EXPECT_EQ(write()[1], one.written);
    }
    // A single reference stands where a set belongs. #20 is a face, as the set wants, and #1 is
    // the shell itself; either way add must make it the first element of a list and not push it
    // out.
    for (const char* single : {"#20", "#1"}) {
        read(file(std::string("#1=CLOSED_SHELL('',") + single + ");" + others));
        object<mek_closed_shell>(1)->cfs_faces()->add(object<mek_face>(21));
        EXPECT_EQ(write()[1], std::string("CLOSED_SHELL('',(") + single + ",#21))");
    }
}

TEST_F(Exchange, WholeNumbersHaveNoPoint) {
    read(file("#1=INT_LITERAL(1);"));
    // 3e22 lies beyond 64 bits, so the digits can not come by way of an integer of that width. A
    // double holds this number exactly, which gives a 3 and twenty-two zeros. The form that reals
    // take, 3.E+22, has a point and would not do for a whole number.
    object<mek_int_literal>(1)->the_value(3e22);
    EXPECT_EQ(write()[1], "INT_LITERAL(30000000000000000000000)");
    EXPECT_EQ(report.warnings, 1u) << "few can read it";
}

// The name that a file gave to a value goes with the value.
TEST_F(Exchange, NamesOfTypedValues) {
    read(file("#1=MEASURE_WITH_UNIT(BOX_HEIGHT(2.5),$);"));
    mek_measure_value* value = object<mek_measure_with_unit>(1)->value_component();
    // The value is reached as a positive ratio although the file called it BOX_HEIGHT. Left alone,
    // the record would return under that name; the new value set below did not come from the file,
    // so it is written under the name of the member that holds it.
    EXPECT_EQ(value->_positive_ratio_measure(), 2.5);
    value->_positive_ratio_measure(3);
    EXPECT_EQ(write()[1], "MEASURE_WITH_UNIT(POSITIVE_RATIO_MEASURE(3.),$)");
}

// What is read as values can be written as such: both count alike.
TEST_F(Exchange, DeepSelects) {
    // The depth rises step by step because a reader and a writer whose counts differ by one may
    // disagree at a single depth. A typed value and a reference are both tried as the innermost,
    // since they could add differently to the count.
    for (int depth = 95; depth <= 101; ++depth)
        for (const char* innermost : {"MATHS_INTEGER(1)", "#2"}) {
            SCOPED_TRACE(depth);
            std::string value = innermost;
            // One turn puts one more tuple around the text: a depth of 2 gives
            // MATHS_TUPLE((MATHS_TUPLE((#2)))).
            for (int i = 0; i < depth; ++i) value = "MATHS_TUPLE((" + value + "))";
            read(file("#1=MATHS_TUPLE_LITERAL((" + value + "));\n#2=INT_LITERAL(1);"));
            // Comparing inside EXPECT_TRUE keeps a failure from printing both texts, which have
            // more than 1400 characters even at depth 95.
            EXPECT_TRUE(write()[1] == "MATHS_TUPLE_LITERAL((" + value + "))");
            EXPECT_FALSE(report.lossy);
        }
}

// Parts for which no class has a place stay with the object.
TEST_F(Exchange, CombinationsWithoutAClass) {
    // The parts stand in the order of their names, as they are written, so the text can be
    // compared as it is.
    const char* const record =
        "(GEOMETRIC_TOLERANCE('t','',$,$)GEOMETRIC_TOLERANCE_WITH_DATUM_REFERENCE(())"
        "GEOMETRIC_TOLERANCE_WITH_MAXIMUM_TOLERANCE(#2)GEOMETRIC_TOLERANCE_WITH_MODIFIERS((.FREE_STATE.))"
        "POSITION_TOLERANCE())";
    read(file(std::string("#1=") + record + ";\n#2=LENGTH_MEASURE_WITH_UNIT($,$);"));
    ASSERT_NE(design->findObject(1), nullptr);
    EXPECT_STREQ(design->findObject(1)->getString("name"), "t");
    EXPECT_NE(veld_cast(design->findObject(1), veldtype_mek_position_tolerance), nullptr);
    look_at_everything(design);
    EXPECT_EQ(write()[1], record);
    EXPECT_FALSE(report.lossy);
    // #2 must be found exactly once, through whichever part holds it. A part kept beside the class
    // may neither hide its reference nor make it appear twice.
    std::vector<VeldObject*> references;
    design->findObject(1)->each_reference([&](const char*, VeldObject* to) { references.push_back(to); });
    EXPECT_EQ(references, std::vector{design->findObject(2)});

    // What means a part that the object lacks keeps its reference.
    const char* const context = "GLOBAL_UNIT_ASSIGNED_CONTEXT('','',(#2))";
    // #2 claims to be an edge and a plane angle unit at once, so its class may lack the unit that
    // the list in #1 asks for.
    read(file(std::string("#1=") + context +
              ";\n#2=(EDGE(*,*)NAMED_UNIT(*)ORIENTED_EDGE($,.T.)PLANE_ANGLE_UNIT()REPRESENTATION_ITEM($)"
              "TOPOLOGICAL_REPRESENTATION_ITEM());"));
    EXPECT_EQ(write()[1], context);

    // The class is that of the part which only tells what the object is.
    read(file("#1=(GEOMETRIC_TOLERANCE('','',$,$)GEOMETRIC_TOLERANCE_WITH_DATUM_REFERENCE(())ROUNDNESS_TOLERANCE());"));
    EXPECT_STREQ(design->findObject(1)->classType()->name(), "roundness_tolerance");

    // Nor is every part there that should be.
    read(file("#1=(CIRCLE(1.)CONIC($)CURVE()GEOMETRIC_REPRESENTATION_ITEM());"));
    ASSERT_EQ(messages.size(), 1u);
    EXPECT_NE(messages[0].text.find("representation_item"), std::string::npos) << messages[0].text;
    // The circle is written as a simple record: $ for the name that the absent part would have
    // given, $ from CONIC and 1. from CIRCLE.
    EXPECT_EQ(write()[1], "CIRCLE($,$,1.)");
}

// The schema lists none of these combinations.
TEST_F(Exchange, ProfileTolerancesWithUnequallyDisposedZones) {
    // Two choices in three places make eight records. The parts are joined in the order of their
    // names, which puts the profile before UNEQUALLY_DISPOSED_GEOMETRIC_TOLERANCE, because they
    // are written in that order and the text is compared whole.
    for (const char* datums : {"", "GEOMETRIC_TOLERANCE_WITH_DATUM_REFERENCE(())"})
        for (const char* modifiers : {"", "GEOMETRIC_TOLERANCE_WITH_MODIFIERS((.FREE_STATE.))"})
            for (const char* profile : {"LINE_PROFILE_TOLERANCE()", "SURFACE_PROFILE_TOLERANCE()"}) {
                std::string record = std::string("(GEOMETRIC_TOLERANCE('t','',#2,$)") + datums + modifiers + profile +
                                     "UNEQUALLY_DISPOSED_GEOMETRIC_TOLERANCE(#3))";
                SCOPED_TRACE(record);
                read(file("#1=" + record + ";\n#2=LENGTH_MEASURE_WITH_UNIT($,$);\n#3=LENGTH_MEASURE_WITH_UNIT($,$);"));
                EXPECT_TRUE(messages.empty());
                auto* unequal = object<mek_unequally_disposed_geometric_tolerance>(1);
                ASSERT_NE(unequal, nullptr);
                // #2 belongs to GEOMETRIC_TOLERANCE and #3 to the unequally disposed zone. Both
                // are of one class, so comparing the object shows that they have not been mixed
                // up.
                EXPECT_EQ(unequal->displacement(), object<mek_length_measure_with_unit>(3));
                look_at_everything(design);
                EXPECT_EQ(write()[1], record);
            }
}

TEST_F(Exchange, FlatnessAndStraightnessWithADefinedUnit) {
    for (bool flatness : {true, false})
        for (const char* area : {"", "GEOMETRIC_TOLERANCE_WITH_DEFINED_AREA_UNIT(.SQUARE.,#2)"}) {
            // By name, FLATNESS_TOLERANCE comes before the GEOMETRIC_TOLERANCE parts and
            // STRAIGHTNESS_TOLERANCE after them, so the choice changes the front of the text in
            // one case and its end in the other.
            std::string record =
                std::string(flatness ? "(FLATNESS_TOLERANCE()" : "(") + "GEOMETRIC_TOLERANCE('t','',#2,$)" + area +
                "GEOMETRIC_TOLERANCE_WITH_DEFINED_UNIT(#3)" + (flatness ? ")" : "STRAIGHTNESS_TOLERANCE())");
            SCOPED_TRACE(record);
            read(file("#1=" + record + ";\n#2=LENGTH_MEASURE_WITH_UNIT($,$);\n#3=LENGTH_MEASURE_WITH_UNIT($,$);"));
            EXPECT_TRUE(messages.empty());
            auto* tolerance = object<mek_geometric_tolerance_with_defined_unit>(1);
            ASSERT_NE(tolerance, nullptr);
            EXPECT_EQ(tolerance->unit_size()->_length_measure_with_unit(), object<mek_length_measure_with_unit>(3));
            // object gives null when the record is not of the class asked for. Both answers are
            // checked, so a class that claims a part which the record lacks fails as well.
            EXPECT_EQ(object<mek_geometric_tolerance_with_defined_area_unit>(1) != nullptr, *area != 0);
            EXPECT_EQ(object<mek_flatness_tolerance>(1) != nullptr, flatness);
            EXPECT_EQ(write()[1], record);
        }
}

// An open shell stands where a closed one belongs, a point among the shells, and so on.
TEST_F(Exchange, WhatIsNotUnderstoodRefersToObjectsToo) {
    // The references go wrong in different ways. In #1, #9 stands where the name belongs, #2 is an
    // open shell as the outer one, #3 is a point among the voids, and #404 is no record. #4 is an
    // unknown entity, #5 has an unknown part and #6 one parameter too many. '#9' in quotes is text
    // and must not count as a reference.
    read(file(R"(#1=BREP_WITH_VOIDS(#9,#2,(#3,$,#404));
#2=OPEN_SHELL('',());
#3=CARTESIAN_POINT('#9',(0.));
#4=NO_SUCH_ENTITY('#9',(#2,#3));
#5=(NAMED_UNIT(#3)NO_SUCH_UNIT(#2)MASS_UNIT());
#6=LINE('',$,$,#2);
#9=OPEN_SHELL('',());)"));
    // Joins the references of one object into a text such as "outer#2 voids#3 #9 ". A reference
    // that belongs to no attribute that could take it comes with an empty name, as #9 does. The
    // inner brackets make a string first; without them '#' would be added to a pointer.
    auto references = [this](std::uint64_t number) {
        std::string found;
        design->findObject(number)->each_reference([&found](const char* attribute, VeldObject* to) {
            found += attribute + ('#' + std::to_string(to->p21_id())) + ' ';
        });
        return found;
    };
    // Called for its effect on the object: once the list has been read, the point #3 in it must
    // still be among the references.
    object<mek_brep_with_voids>(1)->voids();
    EXPECT_EQ(references(1), "outer#2 voids#3 #9 ");
    EXPECT_EQ(references(4), "#2 #3 ");
    EXPECT_EQ(references(5), "dimensions#3 #2 ");
    EXPECT_EQ(references(6), "#2 ");
    // Deleting an object must take it out of those that refer to it, even where it was of the
    // wrong kind, as in outer.
    veld_delete(design->findObject(2));
    EXPECT_EQ(references(1), "voids#3 #9 ");
    // A new name replaces the #9 that stood in its place, so that reference ends too.
    object<mek_brep_with_voids>(1)->name("");
    EXPECT_EQ(references(1), "voids#3 ");
}

TEST_F(Exchange, ASelectHoldsTheNearestMember) {
    // A select may hold an object by way of another select or of a base class. The sphere is
    // reached through the csg_primitive inside the operand, in two steps, and the brep as its base
    // solid_model, in one.
    read(file(R"(#1=CSG_SOLID('',#2);
#2=BOOLEAN_RESULT('',.UNION.,#3,#4);
#3=SPHERE('',1.,$);
#4=MANIFOLD_SOLID_BREP('',$);)"));
    auto* result = object<mek_csg_solid>(1)->tree_root_expression()->_boolean_result();
    ASSERT_NE(result, nullptr);
    ASSERT_TRUE(result->first_operand()->is_csg_primitive());
    EXPECT_TRUE(result->first_operand()->_csg_primitive()->is_sphere());
    EXPECT_EQ(result->first_operand()->_csg_primitive()->_sphere()->radius(), 1);
    EXPECT_EQ(result->second_operand()->_solid_model(), object<mek_solid_model>(4));
}

TEST_F(Exchange, EachZeroIsAValueOrNone) {
    // Between before and after lie ten values: t_x to r_z, then the lower and upper limits of
    // rotation x, then those of rotation y.
    const std::string before = "LOW_ORDER_KINEMATIC_PAIR_WITH_RANGE('',$,$,$,$,$,", after = ",$,$,$,$,$,$,$,$)";
    read(file("#1=" + before + "$,$,$,$,$,$,$,$,$,$" + after + ";"));
    auto* pair = object<mek_low_order_kinematic_pair_with_range>(1);
    pair->t_x(veld_false);
    pair->t_y(veld_false);
    pair->r_z(veld_true);
    pair->lower_limit_actual_rotation_x(0);
    pair->lower_limit_actual_rotation_y(0);
    // False and 0. must not be taken for nothing set: t_x and t_y show .F., while t_z, which
    // nobody touched, stays $. Whether there is a value can therefore not be told from the value
    // itself.
    EXPECT_EQ(write()[1], before + ".F.,.F.,$,$,$,.T.,0.,$,0.,$" + after);
    // Clearing brings t_x back to $ while t_y stays .F., and the upper limit set below shows 0.
    // beside a lower one that is $ again.
    pair->clear_value("t_x");
    pair->clear_value("r_z");
    pair->clear_value("lower_limit_actual_rotation_x");
    pair->upper_limit_actual_rotation_x(0);
    EXPECT_EQ(write()[1], before + "$,.F.,$,$,$,$,$,0.,0.,$" + after);

    read(file("#1=CYLINDRICAL_PAIR('',$,$,$,$,$,*,*,*,*,*,*);"));  // which redeclares all six
    // The value given to t_y takes the place of its star; the other five must stay stars and not
    // turn into $.
    object<mek_cylindrical_pair>(1)->t_y(veld_false);
    EXPECT_EQ(write()[1], "CYLINDRICAL_PAIR('',$,$,$,$,$,*,.F.,*,*,*,*)");
}
