#include <dlfcn.h>
#include <systemd/sd-bus.h>

#include <cmath>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <optional>

#include "Platform/Host/Host.h"

namespace Corvane::Host {

namespace {

constexpr const char* kService = "org.freedesktop.GeoClue2";
constexpr const char* kClientInterface = "org.freedesktop.GeoClue2.Client";
constexpr const char* kPropertiesInterface = "org.freedesktop.DBus.Properties";

#define CORVANE_BUS_FUNCTIONS(X) \
    X(call_method_async)         \
    X(close_unref)               \
    X(list_names)                \
    X(match_signal_async)        \
    X(message_enter_container)   \
    X(message_exit_container)    \
    X(message_read)              \
    X(message_skip)              \
    X(open_system)               \
    X(process)

/// The functions of libsystemd without their "sd_bus_", loaded when a game asks where it is.
struct BusLibrary {
#define CORVANE_BUS_MEMBER(name) decltype(&sd_bus_##name) name = nullptr;
    CORVANE_BUS_FUNCTIONS(CORVANE_BUS_MEMBER)
#undef CORVANE_BUS_MEMBER

    /// Null when the system has none.
    static const BusLibrary* Load() {
        // Without a destructor: the client may still need it when the program ends.
        static const std::optional<BusLibrary> s_library = []() -> std::optional<BusLibrary> {
            void* file = dlopen("libsystemd.so.0", RTLD_LAZY);
            if (!file) return {};
            BusLibrary library;
#define CORVANE_BUS_FIND(name)                                                             \
    library.name = reinterpret_cast<decltype(library.name)>(dlsym(file, "sd_bus_" #name)); \
    if (!library.name) return {};
            CORVANE_BUS_FUNCTIONS(CORVANE_BUS_FIND)
#undef CORVANE_BUS_FIND
            return library;
        }();
        return s_library ? &*s_library : nullptr;
    }
};

/// A client of the desktop's location service, which asks the user whether a game may know. Nothing waits for
/// its answers: they are taken when somebody asks for the newest location.
class LocationClient {
public:
    explicit LocationClient(const BusLibrary& library) : m_library(library) {}
    LocationClient(const LocationClient&) = delete;
    LocationClient& operator=(const LocationClient&) = delete;
    ~LocationClient() { m_library.close_unref(m_bus); }

    bool IsServiceThere() {
        char **running = nullptr, **startable = nullptr;
        if (!Connect() || m_library.list_names(m_bus, &running, &startable) < 0) return false;
        bool isThere = false;
        for (char** list : {running, startable}) {
            for (char** name = list; name && *name; ++name) {
                isThere |= std::strcmp(*name, kService) == 0;
                std::free(*name);
            }
            std::free(list);
        }
        return isThere;
    }
    bool Start() {
        return Connect() && Call("/org/freedesktop/GeoClue2/Manager", "org.freedesktop.GeoClue2.Manager",
                                 "GetClient", TakeClient, "");
    }
    const std::optional<Location>& GetLocation() {
        while (m_library.process(m_bus, nullptr) > 0) {
        }
        return m_location;
    }

private:
    bool Connect() { return m_bus || m_library.open_system(&m_bus) >= 0; }
    template <typename... Arguments>
    bool Call(const char* object, const char* interface, const char* method, sd_bus_message_handler_t answer,
              const char* types, Arguments... arguments) {
        return m_library.call_method_async(m_bus, nullptr, kService, object, interface, method, answer, this,
                                           types, arguments...) >= 0;
    }

    // What the service answers. An error has nothing to read.

    static int TakeClient(sd_bus_message* answer, void* self, sd_bus_error*) {
        auto& client = *static_cast<LocationClient*>(self);
        const char* object;
        if (client.m_library.message_read(answer, "o", &object) <= 0) return 0;
        client.m_library.match_signal_async(client.m_bus, nullptr, kService, object, kClientInterface,
                                            "LocationUpdated", TakeUpdate, nullptr, self);
        const auto set = [&](const char* property, const char* type, auto value) {
            client.Call(object, kPropertiesInterface, "Set", nullptr, "ssv", kClientInterface, property, type,
                        value);
        };
        // The user is asked by this name.
        set("DesktopId", "s", "corvane");
        // Unasked, it tells no more than the city.
        constexpr uint32_t kExact = 8;
        set("RequestedAccuracyLevel", "u", kExact);
        client.Call(object, kClientInterface, "Start", nullptr, "");
        return 0;
    }
    static int TakeUpdate(sd_bus_message* signal, void* self, sd_bus_error*) {
        auto& client = *static_cast<LocationClient*>(self);
        const char *previous, *newest;
        if (client.m_library.message_read(signal, "oo", &previous, &newest) > 0)
            client.Call(newest, kPropertiesInterface, "GetAll", TakeLocation, "s",
                        "org.freedesktop.GeoClue2.Location");
        return 0;
    }
    static int TakeLocation(sd_bus_message* answer, void* self, sd_bus_error*) {
        auto& client = *static_cast<LocationClient*>(self);
        const BusLibrary& library = client.m_library;
        Location location = {0, 0, 0, -1};
        const struct {
            const char* name;
            float& value;
            /// What is less is unknown.
            double least;
        } properties[] = {{"Latitude", location.latitude, -90},
                          {"Longitude", location.longitude, -180},
                          {"Altitude", location.altitude, -100'000},
                          {"Heading", location.heading, 0}};
        if (library.message_enter_container(answer, SD_BUS_TYPE_ARRAY, "{sv}") <= 0) return 0;
        while (library.message_enter_container(answer, SD_BUS_TYPE_DICT_ENTRY, "sv") > 0) {
            const char* name;
            double number;
            if (library.message_read(answer, "s", &name) <= 0) return 0;
            if (library.message_read(answer, "v", "d", &number) <= 0) {
                library.message_skip(answer, "v");
                number = -INFINITY;
            }
            for (const auto& property : properties) {
                if (std::strcmp(property.name, name) == 0 && number >= property.least)
                    property.value = float(number);
            }
            library.message_exit_container(answer);
        }
        client.m_location = location;
        return 0;
    }

    const BusLibrary& m_library;
    sd_bus* m_bus = nullptr;
    std::optional<Location> m_location;
};

std::unique_ptr<LocationClient> s_client;

}  // namespace

bool IsLocationSupported() {
    const BusLibrary* library = BusLibrary::Load();
    return library && LocationClient(*library).IsServiceThere();
}

bool EnableLocationTracking(bool enabled) {
    s_client.reset();
    if (!enabled || !IsLocationSupported()) return false;
    s_client = std::make_unique<LocationClient>(*BusLibrary::Load());
    return s_client->Start();
}

bool GetLocation(Location& location) {
    if (!s_client || !s_client->GetLocation()) return false;
    location = *s_client->GetLocation();
    return true;
}

}  // namespace Corvane::Host
