// Choosing, opening and closing the device runtime. Without any of these calls the first call of a
// forwarder opens the runtime that the device's configuration names.
#pragma once

#include <cstdint>

extern "C" {

// Opens the runtime unless it is open; true when it is open now.
bool ZELK_RUNTIME_APIExists();

// Closes the runtime and the configuration library; the next call that needs the runtime opens it
// again. No forwarder call may be in progress, and no object of the runtime may still be in use. A
// host that unloads this library calls it first: otherwise both of those stay loaded.
void CloseZELKRuntimeSO();

// Read whenever the runtime is opened: nonzero makes its symbols visible to the whole process.
extern uint8_t gb_fyb_dlopen_global;

}  // extern "C"

// Which runtime the next opening takes: 20 and 25 are the public ones. 0 is refused with -1.
int SetZELKRuntimeVersion(int version);

// Hands the chip name to the configuration library; -1 when that fails.
int SetZELKConfigChip(const char* chip);
