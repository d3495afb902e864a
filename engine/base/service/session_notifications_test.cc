#include "engine/base/service/session_notifications.h"

#include <gtest/gtest.h>

#include <stdexcept>
#include <string>

namespace nx {
namespace {

TEST(SessionNotificationsTest, TellEachOnceInOrder) {
  TnxSessionNotifications notifications;
  std::string told;
  EXPECT_EQ(notifications.Register(nullptr), 0u);
  notifications.Register([&] { told += 'a'; });
  const auto second = notifications.Register([&] { told += 'b'; });
  TnxSessionNotifications::Registration fourth = 0;
  notifications.Register([&] {
    told += 'c';
    notifications.Unregister(fourth);
    throw std::runtime_error("ignored");
  });
  fourth = notifications.Register([&] { told += 'd'; });
  notifications.Register([&] { told += 'e'; });
  notifications.Unregister(second);
  notifications.Unregister(0);
  notifications.Disconnected();
  notifications.Disconnected();
  EXPECT_EQ(told, "ace");
}

TEST(SessionNotificationsTest, WhatANotifierHoldsMayUnregisterWhenItEnds) {
  TnxSessionNotifications notifications;
  std::shared_ptr<void> client(nullptr, [&](void*) { notifications.Unregister(1); });
  notifications.Unregister(notifications.Register([last = std::move(client)] {}));
}

}  // namespace
}  // namespace nx
