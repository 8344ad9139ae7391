#pragma once
// The two locks of the bus traffic, and the order in which they may be taken:
//
//   exchange lock  >  mutex_Display  >  command lock  >  the locks inside a function (pools, frames,
//   counters)
//
// Command lock: main thread, calculation thread and bus reader all build event-time commands into the buffer
// CmdManage.READ_BuildIndex. Whoever does holds it from the first entry taken until the chain is sent, and
// draws nothing meanwhile:
//
//   {
//       CmdLock lock;
//       T_CmdEntry* pCmd = cmd_setOut(CmdManage.READ_BuildIndex, ...);
//       send_pCmd(CmdManage.READ_BuildIndex, pCmd);
//   }
//
// The pass buffers of the calculation thread need no lock, nor do immediate exchanges (StaticExchange.h).
//
// Exchange lock: held by the sender of an immediate exchange while its commands go out, and by the bus reader
// from counting an answer to the end of its handler. Handlers may draw, so nobody starts an exchange while
// holding mutex_Display or the command lock.
//
// Both are recursive. While a broken invariant is being handled they no longer wait: the thread that shows
// the fatal page must get through whatever another one held.
#include <mutex>

inline std::recursive_timed_mutex mutex_Cmd, mutex_Exchange;

class BusLock {
  public:
    explicit BusLock(std::recursive_timed_mutex& mutex);
    ~BusLock();
    BusLock(const BusLock&) = delete;
    BusLock& operator=(const BusLock&) = delete;

  private:
    std::recursive_timed_mutex& mutex;
    bool owned;
};
struct CmdLock : BusLock {
    CmdLock() : BusLock(mutex_Cmd) {}
};
struct ExchangeLock : BusLock {
    ExchangeLock() : BusLock(mutex_Exchange) {}
};

bool holds_BusLock(); // whether the calling thread holds one of them
