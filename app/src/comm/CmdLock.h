#pragma once
// The two locks of the bus traffic, and the order in which they may be taken:
//
//   exchange lock  >  mutex_Display  >  command lock  >  the locks inside a function (pools, frames,
//   counters)
//
// Command lock: main thread, calculation thread and bus reader all build event-time commands into the buffer
// CmdManage.READ_BuildIndex. Hold the lock from the first entry taken until the chain is sent, and draw nothing in
// between:
//
//   {
//       CmdLock lock;
//       T_CmdEntry* pCmd = cmd_setOut(CmdManage.READ_BuildIndex, ...);
//       send_pCmd(CmdManage.READ_BuildIndex, pCmd);
//   }
//
// The pass buffers of the calculation thread need no lock, nor do immediate exchanges (StaticExchange.h).
//
// Exchange lock: held by the sender of an immediate exchange while it sends its commands, and by the bus reader from
// counting an answer to the end of its handler. Handlers may draw, so don't start an exchange while holding
// mutex_Display or the command lock.
//
// Both locks are recursive. After a broken invariant they don't wait any more: the thread that shows the fatal page
// must not hang on a lock that another thread holds.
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
