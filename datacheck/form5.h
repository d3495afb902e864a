#pragma once

#include <QProgressBar>
#include <QPushButton>
#include <QWidget>
#include <memory>
#include <string>

namespace nx {

class DataCheck;

// The window: a button that starts the check of a folder, a bar for the tables that are done and
// one for the current table.
//
// When all tables are packed, or one can't be, a message says so; then the window closes, or stays
// as it is until the user closes it.
class TForm5 : public QWidget {
 public:
  explicit TForm5(std::string folder);
  ~TForm5() override;

  // True if a message told why a table or the folder can't be brought up to date.
  [[nodiscard]] bool Failed() const { return failed_; }

 private:
  void Button1Click();
  void Continue();

  const std::string folder_;
  QPushButton* const Button1;
  QProgressBar* const ProgressBar1;
  QProgressBar* const ProgressBar2;
  std::unique_ptr<DataCheck> check_;
  bool failed_ = false;
};

}  // namespace nx
