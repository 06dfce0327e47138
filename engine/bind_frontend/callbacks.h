// What the engine asks of the program with windows, beyond the callbacks that every host has (karst.h). All
// arguments go by reference, a text's length follows it by value; texts end with NUL.
#ifndef KARST_FRONT_END_CALLBACKS_H
#define KARST_FRONT_END_CALLBACKS_H

#include "engine/karst.h"

extern "C" {

// --- text

// A piece of output; newline 1 ends its line. It is shown at the next PRINTB, at once with `immediate` 1.
int TEXTOUTF(const char* text, int length, const int* newline, const int* immediate);
int PRINTB(void);
int MORE(void);  // a page is full: wait until it has been read

// The next command line: up to `size` characters, their number in `*length`. `*quit` 1: there is none any
// more. An empty line may mean that a command file has been opened.
int EVENTLOOP(char* line, int size, int* length, int* quit);
int READCL(char* line, int size);  // the last line of the command window

// --- questions

int GETRSPC(const char* prompt, int promptLength, char* answer, int size, int* length);  // length 0 = none
int GETRTIC(const char* name, int length, const int* kind, double* value, int* cancel);  // 2 = a first guess
int WARN(const char* text, int length, int* cancel);
int PAWS(int* host, const char* text, int textLength, const int* length);  // lowest bit set = stop the run
int MARKASNIMBAMODEL(int* host);  // lowest bit set = compile it in the row-by-row syntax

// --- messages

int RECORD(int* host, const int* on);  // a message's text begins, or has ended
int EBOX(const int* number);
int GOTOLF(const int* line);

// --- the main window

int KSBPOST(int* host, const int* total, const char* text, int length);  // a progress bar
int KSBUPDT(const int* position);
int KSBREMV(void);
int SETPANE0LOCK2(int* host, const char* text, int length);
int SETPANE0UNLOCK(const char* text, int length);
int DISPLAYSTATUSBAR(const int* on);
int NEWOUTLINESREADY(void);
int SELECTMULTIMIPSOLUTION(int* host);
int SETKARSTSTABILITYFLAG(const int* stable);
int UPDATESOLVEBUTTONS(const int* delta);

// --- the status window

int CLRSTS(const int* full);
int CLRSTAT(const int* full);
int STSMEM(const int* freeWords, const int* totalWords);
int NULLNAME(void);
int SHOWSTATUSWINDOW(const int* on);
int SETINTBUTTON(const int* on);
int GETGENERATESTATUS(int* counts);  // seven

// --- results

int RECVAR(const char* name, int length, const double* primal, const double* dual);

// --- charts: 1 = done, 0 = not

// A chart with data of its own. CHART2CREATE gives it a number above 0 by which the others name it. The data
// come before all that belongs to them. In lists of texts each one ends with NUL.
int CHART2CREATE(int* chart);
int CHART2TYPE(const int* chart, const char* keyword, int length);  // BAR, HISTO, NETARC ...
int CHART2TITLE(const int* chart, const char* text, int length);
int CHART2XAXISTITLE(const int* chart, const char* text, int length);
int CHART2YAXISTITLE(const int* chart, const char* text, int length);
int CHART2ZAXISTITLE(const int* chart, const char* text, int length);
int CHART2LOADDATA(const int* chart, const int* count, const double* values);
int CHART2LOADOBJECTDATA(const int* chart, const int* objects, const int* objectOf);  // of each value, from 1
int CHART2LOADGROUPDATA(const int* chart, const int* groups, const int* starts);  // and the end of the last
int CHART2LEGENDS(const int* chart, const int* count, const char* texts, int length);
int CHART2LABELS(const int* chart, const int* count, const char* texts);
int CHART2YAXISLABELS(const int* chart, const int* count, const char* texts);
int CHART2HISTOBINS(const int* chart, const int* bins);  // 0 = the chart chooses
int CHART2GANTTTASKS(const int* chart, const int* tasks);
int CHART2TORNADOBASE(const int* chart, const double* base);
int CHART2STACKEDBARDIR(const int* chart, const int* direction);  // 0 upright, 1 lying
int CHART2SHOW(const int* chart);
int CHART2DELETE(const int* chart);

// A chart of values of the model, as the chart dialog makes it.
int CHARTCREATE(int* host, int* request);
int CHARTTEMPLATESTRING(const int* request, const char* names, int length);
int CHARTTYPE(const int* request, const char* keyword, int length);
int CHARTHEADER(const int* request, const char* text, int length);
// Mode: 0 as usual, 1 none, 2 the members of a set, 3 this text.
int CHARTLEGEND(const int* request, const int* mode, const char* text, int length);
int CHARTAXISLABELS(const int* request, const int* mode, const char* text, int length);
int CHARTHISTOBINS(const int* request, const int* bins);
int CHARTDISPLAY(const int* request);
int CHARTDELETE(const int* request);

// --- for other engines that work with the same windows: this one doesn't call them

int SETPANE0LOCK(const char* text, int length);
int UPDTST(const int* state);  // the solver's state in the status window
int CLRSOLVETIME(void);        // its clock starts anew
int SETFEINTFLAG(const int* code);
int WATSUPC(int* host, int* unused);
int LOADW(void);  // opens the engine's model text in a window
int FGETFILENAME2(const int* mode, int* length, char* path, int size);  // mode 1 to open, others to save
int GETSTARTUPDIR(char* folder, int size, int* length);                 // 0 = the folder's name is longer
int GETYESORNO(const char* question, int length);                       // 1 = yes
int IN2WND(int* host);                                                  // the EDIT command
int RLSVAR(void);                                                       // forgets what RECVAR brought
int QV(void);
int TIMETOUPDATE(int* answer);
}

#endif
