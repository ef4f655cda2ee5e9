#include <gmock/gmock.h>

#include <atomic>
#include <latch>
#include <stdexcept>
#include <thread>

#include "base/pool.h"
#include "base/sperre.h"
#include "base/worker.h"

namespace {

using namespace std::chrono_literals;
using base::Pool;
using base::Sperre;
using base::SperreFehler;
using base::Strand;

TEST(Pool, GrowsSoThatSleepersHoldNobodyUp) {
  constexpr int kTasks = 100;
  Pool pool;
  std::latch all(kTasks);
  std::vector<std::future<void>> done;
  // Each waits for all the others: fewer threads than tasks would hang for ever.
  for (int i = 0; i < kTasks; ++i) done.push_back(pool.run([&] { all.arrive_and_wait(); }));
  for (auto& each : done) each.get();

  std::atomic<int> count = 0;
  done.clear();
  for (int i = 0; i < 10'000; ++i) done.push_back(pool.run([&] { ++count; }));
  for (auto& each : done) each.get();
  EXPECT_EQ(count, 10'000);
  EXPECT_LE(pool.threads(), 512u);
}

TEST(Pool, KeepsItsLimitAndItsOrder) {
  Pool pool(1);
  std::vector<int> order;
  std::vector<std::future<void>> done;
  for (int i = 0; i < 100; ++i) done.push_back(pool.run([&, i] { order.push_back(i); }));
  done.back().get();
  EXPECT_TRUE(std::ranges::is_sorted(order));
  EXPECT_EQ(order.size(), 100u);
  EXPECT_EQ(pool.threads(), 1u);
}

TEST(Pool, SurvivesExceptions) {
  Pool pool(1);
  testing::internal::CaptureStderr();
  pool.post([] { throw std::runtime_error("kaputt"); });
  EXPECT_EQ(pool.run([] { return 7; }).get(), 7);
  EXPECT_THAT(testing::internal::GetCapturedStderr(), testing::HasSubstr("kaputt"));
  EXPECT_THROW(pool.run([] { throw std::logic_error("x"); }).get(), std::logic_error);
}

TEST(Pool, EndsWithItsRunningTasksAndDropsTheRest) {
  std::atomic<bool> started = false, finished = false, ran = false;
  std::future<void> dropped;
  {
    Pool pool(1);
    pool.post([&] {
      started = true;
      std::this_thread::sleep_for(50ms);
      finished = true;
    });
    while (!started) std::this_thread::yield();
    dropped = pool.run([&] { ran = true; });
  }
  EXPECT_TRUE(finished);
  EXPECT_FALSE(ran);
  EXPECT_THROW(dropped.get(), std::future_error);
}

TEST(Worker, RunsOnceForAllWhoWokeItMeanwhileAndAgainByItselfAfterAFailure) {
  Pool pool;
  std::atomic<int> runs = 0;
  std::latch begun(1), go_on(1);
  const auto work = [&] {
    const int run = ++runs;
    if (run == 1) {
      begun.count_down();
      go_on.wait();
    }
    if (run == 2) throw std::runtime_error("kaputt");
    return run != 3;
  };
  base::Worker worker(pool, "test", work, 300ms);
  worker.wake();
  begun.wait();
  for (int i = 0; i < 5; ++i) worker.wake();
  EXPECT_TRUE(worker.running());
  go_on.count_down();
  while (runs < 2 || worker.running()) std::this_thread::yield();
  EXPECT_EQ(runs, 2) << "it rests";
  while (runs < 4 || worker.running()) std::this_thread::yield();
  std::this_thread::sleep_for(400ms);
  EXPECT_EQ(runs, 4);
  worker.wake();
  while (runs < 5) std::this_thread::yield();
}

TEST(Strand, RunsOneAfterTheOtherInOrder) {
  Pool pool;
  Strand strand(pool);
  std::vector<int> order;  // unguarded on purpose
  std::promise<void> last;
  for (int i = 0; i < 1000; ++i)
    strand.post([&, i] {
      order.push_back(i);
      if (i == 999) last.set_value();
    });
  last.get_future().get();
  ASSERT_EQ(order.size(), 1000u);
  EXPECT_TRUE(std::ranges::is_sorted(order));
}

TEST(Sperre, IsDamagedOnceAnExceptionLeftTheGuardedSection) {
  Sperre<int> sperre(1);
  *sperre.lock().value() = 2;
  EXPECT_THROW(
      {
        auto griff = sperre.lock().value();
        *griff = 3;
        throw std::runtime_error("mitten in der Arbeit");
      },
      std::runtime_error);
  EXPECT_EQ(sperre.lock().error(), SperreFehler::beschaedigt);
  EXPECT_EQ(sperre.try_lock().error(), SperreFehler::beschaedigt);
  EXPECT_EQ(*sperre.lock_trotzdem(), 3);
}

TEST(Sperre, IsNotDamagedByWorkDuringUnwinding) {
  Sperre<int> sperre(1);
  struct Cleanup {
    Sperre<int>& sperre;
    ~Cleanup() { *sperre.lock().value() += 1; }
  };
  EXPECT_THROW(
      {
        const Cleanup cleanup{sperre};
        throw 1;
      },
      int);
  EXPECT_EQ(*sperre.lock().value(), 2);
}

TEST(Sperre, IsBusyWhileHeld) {
  Sperre<int> sperre(1);
  auto griff = sperre.lock().value();
  std::thread([&] { EXPECT_EQ(sperre.try_lock().error(), SperreFehler::belegt); }).join();
  griff.loslassen();
  EXPECT_TRUE(sperre.try_lock());
}

}  // namespace
