#include <QAbstractButton>
#include <QApplication>
#include <QGenericPlugin>
#include <QMessageBox>
#include <QProgressBar>
#include <QTimer>
#include <csignal>
#include <cstdio>

namespace {

void Print(const QString& line) {
  std::puts(line.toUtf8().constData());
  std::fflush(stdout);
}

// Presses the button and prints what the window then shows: a line for each table that is done, and
// the message at the end. Confirms that message and closes the window.
//
// With the habit "close" or "kill" the window is closed, or the program killed, when the second
// table is done.
class User final : public QObject {
 public:
  explicit User(QString habit) : habit_(std::move(habit)) {
    connect(&timer_, &QTimer::timeout, this, &User::Look);
    timer_.start(1);
  }

 private:
  void Look() {
    if (auto* message = qobject_cast<QMessageBox*>(QApplication::activeModalWidget())) {
      timer_.stop();
      Print(message->text());
      QTimer::singleShot(0, window_, &QWidget::close);
      return message->accept();
    }
    if (window_ != nullptr || QApplication::topLevelWidgets().isEmpty()) return;
    window_ = QApplication::topLevelWidgets().first();
    auto* tables = window_->findChild<QProgressBar*>();
    connect(tables, &QProgressBar::valueChanged, this, [this, tables](int done) {
      Print(QString("%1 of %2").arg(done).arg(tables->maximum()));
      if (done == 2 && habit_ == "close") window_->close();
      if (done == 2 && habit_ == "kill") std::raise(SIGKILL);
    });
    // Not from here: what the click sets off may wait for this timer.
    QTimer::singleShot(0, window_->findChild<QAbstractButton*>(), &QAbstractButton::click);
  }

  const QString habit_;
  QTimer timer_;
  QWidget* window_ = nullptr;
};

}  // namespace

// Lets Qt put a user before ktdatacheck when QT_QPA_GENERIC_PLUGINS says "user" or "user:HABIT".
class UserPlugin final : public QGenericPlugin {
  Q_OBJECT
  Q_PLUGIN_METADATA(IID QGenericPluginFactoryInterface_iid FILE "user_testing.json")

 public:
  QObject* create(const QString&, const QString& habit) override { return new User(habit); }
};

#include "user_testing.moc"
