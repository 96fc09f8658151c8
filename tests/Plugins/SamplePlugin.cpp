#include "tests/Support/SamplePlugin.h"

extern "C" VRNX::Plugin* GetPlugin() {
    static Corvane::Testing::SamplePlugin plugin;
    return RegisterDynamicallyLinkedPlugin() ? &plugin : nullptr;
}
