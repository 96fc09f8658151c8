#pragma once

#include <gtest/gtest.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <systemd/sd-bus.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <string>
#include <thread>

#include "tests/Support/TemporaryFolder.h"

namespace Corvane::Testing {

/// A system bus of the test's own.
class SystemBus {
public:
    SystemBus() {
        const std::string address = "unix:path=" + m_folder.GetPath() + "bus";
        setenv("DBUS_SYSTEM_BUS_ADDRESS", address.c_str(), 1);
        m_folder.Write("bus.conf", "<busconfig><listen>" + address +
                                       "</listen><policy context='default'><allow send_destination='*'/>"
                                       "<allow receive_sender='*'/><allow own='*'/></policy></busconfig>");
        const std::string option = "--config-file=" + m_folder.GetPath() + "bus.conf";
        const char* const arguments[] = {"dbus-daemon", option.c_str(), "--nofork", nullptr};
        posix_spawnp(&m_daemon, arguments[0], nullptr, nullptr, const_cast<char**>(arguments), environ);
        for (int i = 0; i < 1000 && access((m_folder.GetPath() + "bus").c_str(), F_OK) != 0; ++i)
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    ~SystemBus() {
        unsetenv("DBUS_SYSTEM_BUS_ADDRESS");
        kill(m_daemon, SIGTERM);
        waitpid(m_daemon, nullptr, 0);
    }

private:
    const TemporaryFolder m_folder;
    pid_t m_daemon = -1;
};

/// Stands in for the desktop's location service.
class LocationService {
public:
    LocationService() {
        EXPECT_GE(sd_bus_open_system(&m_bus), 0);
        EXPECT_GE(sd_bus_add_fallback(m_bus, nullptr, "/", Answer, this), 0);
        EXPECT_GE(sd_bus_request_name(m_bus, "org.freedesktop.GeoClue2", 0), 0);
        m_thread = std::thread([this] {
            while (!m_isOver) {
                if (sd_bus_process(m_bus, nullptr) <= 0) sd_bus_wait(m_bus, 10'000);
            }
        });
    }
    ~LocationService() {
        m_isOver = true;
        m_thread.join();
        sd_bus_flush_close_unref(m_bus);
    }

private:
    static int Answer(sd_bus_message* call, void* self, sd_bus_error*) {
        auto& service = *static_cast<LocationService*>(self);
        const auto isCalled = [call](const char* method) {
            return sd_bus_message_is_method_call(call, nullptr, method) > 0;
        };
        if (isCalled("GetClient")) return sd_bus_reply_method_return(call, "o", "/client");
        const char *interface, *name, *value;
        uint32_t level;
        if (isCalled("Set") && sd_bus_message_read(call, "ss", &interface, &name) > 0) {
            if (std::string(name) == "DesktopId" && sd_bus_message_read(call, "v", "s", &value) > 0)
                service.m_isNamed = *value;
            if (std::string(name) == "RequestedAccuracyLevel" &&
                sd_bus_message_read(call, "v", "u", &level) > 0)
                service.m_isExact = level == 8;
        }
        if (isCalled("Start") && service.m_isNamed && service.m_isExact)
            return sd_bus_emit_signal(service.m_bus, "/client", "org.freedesktop.GeoClue2.Client",
                                      "LocationUpdated", "oo", "/", "/place");
        if (isCalled("GetAll"))
            return sd_bus_reply_method_return(call, "a{sv}", 5, "Description", "s", "Home", "Latitude", "d",
                                              48.5, "Longitude", "d", -2.25, "Altitude", "d",
                                              -1.7976931348623157e308, "Heading", "d", 90.);
        return 1;
    }

    sd_bus* m_bus = nullptr;
    std::thread m_thread;
    std::atomic<bool> m_isOver = false;
    bool m_isNamed = false;
    bool m_isExact = false;
};

}  // namespace Corvane::Testing
