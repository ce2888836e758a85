/*
 * Links the settings form, the proxy and the background worker to the signals that the windows
 * follow. The proxy's state is polled by a timer and again after a job. Starting, stopping and
 * scanning go through controlProxy, which runs one job at a time. Starting and scanning save the
 * settings first and end there if the form is refused.
 */
#include "gui/admin/session.h"

#include "gui/admin/model/daemon_client.h"
#include "gui/admin/model/folder_scan.h"
#include "gui/common/console_log.h"
#include "platform/host_name.h"

namespace Quellex::admin {

Session::Session() {
  form.changed = [this] { emit formChanged(); };
  form.refused = [this](SettingsForm::Field field) { emit fieldRefused(field); };
  connect(&proxyWatch_, &QTimer::timeout, this, &Session::watchProxy);
  proxyWatch_.start(std::chrono::seconds(2));
  watchProxy();
}

void Session::watchProxy() {
  const std::string_view now = ProxyControl(boxes).ServiceStateText();
  // Signals only a change of the text. proxyState_ keeps a view and no copy, so the state texts
  // have to outlive the session.
  if (std::exchange(proxyState_, now) != now) emit proxyChanged();
}

void Session::controlProxy(ProxyWork work, std::function<void(bool)> done) {
  // A request made during a job is dropped, and its done is never called. A scan asked for during
  // a restart, for example, saves the settings but does not start.
  if (std::exchange(proxyBusy_, true)) return;
  emit proxyChanged();
  worker.run(
      [this, work = std::move(work)](const std::stop_token& stop) { return work(ProxyControl(boxes), stop); },
      this,
      [this, done = std::move(done)](bool succeeded) {
        proxyBusy_ = false;
        watchProxy();
        // Needed beside watchProxy(), which is silent when the state is the same as before: the
        // windows must still learn that the proxy is no longer busy.
        emit proxyChanged();
        done(succeeded);
      });
}

bool Session::saveSettings() {
  if (!form.SaveFormFields()) return false;
  worker.run([](std::stop_token stop) { DaemonClient(kDaemonPatience, std::move(stop)).passSettingsOn(); });
  return true;
}

void Session::ProxyStart(ListRow::Tells afterwards) {
  WriteLog("Starting Proxy ...");
  if (!saveSettings()) return WriteLog("Proxy Start End");
  controlProxy(&ProxyControl::RestartProxy, [this, afterwards](bool) {
    tell(afterwards);
    WriteLog("Proxy Start End");
  });
}

void Session::stopProxy() {
  WriteLog("Stopping Proxy ...");
  controlProxy(&ProxyControl::StopProxy, [this](bool stopped) {
    if (stopped)
      boxes.tell(
          {.text = "The Tolvane Anti-Spam service has been stopped.", .kind = Notice::Kind::information});
    WriteLog("Proxy Stop End");
  });
}

void Session::restartProxy() {
  controlProxy(&ProxyControl::RestartProxy, [](bool) {});
}

void Session::scanNow() {
  // Asked before saving, for afterwards the form has no changes left to tell of.
  const bool changed = form.SettingsChanged();
  if (!saveSettings()) return;
  controlProxy(
      [changed](const ProxyControl& proxy, const std::stop_token& stop) {
        // Restarts the proxy if the settings changed or if it is not running; otherwise the scan
        // can start at once.
        return (!changed && proxy.running()) || proxy.RestartProxy(stop);
      },
      [this](bool) { startScan(state, "-show"); });
}

void Session::tell(ListRow::Tells whom) {
  if (whom != ListRow::Tells::nobody) worker.run([whom](const std::stop_token&) { tellOthers(whom); });
}

void Session::open(const std::string& what) {
  if (!ShellOpen(what)) LogError("ShellOpen", RaisedError::ofFile(what));
}

bool Session::hasWebHost() {
  if (!platform::isInvalidHost(state.ProxyConf.webHost())) return true;
  boxes.tell({.text = "Nobody has named a web server for this installation yet. It is the line web_host in "
                      "conf/site.conf.",
              .kind = Notice::Kind::information});
  return false;
}

}  // namespace Quellex::admin
