# The device programs as one assembly file and a header that declares each with its size.
set(zelk_kernel_sources "")
