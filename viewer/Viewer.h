// What the viewer's files ask of each other. The viewer is an ordinary host: all it knows of models
// it knows through V4CRuntime.h, so whatever it does, another application can do the same way.
#pragma once
#include "V4CRuntime.h"

#include <functional>
#include <gtk/gtk.h>
#include <string>
#include <vector>

// --- Window: menus, bars and panes

void MakeWindow();
bool IsClosing();
void StayOpen();                        // though the window was closed: a model isn't saved
void Tell(const std::string& text);     // in the last line
void TellTool();                        // what the chosen one does
void Complain(const std::string& text); // in the bar above the view, until it is closed
void SetTitle(const std::string& text);
void ShowWidget(GtkWidget* widget, bool on);
void EnableCommands();                  // those that have something to work on
void SetCheck(const char* id, bool on); // ticks a command without running it
bool IsChecked(const char* id);
void RepeatChoices();        // how models are shown, for a new instance
void Choose(const char* id); // runs a command, as if the menu had been used
struct FILEKIND {
    const char *name, *endings; // each between spaces
};
bool IsOfKind(const std::string& name, const FILEKIND& kind); // by its ending
// Empty when it is cancelled. A new name without an ending of the kind gets that of the suggested
// one.
std::string ChooseFile(const char* title, const char* newName, const FILEKIND& kind);
void BeginNextChoiceAt(const std::string& path); // in its folder
GtkWidget* MakeSwitch(const char* id); // a button that shows whether the command is ticked
GtkWidget* Scrolled(GtkWidget* child);
GtkWidget* Hidden(GtkWidget* widget); // ready to be shown, but not yet
void FocusView();
GtkWidget* AddMenuItem(GtkAction* action); // to those of scripts
GtkWidget* AddToolButton(GtkAction* action);

// --- View: an instance of the runtime in a widget

extern V4CRuntimeInstance* model; // the instance that is shown; null before the first model
GtkWidget* MakeView();
void SetViewSize(int width, int height);
void GetViewSize(int& width, int& height);
V4CRuntimeInstance* NewInstance();                 // with the callbacks of this program
void Show(V4CRuntimeInstance* instance);           // in place of the shown one, which ends
void Redraw();                                     // with the next frame
void LaySectionWithNextClick();                    // on the face under the mouse
bool ViewKey(const GdkEventKey* event, bool down); // true: it moved the camera

// --- Load and save

enum class Loading { Done, Stopped, Failed };
// Reads a file into the instance; what went wrong is said in words, a line each, also what a model
// lacks that is there, such as files.
Loading Load(V4CRuntimeInstance* instance, const std::string& path, bool add, std::string& error);
void OpenFile(const std::string& path, bool add);      // in the window, with progress and Stop
void OpenFiles(const std::vector<std::string>& paths); // the first model, and the others beside it
bool IsBusy();                                         // with a file: all but Stop has to wait
bool IsModelBusy();                                    // the file's work is on the shown model
bool IsSaving();                                       // a window that is closed waits for it
void StopWork();
GtkWidget* MakeProgress();
bool SavePicture(V4CRuntimeInstance* instance, const std::string& path, int width, int height,
                 std::string& error);
// A saved file may have an error, too: what isn't in it as it is in the model.
bool SaveFile(V4CRuntimeInstance* instance, const std::string& path, std::string& error);
bool RunFile(V4CRuntimeInstance* instance, const std::string& path, std::string& error);
V4CRuntimeStream* OpenResource(const wchar_t* name, void*); // a file beside the latest script

// --- Camera: moves the camera record. Distances are shares of the view's size.

void Turn(double right, double down); // radians
void Pan(double right, double down);
void Zoom(double factor);        // above 1: nearer
void LookFrom(int standardView); // the whole model fits
void LookThrough(void* cameraNode);
void FitModel(); // from where the camera looks now
void FitAgain(); // in a view of another size, if nobody has moved the camera since

// --- Display

void SetLights(V4CRuntimeInstance* instance, int scheme);
void SetColors(V4CRuntimeInstance* instance); // of the background, and of lines on it
bool IsDark();                                // the background

// --- Parts: the tree

GtkWidget* MakeParts();
void FillParts();    // after a model has come
void RefreshParts(); // after a script may have changed the nodes
void* ChosenPart();
void ChoosePart(void* node); // null: none
void ShowDetails();          // of the chosen part
bool HasHiddenParts();

// --- Scripts: what they add to the window

void SetScriptHandlers(V4CRuntimeInstance* instance);
void RemoveAdded();

// --- Section, animation, console and measuring

GtkWidget* MakeSection();
void RefreshSection(); // the runtime or a script has changed it
GtkWidget* MakeAnimation();
void FillAnimation(bool isNew); // else the chosen clip stays
void ShowTime();                // while it plays
GtkWidget* MakeConsole();
void Print(std::string text);
void PrintText(const wchar_t* text, void*);       // as the runtime does
std::string Evaluate(const std::string& script);  // its value as text
double EvaluateNumber(const std::string& script); // 0 when it has none
void SetMeasureHandlers(V4CRuntimeInstance* instance);
double SizeInUnit(double size); // a part's size in the unit that is chosen for measuring
const char* GetUnitLabel();
std::string InFigures(double value, int count); // more only before the point

// --- Texts: GTK's are UTF-8, the runtime's are wide

std::wstring Wide(const std::string& text);
std::string Narrow(const wchar_t* text);
std::string ScriptNumber(double value); // with a point, whatever the language
