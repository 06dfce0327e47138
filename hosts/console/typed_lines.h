#pragma once

#include <string>

// What a person at the terminal says: lines and Ctrl-C. Ctrl-C asks to stop what runs, and takes back the
// line that is being typed; twice within a second it ends the program.

void listenToInterrupts();
/// Whether Ctrl-C was typed since the last call.
bool stopWasAsked();
/// The next line without its end, empty when it was taken back; false at the end of the input. Only a
/// terminal shows the prompt.
bool readTypedLine(const char* prompt, std::string& line);
