// How tv and face reshaping speak: log lines, and failures as a line and a thrown ErrorCode.
#pragma once

#include <string>

#include "tv/tv.h"

namespace tv {

inline constexpr char kTv[] = "TOY";       // log tag of tv
inline constexpr char kReshape[] = "3DF";  // log tag of face reshaping

enum LogLevel : int32_t { kLogUnknown, kLogVerbose, kLogDebug, kLogInfo, kLogWarning, kLogError, kLogFatal };

// A place in the code that logs.
struct LogSite {
  LogLevel level;
  const char* tag;
  const char* function;  // may be null
  const char* file;      // may be null
  int32_t line;          // 0: the message leaves bare
};

// Throw BadArgument for a format that can't be printed.
std::string formatString(const char* format, ...) __attribute__((format(printf, 1, 2)));
int logMessage(const LogSite& site, const char* format, ...) __attribute__((format(printf, 2, 3)));
int emitLog(const LogSite& site, const char* message);

// Logs "line(N): error CODE: TEXT: DETAIL" with the caller's line and throws the code.
[[noreturn]] void fail(const char* tag, ErrorCode code, const std::string& detail = {}, int line = __builtin_LINE());

// Fails with AssertionFailed and the condition's text unless it holds.
inline void check(bool holds, const char* tag, const char* condition, int line = __builtin_LINE()) {
  if (!holds) [[unlikely]]
    fail(tag, ErrorCode::AssertionFailed, std::string("Assert code: ") + condition, line);
}

}  // namespace tv
