// The Android log. On Android the system's own functions answer; elsewhere lines go to standard error, from the
// priority that the environment variable BELVISTA_LOG names ("verbose", "debug", "info", "warn", "error"; quiet when
// it is not set).
#pragma once

#include <cstdarg>
#include <functional>
#include <string_view>

// Where modules write debugging logs of their own. Only tests set another, before the first line.
inline const char* LogDirectory = "/tmp/";

#if defined(__ANDROID__)
#include <android/log.h>
#else
enum android_LogPriority {
  ANDROID_LOG_VERBOSE = 2,
  ANDROID_LOG_DEBUG,
  ANDROID_LOG_INFO,
  ANDROID_LOG_WARN,
  ANDROID_LOG_ERROR,
  ANDROID_LOG_FATAL,
};

extern "C" int __android_log_write(int priority, const char* tag, const char* text);
extern "C" int __android_log_vprint(int priority, const char* tag, const char* format, va_list arguments)
    __attribute__((format(printf, 3, 0)));
extern "C" int __android_log_print(int priority, const char* tag, const char* format, ...)
    __attribute__((format(printf, 3, 4)));
#endif

namespace platform {

// For tests: while the object lives, every line also reaches `sink`, whatever its priority. One at a time.
class LogCapture {
 public:
  using Sink = std::function<void(int priority, std::string_view tag, std::string_view text)>;
  explicit LogCapture(Sink sink);
  ~LogCapture();
  LogCapture(const LogCapture&) = delete;
  LogCapture& operator=(const LogCapture&) = delete;
};

}  // namespace platform
