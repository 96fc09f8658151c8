/* Plays a game twice, as any program in C can: corvane_c_program PACK DATA_FOLDER */

#include <stdio.h>
#include <string.h>

#include "VRNClient.h"

#define CHECK(condition)                                                                         \
    if (!(condition)) {                                                                          \
        const char* error = VRNClient_GetError();                                                \
        fprintf(stderr, "line %d: %s (%s)\n", __LINE__, #condition, error ? error : "no error"); \
        return 1;                                                                                \
    }

static VRNClient_Value MakeNumber(float number) {
    VRNClient_Value value = {VRNCLIENT_NUMBER, 0, NULL};
    value.number = number;
    return value;
}

static VRNClient_Value MakeString(const char* string) {
    VRNClient_Value value = {VRNCLIENT_STRING, 0, NULL};
    value.string = string;
    return value;
}

static int Play(const char* pack, const char* dataFolder) {
    int frames;
    VRNClient_Value value;

    CHECK(VRNClient_Init(dataFolder));
    CHECK(VRNClient_OpenWindow("C", 320, 240));
    VRNClient_LoadPack(pack, NULL, NULL);
    for (frames = 0; frames < 100 && !VRNClient_Stopped(); ++frames) VRNClient_RunOneFrame();
    CHECK(frames == 100);
    CHECK(!VRNClient_GetError());

    CHECK(VRNClient_SetEnvironmentVariable("score", MakeNumber(12.5f)));
    CHECK(VRNClient_SetEnvironmentVariable("name", MakeString("Ann")));
    CHECK(VRNClient_SaveEnvironment("First game"));
    CHECK(VRNClient_SetEnvironmentVariable("score", MakeNumber(0)));
    CHECK(VRNClient_SetEnvironmentVariable("name", MakeString("Bob")));
    CHECK(!VRNClient_LoadEnvironment("Another game"));
    CHECK(VRNClient_LoadEnvironment("First game"));
    value = VRNClient_GetEnvironmentVariable("score");
    CHECK(value.type == VRNCLIENT_NUMBER && value.number == 12.5f);
    value = VRNClient_GetEnvironmentVariable("name");
    CHECK(value.type == VRNCLIENT_STRING && strcmp(value.string, "Ann") == 0);

    VRNClient_Shutdown();
    return 0;
}

int main(int argc, char** argv) {
    if (argc != 3) return 2;
    return Play(argv[1], argv[2]) || Play(argv[1], argv[2]);
}
