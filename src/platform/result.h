// Result codes: signed integers, 0 for success. Codes that only one module uses stand in that module's header.
#pragma once

#include <cstdint>

// What a call answers: a code, and as good as its number everywhere. It can't be dropped: look at it, or pass a failure
// on with TRY.
class [[nodiscard]] Result {
 public:
  constexpr Result(int64_t code = 0) : code_(code) {}
  constexpr operator int64_t() const { return code_; }

 private:
  int64_t code_;
};

// Becomes a Result and nothing else, so that TRY is refused where a function returns a bool or a count.
struct TryFailure {
  Result result;
  constexpr operator Result() const { return result; }
};

// Leaves the function with the call's result unless that is kOk.
#define TRY(...)                                                                                   \
  do {                                                                                             \
    if (const Result try_result = (__VA_ARGS__); try_result != kOk) return TryFailure{try_result}; \
  } while (false)

// The public objects.
inline constexpr int kOk = 0;
inline constexpr int kPublicInvalidArgument = 2;
inline constexpr int kPublicCannotProcess = 3;  // this picture cannot be processed
inline constexpr int kPublicNotInitialised = 5;
inline constexpr int kPublicThreadFailed = 0x2001;  // a pipeline thread did not start

// The engine and its modules.
inline constexpr int kErrorGeneral = -1;  // a null handle or picture where one is needed
inline constexpr int kErrorInvalidArgument = -2;
inline constexpr int kErrorNoDestination = -100;
inline constexpr int kErrorUnsupportedFormat = -101;  // also: another height
inline constexpr int kErrorOtherWidth = -102;
inline constexpr int kErrorNoMemory = -201;
inline constexpr int kErrorNoFace = -903;
inline constexpr int kErrorBadPoint = -1202;
inline constexpr int kErrorNoLandmarks = -1301;
inline constexpr int kErrorLandmarkCount = -1302;

// A network or table that this build lacks.
inline constexpr int kErrorNotThere = -9999;
