#include "core/base/MessageText.h"

#include "core/base/OutputFile.h"

std::string withoutWorkingPaths(std::string message) {
    for (size_t at = 0; (at = message.find("/.", at)) != message.npos;) {
        const size_t end = message.find_first_of("/\" ", at + 1);
        if (end == message.npos || message[end] != '/' || !isWorkingFile(message.substr(at + 1, end - at - 1))) {
            ++at;
            continue;
        }
        const size_t quote = message.rfind('"', at), begin = quote != message.npos ? quote + 1 : message.rfind(' ', at) + 1;
        message.erase(begin, end + 1 - begin);
        at = begin;
    }
    return message;
}
