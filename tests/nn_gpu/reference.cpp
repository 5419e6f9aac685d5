// The plain layers of the CPU engine's tests serve this program too.
#include "../nn/reference/reference.cpp"
