#include "companions/screensaver/main/movie.h"

asm(".pushsection .rodata\n"
    "movie_begin: .incbin \"" MOVIE "\"\n"
    "movie_end:\n"
    ".popsection");

extern "C" const char movie_begin[], movie_end[];

std::string_view glimsave::carried_movie() {
    return {movie_begin, movie_end};
}
