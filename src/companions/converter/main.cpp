#include "companions/converter/conversion.h"

int main(int count, char** arguments) {
    if (count == 2) tarnwick::convert_tasks(arguments[1]);
}
