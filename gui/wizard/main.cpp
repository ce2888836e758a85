#include "apps/common/installation.h"
#include "gui/common/console_log.h"
#include "gui/common/numbers.h"
#include "gui/common/proxy_conf.h"
#include "gui/widgets/application.h"
#include "gui/widgets/message_boxes.h"
#include "gui/wizard/controller.h"

// The account wizard: it points the mail program's POP3 accounts at the proxy.
namespace Quellex {
namespace {

// Without the settings no account can be rewritten, and the last page says so.
WizardSettings readSettings(Messenger& user) try {
  const std::string folder = program_folder() + "conf/";
  QXProxyConf ProxyConf(user, readSiteSettings(folder + "site.conf").settings, QXProxyConf::Role::reader);
  ProxyConf.ConfigurationFile(folder + "quellex.conf");
  ProxyConf.Load();
  return {.listenPort = numberAsRead(ProxyConf.GetValue("listen_port")), .webHost = ProxyConf.webHost()};
} catch (const RaisedError& error) {
  LogError("Form_Load", error);
  user.tell({.text = error.what(), .kind = Notice::Kind::error});
  return {};
}

}  // namespace
}  // namespace Quellex

int main(int, char** arguments) {
  using namespace Quellex;
  int count = 1;  // it takes no arguments
  Application application(count, arguments, CWizardController::kTitle, "product");
  if (!application.requireDisplay()) return 1;
  MessageBoxes user;
  CWizardController controller(readSettings(user), user);
  QObject::connect(&controller.WizardHandle(), &QDialog::finished, &application, &QApplication::quit);
  return Application::exec();
}
