#pragma once

namespace base {

// Lets this program and those that it starts have as many files open as the system allows at most. Usual is
// 1,024, and each connection is a file or several.
void allow_many_open_files();

}  // namespace base
