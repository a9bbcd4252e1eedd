// Answers one message on each connection to the Unix socket SOCKET, as the sync engine does.
#include <stdlib.h>
#include <string.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

int main(int count, char** arguments) {
    struct sockaddr_un address = {.sun_family = AF_UNIX};
    if (count != 2 || strlen(arguments[1]) >= sizeof address.sun_path) return 2;
    strcpy(address.sun_path, arguments[1]);
    const int listener = socket(AF_UNIX, SOCK_SEQPACKET, 0);
    if (bind(listener, (struct sockaddr*)&address, sizeof address) != 0 || listen(listener, 16) != 0)
        return 1;
    for (;;) {
        char message[4096];
        const int client = accept(listener, NULL, NULL);
        if (recv(client, message, sizeof message, 0) > 0) send(client, "yes", 3, MSG_NOSIGNAL);
        close(client);
    }
}
