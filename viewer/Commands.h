// Everything that a person can choose: a row is an entry of a menu, with its key and what it does.
// The tool bar, the menus and the keys all come from here.
#pragma once
#include "V4CRuntime.h"

enum KIND { PUSH, CHECK, CHECKED, CHOICE, LINE }; // a choice ends the other choices of its menu

struct COMMAND {
    const char* menu;
    KIND kind;
    const char* id = "";    // finds it in the code
    const char* label = ""; // for people
    const char* key = "";
    void (*run)(const COMMAND& command, bool on) = nullptr;
    int value = 0;
    const wchar_t* name = L""; // of a tool, or what scripts call it
    const char* hint = nullptr;
    bool always = false; // also without a model
};

using RUN = void(const COMMAND& command, bool on);
RUN Open, Add, SaveModel, SavePictureAs, RunScript, EndScripts, Quit;
RUN FitAll, FitPart, StandardView, SwitchProjection, KeepUpright, ShowParts, ShowConsole;
RUN DrawAs, ChooseLights, ChooseBackground, ShowSection, SwitchProperty, ChooseSides;
RUN ChooseTool, ChooseMeasure, ChooseUnits, SwitchSnap;
RUN FindPart, HideOrShow, ShowOnly, ShowAll;
RUN Play, ChooseLoop, ExplainKeys;

// clang-format off
constexpr COMMAND commands[] = {
    {"_File", PUSH, "open", "_Open…", "<Control>o", Open, 0, L"", nullptr, true},
    {"_File", PUSH, "add", "_Add…", "<Control><Shift>o", Add},
    {"_File", PUSH, "save-model", "Save _Model…", "<Control>s", SaveModel},
    {"_File", PUSH, "save-picture", "Save _Picture…", "F12", SavePictureAs},
    {"_File", LINE},
    {"_File", PUSH, "quit", "_Quit", "<Control>q", Quit, 0, L"", nullptr, true},

    {"_View", PUSH, "fit-all", "_Fit All", "f", FitAll},
    {"_View", PUSH, "fit-part", "Fit _Part", "<Shift>f", FitPart},
    {"_View", LINE},
    {"_View", PUSH, "first", "First Vie_w", "Home", StandardView, V4E_VIEW_NONE},
    {"_View", PUSH, "front", "F_ront", "1", StandardView, V4E_VIEW_FRONT},
    {"_View", PUSH, "back", "_Back", "<Control>1", StandardView, V4E_VIEW_BACK},
    {"_View", PUSH, "right", "R_ight", "3", StandardView, V4E_VIEW_RIGHT},
    {"_View", PUSH, "left", "_Left", "<Control>3", StandardView, V4E_VIEW_LEFT},
    {"_View", PUSH, "top", "_Top", "7", StandardView, V4E_VIEW_TOP},
    {"_View", PUSH, "bottom", "Botto_m", "<Control>7", StandardView, V4E_VIEW_BOTTOM},
    {"_View", PUSH, "corner", "_Corner", "9", StandardView, V4E_VIEW_CORNER},
    {"_View", LINE},
    {"_View", PUSH, "perspective", "Switch Per_spective", "5", SwitchProjection},
    {"_View", CHECKED, "upright", "Keep _Upright", "u", KeepUpright},
    {"_View", LINE},
    {"_View", CHECKED, "parts", "P_arts", "F9", ShowParts},
    {"_View", CHECK, "console", "C_onsole", "F4", ShowConsole},

    {"_Display/_Draw As", CHOICE, "solid", "_Solid", "<Shift>e", DrawAs, 0, L"solid"},
    {"_Display/_Draw As", CHOICE, "edges", "Solid with _Edges", "e", DrawAs, 0, L"solid wireframe"},
    {"_Display/_Draw As", CHOICE, "outline", "Solid with _Outline", "", DrawAs, 0,
     L"solid outline"},
    {"_Display/_Draw As", CHOICE, "transparent", "_Transparent", "", DrawAs, 0, L"transparent"},
    {"_Display/_Draw As", CHOICE, "wireframe", "_Wireframe", "", DrawAs, 0, L"wireframe"},
    {"_Display/_Draw As", CHOICE, "hidden", "_Hidden Lines", "", DrawAs, 0, L"hidden wireframe"},
    {"_Display/_Draw As", CHOICE, "illustration", "_Illustration", "", DrawAs, 0, L"illustration"},
    {"_Display/_Draw As", CHOICE, "points", "Poi_nts", "", DrawAs, 0, L"vertices"},
    {"_Display/_Draw As", CHOICE, "boxes", "_Boxes", "", DrawAs, 0, L"bounding box"},
    {"_Display/_Lights", CHOICE, "cad-lights", "_Usual", "", ChooseLights, V4E_LIGHTING_CAD},
    {"_Display/_Lights", CHOICE, "headlamp", "_Headlamp", "", ChooseLights, V4E_LIGHTING_HEADLAMP},
    {"_Display/_Lights", CHOICE, "file-lights", "From the _Model", "", ChooseLights,
     V4E_LIGHTING_FILE},
    {"_Display/_Lights", CHOICE, "white-lights", "_White", "", ChooseLights, V4E_LIGHTING_WHITE},
    {"_Display/_Lights", CHOICE, "day-lights", "_Day", "", ChooseLights, V4E_LIGHTING_DAY},
    {"_Display/_Lights", CHOICE, "night-lights", "_Night", "", ChooseLights, V4E_LIGHTING_NIGHT},
    {"_Display/_Faces", CHOICE, "file-sides", "From the _Model", "", ChooseSides, V4E_SIDES_FILE},
    {"_Display/_Faces", CHOICE, "both-sides", "_Both Sides", "", ChooseSides, V4E_SIDES_BOTH},
    {"_Display/_Faces", CHOICE, "fronts", "_Fronts Only", "", ChooseSides, V4E_SIDES_FRONT},
    {"_Display", PUSH, "background", "_Background…", "", ChooseBackground},
    {"_Display", LINE},
    {"_Display", CHECK, "section", "_Section", "s", ShowSection},
    {"_Display", CHECK, "axes", "_Axes", "x", SwitchProperty, 0, L"showAxes"},
    {"_Display", CHECK, "grid", "_Grid", "g", SwitchProperty, 0, L"showGrid"},

    {"_Tools", CHOICE, "turn", "_Turn", "t", ChooseTool, 0, L"Rotate",
     "Drag to turn. The right button or the wheel zooms, the middle button pans."},
    {"_Tools", CHOICE, "pan", "_Pan", "p", ChooseTool, 0, L"Pan",
     "Drag to move the picture."},
    {"_Tools", CHOICE, "zoom", "_Zoom", "z", ChooseTool, 0, L"Zoom",
     "Drag up to come nearer, down to go away."},
    {"_Tools", CHOICE, "walk", "_Walk", "w", ChooseTool, 0, L"Walk",
     "Drag up to walk on, sideways to turn. Shift steps aside, Ctrl looks up and down."},
    {"_Tools", CHOICE, "measure", "_Measure", "m", ChooseTool, 0, L"Measure",
     "Click two points, an edge or a circle. Esc begins again, Delete removes a measure."},
    {"_Tools", LINE},
    {"_Tools/W_hat to Measure", CHOICE, "measure-any", "What _Fits", "", ChooseMeasure,
     V4E_MEASUREMODE_BYPICKS},
    {"_Tools/W_hat to Measure", CHOICE, "measure-points", "_Point to Point", "", ChooseMeasure,
     V4E_MEASUREMODE_POINTS},
    {"_Tools/W_hat to Measure", CHOICE, "measure-radius", "_Radius", "", ChooseMeasure,
     V4E_MEASUREMODE_CIRCLES},
    {"_Tools/W_hat to Measure", CHOICE, "measure-angle", "_Angle", "", ChooseMeasure,
     V4E_MEASUREMODE_ANGLES},
    {"_Tools/_Units", CHOICE, "millimetres", "_Millimetres", "", ChooseUnits,
     V4E_UNITS_MILLIMETRES},
    {"_Tools/_Units", CHOICE, "metres", "M_etres", "", ChooseUnits, V4E_UNITS_METRES},
    {"_Tools/_Units", CHOICE, "inches", "_Inches", "", ChooseUnits, V4E_UNITS_INCHES},
    {"_Tools/_Snap To", CHECKED, "snap-points", "_Points", "", SwitchSnap, 0, L"SnapPoints3D"},
    {"_Tools/_Snap To", CHECKED, "snap-edges", "_Edges", "", SwitchSnap, 0, L"SnapEdges3D"},
    {"_Tools/_Snap To", CHECKED, "snap-circles", "_Circles", "", SwitchSnap, 0, L"SnapArcs3D"},

    {"_Parts", PUSH, "find", "_Find…", "<Control>f", FindPart},
    {"_Parts", PUSH, "hide", "_Hide or Show", "h", HideOrShow},
    {"_Parts", PUSH, "show-only", "Show _Only This", "o", ShowOnly},
    {"_Parts", PUSH, "show-all", "Show _All", "a", ShowAll},

    {"_Animation", CHECK, "play", "_Play", "space", Play},
    {"_Animation", LINE},
    {"_Animation", CHOICE, "loop", "_Again and Again", "", ChooseLoop, V4E_PLAY_LOOP},
    {"_Animation", CHOICE, "back-and-forth", "There and _Back", "", ChooseLoop, V4E_PLAY_PINGPONG},
    {"_Animation", CHOICE, "once", "On_ce", "", ChooseLoop, V4E_PLAY_OFF},

    {"_Scripts", PUSH, "run-script", "_Run…", "<Control>r", RunScript},
    {"_Scripts", PUSH, "end-scripts", "_End All", "", EndScripts},
    {"_Scripts", LINE}, // below it are the items that scripts add

    {"_Help", PUSH, "keys", "_Keys and Mouse", "F1", ExplainKeys, 0, L"", nullptr, true},
};
// clang-format on

constexpr const char* toolBar[] = {"open", nullptr,   "turn",  "pan",     "zoom",
                                   "walk", "measure", nullptr, "fit-all", "section"};
