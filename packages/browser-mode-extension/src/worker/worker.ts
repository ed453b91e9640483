// The browser stops this worker when it is idle, and wakes it only for listeners that are added in its first run.
import type { StoreAgentUiState } from "@korvane/protocol";
import { askLanguage, followState } from "../browserServer.ts";
import { chrome, type MessageSender } from "../chrome.ts";
import { getRuntime } from "../getRuntime.ts";
import { type ExtensionMessage, sendMessage } from "../messages.ts";
import { oneAtATime } from "../oneAtATime.ts";
import { AgentOverlay } from "./AgentOverlay.ts";
import { acceptGrant } from "./grant.ts";
import { askPluginLogin, loginFormsAt, probeIntent } from "./pluginLogins.ts";
import { reportActiveTime, scheduleActiveTimeReports } from "./reportActiveTime.ts";
import { reportDownloads } from "./reportDownloads.ts";
import { reportTabs } from "./reportTabs.ts";
import { reportVisitedSites } from "./reportVisitedSites.ts";
import { takePasskeyStep } from "./takePasskeyStep.ts";

const { runtime, tabs, windows, alarms, sidePanel } = chrome;
const overlay = new AgentOverlay();
let state: StoreAgentUiState | null = null;
const tabsChanged = oneAtATime(reportTabs);
const attentionChanged = oneAtATime(reportActiveTime);

function browserChanged(): void {
  tabsChanged();
  attentionChanged();
}

const { onActivated, onAttached, onMoved, onUpdated, onRemoved } = tabs;
for (const event of [
  runtime.onStartup,
  windows.onFocusChanged,
  onActivated,
  onAttached,
  onMoved,
  onUpdated,
  onRemoved,
]) {
  event.addListener(browserChanged);
}
alarms.onAlarm.addListener(attentionChanged);
runtime.onMessage.addListener((message, sender, respond) => {
  answerMessage(message as ExtensionMessage, sender).then(respond, () => respond(undefined));
  return true;
});
Object.assign(globalThis, {
  __korvanePluginAutofillBootstrap__: acceptGrant,
  __korvanePluginAutofillProbeIntent__: probeIntent,
});
reportDownloads();
reportVisitedSites();
overlay.start();
void followState(takeState);
void scheduleActiveTimeReports();
void sidePanel.setPanelBehavior({ openPanelOnActionClick: true });

/** For the side panels, too. A browser keeps six connections to one address, and each window has a panel. */
function takeState(latest: StoreAgentUiState | null): void {
  state = latest;
  void sendMessage({ type: "state", state });
  overlay.setBusy(state?.mode === "busy");
}

async function answerMessage(message: ExtensionMessage, sender: MessageSender): Promise<unknown> {
  const { tab, origin } = sender;
  if (!tab) return message.type === "ask-state" ? state : undefined;
  switch (message.type) {
    case "passkey-step":
      return takePasskeyStep(message.step, tab.id, origin);
    case "ask-login-forms":
      return loginFormsAt(sender.url);
    case "plugin-login":
      return askPluginLogin(message.operation, message.intent, sender);
    case "ask-language":
      // A marketplace is to see the store's language only.
      return origin === (await getRuntime()).shellWebOrigin ? askLanguage() : undefined;
    case "ask-overlay":
      return overlay.label;
    case "ask-state":
    case "state":
    case "overlay":
    case "hold-proof":
    case "tabs-reported":
      return undefined;
  }
}
