/*
 * Passes each call on to the CAN driver as one system call on a device node. The request number
 * selects the operation, and the third argument carries a value or the caller's buffer.
 */
#include "CanDevice.h"
#include <cstdio>
#include <fcntl.h>
#include <sys/ioctl.h>
#include <unistd.h>

// One request of the driver each; the driver keeps all state and handles calls that overlap.
i32 can_Open(const char* name) {
    char path[40];
    // "can0" gives "/dev/can0". A name of more than 34 characters is cut, because the prefix and
    // the closing zero take 6 of the 40 bytes.
    std::snprintf(path, sizeof path, "/dev/%s", name);
    return open(path, O_RDWR);
}
i32 can_Close(i32 fd) {
    close(fd);
    return 0;
}
i32 can_Reset(i32 fd) { return ioctl(fd, 0, 0); }
i32 can_GetErrorCounter(i32 fd) { return ioctl(fd, 2, 0); }
i32 can_Receive(i32 fd, MSG_CAN* msg) { return ioctl(fd, 3, msg); }
i32 can_Send(i32 fd, MSG_CAN* msg) { return ioctl(fd, 4, msg); }
i32 can_ReceiveNoBlock(i32 fd, MSG_CAN* msg) { return ioctl(fd, 5, msg); }
i32 can_SetOut(i32 fd, i32 value) { return ioctl(fd, 8, value); }
i32 can_ResOut(i32 fd, i32 value) { return ioctl(fd, 9, value); }
i32 can_SysTimer(i32 fd, i32* ticks) { return ioctl(fd, 10, ticks); }
i32 can_GetInp(i32 fd) { return ioctl(fd, 11); }
i32 can_WaitRx(i32 fd, i32 ticks) { return ioctl(fd, 12, ticks); }
i32 can_SendNoBlock(i32 fd, MSG_CAN* msg) { return ioctl(fd, 13, msg); }
