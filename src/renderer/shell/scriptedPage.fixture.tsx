/*
 * Sets up a page for tests without a main process or a network. `scriptPage` replaces the bridge
 * globals, `fetch`, the toasts and the reporter, then resets the shared stores, and hands the test
 * the means to answer calls and emit events. `beSignedIn` puts a finished sign-in straight into
 * the state, and `pass` moves fake time on. Cleanup is registered with the running test, so
 * `scriptPage` has to be called inside one.
 */
import type { AppContext } from "@korvane/protocol";
import { resolveServiceSettings, toPageSettings } from "@korvane/settings";
import { act } from "@testing-library/react";
import { type Mock, onTestFinished, vi } from "vitest";
import { ListenerSet } from "#shared/ListenerSet.ts";
import { pageReporter } from "../telemetry/pageReporter.ts";
import { toast } from "../ui-kit/feedback/toast.ts";
import { AccessContextResponse, toAccessContext } from "./access/AccessContext.ts";
import { IDLE_ACCESS } from "./access/AccessSyncState.ts";
import { useChatEnvironmentStore } from "./chat-environment/useChatEnvironmentStore.ts";
import { useSwitchRequestStore } from "./companies/companySwitch.ts";
import { setCurrentAccessToken, setCurrentCompanyId } from "./http/heldSession.ts";
import { queryClient } from "./operations/queryClient.ts";
import { useSignInStore } from "./sign-in/signInFlow.ts";
import { quietSlots } from "./slots/quietSlots.fixture.ts";
import { useShellSlots } from "./slots/shellSlots.ts";
import { useAppStateStore } from "./state/useAppStateStore.ts";
import { useCompanySwitchStore } from "./state/useCompanySwitchStore.ts";

export const ACME = { accountId: "a1", companyId: "c1" };
export const BETA = { accountId: "a1", companyId: "c2" };
export const CONSOLE = "http://console.localhost:18700";

const BRIDGE_OBJECTS = [
  "authAPI",
  "agentAPI",
  "systemAPI",
  "desktopAPI",
  "dataTransferAPI",
  "browserModeAPI",
  "favoritesAPI",
  "updateAPI",
  "dashboardTreeAPI",
  "dashboardInstallAPI",
];
/**
 * Names that lead to a nested group instead of a function; a new group on the bridge must be added
 * here, or it becomes a mock function.
 */
const BRIDGE_GROUPS = ["inboxNotifications", "chat", "shell"];

/**
 * A fresh page with a scripted bridge and network. A bridge function is named by its last name and never answers
 * until the test says how. Toasts and reports are recorded.
 */
export function scriptPage() {
  const functions = new Map<string, Mock>();
  const events = new Map<string, ListenerSet<[unknown]>>();
  const listenersOf = (name: string) => remembered(events, name, () => new ListenerSet<[unknown]>());
  // Names that start with "on" become subscriptions that `emit` can reach. Others return a promise
  // that stays pending, so a test sees the waiting state until it sets an answer.
  const bridge = (name: string): Mock =>
    remembered(functions, name, () =>
      name.startsWith("on") ? vi.fn((listener) => listenersOf(name).add(listener)) : vi.fn(() => new Promise(() => {})),
    );
  // One proxy stands for every bridge object and group. `window.authAPI.logout` and
  // `bridge("logout")` are therefore the same mock, and two functions with the same last name on
  // different objects share one too.
  const object: object = new Proxy(
    {},
    { get: (_, name: string) => (BRIDGE_GROUPS.includes(name) ? object : bridge(name)) },
  );
  for (const name of BRIDGE_OBJECTS) vi.stubGlobal(name, object);
  // These two answer at once with plain values instead of a pending promise.
  bridge("getTransportState").mockReturnValue({ status: "waiting", contextLifecycleGeneration: -1 });
  bridge("getPortHealth").mockReturnValue({ connected: true });

  // Whatever the URL, the answer is an access answer for the company in the request header: a
  // request for "c2" gets `workspaceId` "c2" and the name "Company c2".
  const fetch = vi.fn(async (_url: string, { headers }: RequestInit) =>
    Response.json(accessAnswer(new Headers(headers).get("x-korvane-company-id") ?? "")),
  );
  vi.stubGlobal("fetch", fetch);
  const toasts: unknown[] = [];
  for (const variant of ["error", "warning", "success"] as const) {
    vi.spyOn(toast, variant).mockImplementation((request) => {
      // Only the title is kept, so tests compare titles and not descriptions. The returned dismiss
      // does nothing, and a dismissed toast stays in the list.
      toasts.push(typeof request === "string" ? request : request.title);
      return () => {};
    });
  }
  for (const level of ["info", "warn"] as const) vi.spyOn(console, level).mockImplementation(() => {});
  const report = vi.spyOn(pageReporter, "report").mockReturnValue("event-id");
  resetPage();

  return {
    bridge,
    fetch,
    toasts,
    // Takes the second argument of each report call, read afresh each time it is called.
    reports: () => report.mock.calls.map(([, failure]) => failure),
    // The async `act` lets React apply the updates that the listeners cause before the test goes
    // on.
    emit: (name: string, payload?: unknown) => act(async () => listenersOf(name).emit(payload)),
  };
}

/**
 * `fields` is spread last, so a test can replace any default, such as `roles`, but only whole
 * top-level values.
 */
export function accessAnswer(companyId: string, fields: object = {}) {
  return {
    accountId: "a1",
    workspaceId: companyId,
    memberId: "m1",
    account: { id: "a1", status: "active", email: "ann@example.com", phone: null },
    member: { id: "m1", status: "active", displayName: "Ann Lee", avatarUrl: null },
    workspace: { id: companyId, name: `Company ${companyId}`, status: "active", ownerMemberId: null },
    roles: [],
    resourceCodes: [],
    menuTree: [],
    ...fields,
  };
}

/** As if the runtime had seen this sign-in through. */
export function beSignedIn(scope: AppContext, accessFields?: object): void {
  // Uses the same parser and conversion as the app's access module. If `accessFields` doesn't
  // parse, this throws before any state is changed.
  const context = toAccessContext(AccessContextResponse.parse(accessAnswer(scope.companyId, accessFields)), "desktop");
  setCurrentAccessToken("token-1");
  setCurrentCompanyId(scope.companyId);
  useAppStateStore.getState().setSession({ authenticated: true, ...scope });
  useAppStateStore.getState().setAccess({ ...IDLE_ACCESS, status: "ready", context });
}

/** With fake timers: lets that much time pass, and all that it sets off. */
export async function pass(ms = 0): Promise<void> {
  // Even 0 ms is useful: it runs timers already due and lets pending promise callbacks finish.
  await act(() => vi.advanceTimersByTimeAsync(ms));
}

/**
 * Stores, query cache and local storage are module-wide or page-wide, so what one test leaves
 * would otherwise reach the next.
 */
function resetPage(): void {
  useAppStateStore.setState(useAppStateStore.getInitialState(), true);
  useCompanySwitchStore.getState().reset();
  useSwitchRequestStore.setState({ status: "none" }, true);
  useSignInStore.setState({ kind: "idle" }, true);
  useChatEnvironmentStore.setState(useChatEnvironmentStore.getInitialState());
  useShellSlots.setState(quietSlots, true);
  queryClient.clear();
  localStorage.clear();

  const settings = resolveServiceSettings({ env: {}, stored: {}, isPackaged: false, localServicesDir: "" });
  const block = Object.assign(document.createElement("script"), { id: "settings", type: "application/json" });
  block.textContent = JSON.stringify(toPageSettings(settings));
  document.head.append(block);
  // Undoes the setup when the test ends, also after a failure. Without the removal, the next test
  // would add a second block with the same id.
  onTestFinished(() => {
    block.remove();
    vi.useRealTimers();
    vi.restoreAllMocks();
    vi.unstubAllGlobals();
  });
}

/**
 * The first request for a key creates the value and later ones get the same. So a test may fetch a
 * mock before or after the code under test has used it.
 */
function remembered<Value>(values: Map<string, Value>, key: string, create: () => Value): Value {
  const value = values.get(key) ?? create();
  values.set(key, value);
  return value;
}
