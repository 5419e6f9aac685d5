# Android's road through the build without the NDK: clang, libc++ and Android's log on this machine. ./check builds the
# library this way, so that the NDK finds nothing that was never compiled.
set(CMAKE_C_COMPILER clang)
set(CMAKE_CXX_COMPILER clang++)
set(CMAKE_CXX_FLAGS_INIT "-stdlib=libc++ -D__ANDROID__ -isystem /usr/include/android")
# The log lies where neither the linker nor a program that uses the library would look.
set(CMAKE_SHARED_LINKER_FLAGS_INIT "-L/usr/lib/x86_64-linux-gnu/android -Wl,-rpath,/usr/lib/x86_64-linux-gnu/android")
set(ANDROID TRUE)
