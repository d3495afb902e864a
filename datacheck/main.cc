// ktdatacheck brings the tables of the folder "data", beside the program itself, up to date.

#include <QApplication>
#include <csignal>

#include "datacheck/form5.h"
#include "engine/base/process_settings.h"

int main(int argc, char** argv) {
  // A write beyond the limit of `ulimit -f` fails, in place of ending the program.
  std::signal(SIGXFSZ, SIG_IGN);
  // Older programs still read these tables, so they are written in a form that those understand.
  nx::SetProcessSettings({.newest_dictionary = 3});
  QApplication application(argc, argv);
  nx::TForm5 form((QApplication::applicationDirPath() + "/data").toStdString());
  form.show();
  const int status = QApplication::exec();
  return form.Failed() ? 1 : status;
}
