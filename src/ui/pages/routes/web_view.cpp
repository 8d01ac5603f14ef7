#include "ui/pages/routes/web_view.h"

#include <dlfcn.h>

#include <webkit/webkit.h>

#include "platform_utils.h"
#include "ui/kit/exceptions.h"

namespace ui::web_view {
namespace {

// What is needed of the library, under its own names.
struct Library {
  void* handle = dlopen("libwebkitgtk-6.0.so.4", RTLD_NOW);  // for good: it registers types
  bool complete = handle != nullptr;

  void* find(const char* name) {
    void* found = handle ? dlsym(handle, name) : nullptr;
    complete = complete && found;
    return found;
  }

#define FUNCTION(name) decltype(&::name) name = reinterpret_cast<decltype(&::name)>(find(#name))
  FUNCTION(webkit_navigation_action_get_request);
  FUNCTION(webkit_navigation_action_is_user_gesture);
  FUNCTION(webkit_navigation_policy_decision_get_navigation_action);
  FUNCTION(webkit_network_session_new_ephemeral);
  FUNCTION(webkit_policy_decision_ignore);
  FUNCTION(webkit_settings_set_user_agent_with_application_details);
  FUNCTION(webkit_uri_request_get_uri);
  FUNCTION(webkit_web_view_get_settings);
  FUNCTION(webkit_web_view_get_type);
  FUNCTION(webkit_web_view_load_html);
  FUNCTION(webkit_web_view_terminate_web_process);
#undef FUNCTION
};

const Library& library() {
  static const Library loaded;
  return loaded;
}

// The view has no way back, so a link that somebody follows opens in the desktop's browser.
gboolean decide(WebKitWebView*, WebKitPolicyDecision* decision, WebKitPolicyDecisionType type, gpointer) {
  if (type != WEBKIT_POLICY_DECISION_TYPE_NAVIGATION_ACTION) return false;
  const Library& webkit = library();
  auto* action = webkit.webkit_navigation_policy_decision_get_navigation_action(
      reinterpret_cast<WebKitNavigationPolicyDecision*>(decision));
  const std::string address = webkit.webkit_uri_request_get_uri(webkit.webkit_navigation_action_get_request(action));
  if (address.starts_with("about:blank")) return false;
  webkit.webkit_policy_decision_ignore(decision);
  if (address.starts_with("https://") && webkit.webkit_navigation_action_is_user_gesture(action))
    static_cast<void>(platform_utils::open_link(address));
  return true;
}

// The two programs that the library needs for it, one inside the other, with the namespaces that it asks for.
bool sandbox_starts() {
  gchar* output = nullptr;
  int status = 0;
  const bool ran = g_spawn_command_line_sync(
      "bwrap --unshare-uts --unshare-pid --unshare-net --unshare-ipc --ro-bind / / --proc /proc --dev /dev "
      "xdg-dbus-proxy --version",
      &output, nullptr, &status, nullptr);
  g_free(output);
  return ran && g_spawn_check_wait_status(status, nullptr);
}

}  // namespace

base::Result<> prepare() {
  if (!sandbox_starts()) return base::fail("Die Sandbox lässt sich nicht starten.");
  if (!library().complete) return base::fail("WebKitGTK ist nicht installiert.");
  return {};
}

WebView::~WebView() {
  if (!view_) return;
  g_signal_handlers_disconnect_by_data(view_, this);
  // It would otherwise stay until the program ends, with the patients of somebody who has logged out.
  library().webkit_web_view_terminate_web_process(reinterpret_cast<WebKitWebView*>(view_));
  g_object_unref(view_);
}

void WebView::show_html(const std::string& html) {
  if (!view_) create_webview();
  // The first page starts a process. That and a new view together would hold the window too long.
  const auto load = [this, html] {
    library().webkit_web_view_load_html(reinterpret_cast<WebKitWebView*>(view_), html.c_str(), nullptr);
  };
  Glib::signal_idle().connect_once(sigc::track_object(load, *this));
}

// This version of the library always runs pages in its sandbox.
void WebView::create_webview() {
  const Library& webkit = library();
  // Nothing of where patients live is kept on the disk.
  static WebKitNetworkSession* const session = webkit.webkit_network_session_new_ephemeral();
  view_ = GTK_WIDGET(g_object_ref_sink(g_object_new(webkit.webkit_web_view_get_type(), "network-session", session,
                                                    "hexpand", TRUE, "vexpand", TRUE, nullptr)));
  gtk_box_append(gobj(), view_);
  // Tile servers ask programs to name themselves.
  webkit.webkit_settings_set_user_agent_with_application_details(
      webkit.webkit_web_view_get_settings(reinterpret_cast<WebKitWebView*>(view_)), "Kestrowandelin", "0.1");
  const auto ended = +[](WebKitWebView*, WebKitWebProcessTerminationReason, WebView* self) {
    exceptions::watch_over([self] { self->failed_.emit(); });
  };
  g_signal_connect(view_, "web-process-terminated", G_CALLBACK(ended), this);
  g_signal_connect(view_, "decide-policy", G_CALLBACK(decide), nullptr);
  // Its menu offers to reload, which would leave a page without an address blank.
  const auto no_menu =
      +[](WebKitWebView*, WebKitContextMenu*, WebKitHitTestResult*, gpointer) -> gboolean { return true; };
  g_signal_connect(view_, "context-menu", G_CALLBACK(no_menu), nullptr);
}

}  // namespace ui::web_view
