#ifndef CORVANE_VRNCLIENT_H
#define CORVANE_VRNCLIENT_H

/*
 * Corvane's player as a library, for programs in C and whatever can call C. The whole of a player:
 *
 *     VRNClient_Init("/home/me/.local/share/mygame/");
 *     if (VRNClient_OpenWindow("My game", 1280, 720)) VRNClient_LoadPack("MyGame.qmk", NULL, NULL);
 *     while (!VRNClient_Stopped()) {
 *         if (!VRNClient_RunOneFrame()) usleep(10000);
 *     }
 *     if (VRNClient_GetError()) fprintf(stderr, "%s\n", VRNClient_GetError());
 *     VRNClient_Shutdown();
 *
 * A process has one player. All calls belong to one thread. Between VRNClient_Init and VRNClient_Shutdown any
 * call is safe in any order; what needs a game does nothing while there is none. Texts are UTF-8 and are
 * copied. A callback may call everything but VRNClient_RunOneFrame and VRNClient_Shutdown; that for the log,
 * only VRNClient_IsLogTrouble.
 */

#include <stdbool.h>

#ifdef __cplusplus
extern "C" {
#endif

#define VRNCLIENT_API __attribute__((visibility("default")))

/* Start and end. */

/* The folder is made when it is missing. It takes the configuration file "VRNClient.cfg", the log
 * "VRNClient.log", and the folders "Saves" and "Cache". False when the player runs already. */
VRNCLIENT_API bool VRNClient_Init(const char* dataPath);
/* Ends the game, saves the options, and frees everything. */
VRNCLIENT_API void VRNClient_Shutdown(void);

/* Where the game appears. */

/* Opens a window to play in. The player then follows its size, pauses while it is minimised, and stops when
 * it is closed. Signals such as SIGTERM close it, too, unless the program listens to them itself.
 * False when there is no display, or no OpenGL ES 2.0; VRNClient_GetError tells why.
 * A program asks SDL anew for the buffer sizes of its own later windows; its other wishes stay. */
VRNCLIENT_API bool VRNClient_OpenWindow(const char* title, int width, int height);

/* For a program with a window of its own. The container is an SDL_Window whose OpenGL ES 2.0 context is
 * current, the rectangle is the game's part of it in pixels, from the upper left corner. To be called again
 * whenever the size changes. Without a container the game runs unseen, and finds no textures to load. Before
 * the context ends, the player must have no container any more; a new one may follow. The player draws in
 * this context whichever is current, and leaves that one current.
 * A frame leaves the context's states as its last drawing needed them: a program, buffers and textures are
 * bound, and neither alpha nor depth is written, not even by glClear. What the program draws there sets all
 * that it needs, and has nothing to put back but the frame buffer. */
VRNCLIENT_API void VRNClient_SetGraphicContainer(void* container, int left, int top, int right, int bottom);
/* Where mouse and keys are the game's. Of a window that came by SDL_CreateWindowFrom, SDL hears only what the
 * program selects by XSelectInput on SDL's display, and keys only after XSetInputFocus. GTK keeps to itself
 * what its own windows hear: there the game needs a native child window. */
VRNCLIENT_API void VRNClient_SetInputContainer(void* container, int left, int top, int right, int bottom);
VRNCLIENT_API void VRNClient_SetFullscreen(bool fullscreen);

/* Options. */

#define VRNCLIENT_TYPE_EMBEDDED 0   /* the player is a part of another program */
#define VRNCLIENT_TYPE_STANDALONE 1 /* the player is the program; the type at the start */
VRNCLIENT_API void VRNClient_SetClientType(int type);

/* An option of the configuration file, which keeps it. The first four take effect with the next game, the
 * others at once. False for a name that is no option.
 *     Fullscreen         0 or 1
 *     ViewportRotation   of the picture on the screen: 0 none, 1 by -90 degrees, 2 by 180, 3 by 90
 *     RenderLevel        2 everything, 1 no shadows, 0 no full-screen effects either
 *     ForcedFailsafe     1 begins the next game in a window
 *     BackgroundColor    such as 0x203040 for red, green and blue
 *     SoundLevel         0 to 100
 *     MusicLevel         0 to 100
 *     DownloadChannels   1 to 8
 *     ClearCacheOnQuit   0 or 1
 *     ValidateCache      1 asks servers whether cached files are still the newest */
VRNCLIENT_API bool VRNClient_SetOption(const char* name, const char* value);
/* A numbered option of this game and of those to come, as scripts know them. */
VRNCLIENT_API void VRNClient_SetGameOption(unsigned option, unsigned value);

/* What the player asks of the program. */

/* The game wants a web address to be opened. */
typedef void (*VRNClient_OpenURLCallback)(const char* url, const char* target, void* userData);
VRNCLIENT_API void VRNClient_SetOpenURLCallback(VRNClient_OpenURLCallback callback, void* userData);

/* Plays a movie file over the game. While it plays, run no frame; with the next one it counts as over. False
 * leaves it to the engine. */
typedef bool (*VRNClient_PlayOverlayMovieCallback)(const char* path, void* userData);
typedef void (*VRNClient_StopOverlayMovieCallback)(void* userData);
VRNCLIENT_API void VRNClient_SetOverlayMovieCallbacks(VRNClient_PlayOverlayMovieCallback play,
                                                      VRNClient_StopOverlayMovieCallback stop,
                                                      void* userData);

/* Hears every line of the log, maybe on another thread or in the middle of a picture. */
typedef void (*VRNClient_LogCallback)(int category, const char* text, void* userData);
VRNCLIENT_API void VRNClient_SetLogCallback(VRNClient_LogCallback callback, void* userData);
/* For that callback: whether the line that it hears is a warning or an error. */
VRNCLIENT_API bool VRNClient_IsLogTrouble(void);

/* The game. */

/* The next frames load the pack and start its game; another game ends first. The address is a path, with or
 * without "file://" and never percent-encoded, or that of a server.
 * A pack may be a loader that installs and launches another one. It finds the address of that pack, and of
 * its configuration, in its user's environment as "VRNStartUpOptions.PackURI" and
 * "VRNStartUpOptions.ConfigURI". Both may be null. */
VRNCLIENT_API void VRNClient_LoadPack(const char* packURI, const char* startUpPackURI,
                                      const char* startUpConfigURI);
/* Shows the game's last picture by swapping the window's buffers, then draws the next one. What a program
 * draws over it between two calls is seen with it; one that clears the window there wipes it out. False when
 * there is nothing to do but wait: the game is paused, a pack is on its way. A program may sleep for a moment
 * then. */
VRNCLIENT_API bool VRNClient_RunOneFrame(void);
/* How much of a pack has come that is being downloaded, from 0 to 1. It is 1 when none is on its way. Until
 * there is a game, the window of VRNClient_OpenWindow shows it by a bar. */
VRNCLIENT_API float VRNClient_GetLoadingProgress(void);
/* Whether the game has ended, was stopped, or could not start. */
VRNCLIENT_API bool VRNClient_Stopped(void);
/* What went wrong, in one sentence, or null. It stays until the next call of VRNClient_LoadPack. */
VRNCLIENT_API const char* VRNClient_GetError(void);
VRNCLIENT_API void VRNClient_Stop(void);
/* Holds also for the games to come, until it is taken back. A paused game draws nothing. */
VRNCLIENT_API void VRNClient_Pause(bool paused);

/* Talking to the game. */

typedef enum VRNClient_ValueType {
    VRNCLIENT_NIL,
    VRNCLIENT_NUMBER,
    VRNCLIENT_STRING,
    VRNCLIENT_BOOLEAN
} VRNClient_ValueType;

typedef struct VRNClient_Value {
    VRNClient_ValueType type;
    float number;       /* also 1 or 0 of a boolean */
    const char* string; /* null unless it is one */
} VRNClient_Value;

/* Calls a handler of an AI model of the user, with up to 254 arguments, in the next frame of the game. */
VRNCLIENT_API void VRNClient_SendEvent(const char* aiModel, const char* event,
                                       const VRNClient_Value* arguments, unsigned argumentCount);
/* Hears the events that scripts send to the user for an AI model. True keeps the event from the model. A null
 * callback hears no more. */
typedef bool (*VRNClient_EventCallback)(const VRNClient_Value* arguments, unsigned argumentCount,
                                        void* userData);
VRNCLIENT_API void VRNClient_SetEventCallback(const char* aiModel, const char* event,
                                              VRNClient_EventCallback callback, void* userData);

/* Starts an action of the game's interface, with up to 4 arguments, in the next frame of the game. */
VRNCLIENT_API void VRNClient_CallHUDAction(const char* tag, const VRNClient_Value* arguments,
                                           unsigned argumentCount);
/* Whether the user is to type into the game's interface, so that a device without keys shows some. */
VRNCLIENT_API bool VRNClient_IsVirtualKeyboardNeeded(void);

/* The pixels of one of the game's pixel maps: 4 bytes each, red, green, blue and alpha, the bottom row first.
 * They may be changed until the map is unlocked, which shows them. Null when the game has no such map. */
VRNCLIENT_API unsigned char* VRNClient_LockPixelMap(const char* name, unsigned* width, unsigned* height);
VRNCLIENT_API void VRNClient_UnlockPixelMap(const char* name);

/* The user's environment: variables that a game keeps from one time to the next. */

VRNCLIENT_API bool VRNClient_SetEnvironmentVariable(const char* name, VRNClient_Value value);
/* The string, if it is one, stays until the next call. */
VRNCLIENT_API VRNClient_Value VRNClient_GetEnvironmentVariable(const char* name);
/* Saved environments belong to the game, and are found by name. The game goes on saving where it did. */
VRNCLIENT_API bool VRNClient_SaveEnvironment(const char* name);
/* Variables that were not saved stay as they are. The game saves into this environment from now on. */
VRNCLIENT_API bool VRNClient_LoadEnvironment(const char* name);

#ifdef __cplusplus
}
#endif

#endif
