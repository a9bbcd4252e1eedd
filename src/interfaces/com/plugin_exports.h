// The functions that every plug-in library exports. The host finds classes through its own table, so the two
// registration functions only have something to do in the shell's libraries, which the file manager looks
// for.
#pragma once

#include "interfaces/com/unknown.h"

extern "C" {

[[gnu::visibility("default")]] HRESULT DllGetClassObject(const guid& class_id, const guid& id, void** out);
[[gnu::visibility("default")]] HRESULT DllCanUnloadNow();
[[gnu::visibility("default")]] HRESULT DllRegisterServer();
[[gnu::visibility("default")]] HRESULT DllUnregisterServer();
}
