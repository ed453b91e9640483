/*
 * Runs the plugin actions against a simulated agent and checks the plugin states they set, the
 * chats they open and the toasts they show. `pageWith` holds the states and records each request.
 * A test usually starts an action, takes the pending message as the assistant would, and then
 * reports session statuses with `tell`. The first report carries the message's request id and so
 * ties the session to the flow; later ones are matched by session id.
 */
import { beforeEach, describe, expect, test, vi } from "vitest";
import { pendingInputOf, type QueuedMessage } from "../../../chat/openers/PendingInput.ts";
import { queryClient } from "../../../shell/operations/queryClient.ts";
import { ACME, BETA, beSignedIn, scriptPage } from "../../../shell/scriptedPage.fixture.tsx";
import { useAssistantPanelStore } from "../../../workbench/assistant/useAssistantPanelStore.ts";
import { pluginQueryKeys } from "../service/pluginQueryKeys.ts";
import { makePlugin } from "../service/pluginRecords.fixture.ts";
import { usePluginInstallFlowStore } from "../service/usePluginInstallFlowStore.ts";
import {
  cancelPluginInstall,
  installPlugin,
  openPluginAuthorizationSession,
  reauthorizePlugin,
  resumeAuthorization,
  uninstallPlugin,
  updatePlugin,
} from "./pluginActions.ts";

const panel = useAssistantPanelStore.getState;
/**
 * Read afresh on each call, because a saved snapshot wouldn't show later changes.
 */
const flows = () => usePluginInstallFlowStore.getState().flows;
const PROFILE = { userName: "Ann", email: "", avatarUrl: "" };

// A pending message or a flow left by one test would otherwise be picked up by the next.
beforeEach(() => {
  useAssistantPanelStore.setState(useAssistantPanelStore.getInitialState());
  usePluginInstallFlowStore.getState().reset();
});

/** A page whose agent keeps the plugins' states. */
function pageWith(states: Record<string, string> = {}) {
  const page = scriptPage();
  beSignedIn(ACME);
  // Keyed by resource and action. They are functions, so the list reflects the states at the time
  // of the call, and a test can replace one midway.
  const answers: Record<string, (params: { name: string; state: string }) => unknown> = {
    "plugin.list": () => Object.entries(states).map(([name, state]) => makePlugin({ name, state })),
    "plugin.state": ({ name, state }) => {
      // Writes into the object that the test holds, so `states.lark` is the last state the flow
      // asked for.
      states[name] = state;
    },
    "plugin.installPreflight": () => ({ outcome: "requires_agent_chat" }),
    "skill.get": ({ name }) => ({
      name,
      description: "",
      source: "Korvane",
      skillPath: "/",
      content: "",
      fileTree: [],
    }),
  };
  const asked: string[] = [];
  page.bridge("control").mockImplementation(async ({ resource, action, params }) => {
    // Recorded before the answer is awaited, so requests that fail or are still pending count as
    // well. Only the action is kept, without its resource.
    asked.push(action);
    // Actions without an entry, such as `stop`, succeed with no data.
    return { ok: true, data: await answers[`${resource}.${action}`]?.(params) };
  });
  return {
    ...page,
    states,
    answers,
    asked,
    /** As the assistant does when it sends. */
    takeMessage(): QueuedMessage {
      const message = pendingInputOf(panel()) as QueuedMessage;
      // Marked before the panel lets go of it, so whoever notices the empty panel can already see
      // that the message was taken.
      message.isTaken = true;
      panel().consumePendingInput();
      return message;
    },
    // The default id matches no message, which makes later events depend on the session id alone.
    tell: (sessionId: string, sessionStatus: string, requestId = "another") =>
      page.emit("onEvent", { requestId, sessionId, sessionStatus }),
  };
}

/**
 * Rollbacks go on after `tell` has returned, so their outcome has to be polled for.
 */
const settled = (check: () => void) => vi.waitFor(check, 10_000);

test("an update is asked for in a new chat, and followed beyond the answer to the agent's question", async () => {
  const { states, takeMessage, tell } = pageWith({ lark: "update_failed" });
  await updatePlugin("lark", "update_failed");
  const { payload, requestId } = takeMessage();
  expect(payload).toMatchObject({
    text: "/feishu-cli-setup-crossplatform Update the Lark plugin to the latest version",
    sessionMode: "plugin_install",
  });
  await tell("s1", "waiting", requestId);
  expect([states.lark, flows().lark?.sessionId]).toEqual(["updating", "s1"]);
  // A failure in a session that isn't the flow's own must leave the flow at "waiting".
  await tell("s2", "failed");
  expect(flows().lark?.sessionStatus).toBe("waiting");
  // Sent with the default request id: the flow still follows "s1" and restores "update_failed",
  // the state it started from.
  await tell("s1", "interrupted");
  await settled(() => expect([states.lark, flows().lark]).toEqual(["update_failed", undefined]));
});

// Only a plugin still at "installing" is put back to "not_installed". Once the agent has moved it
// on to "install_failed" or "pending_auth", that state stands.
test.each([
  ["installing", "not_installed"],
  ["install_failed", "install_failed"],
  ["pending_auth", "pending_auth"],
])("when the chat fails at %s, the plugin is %s", async (reached, then) => {
  const { states, takeMessage, tell } = pageWith({ lark: "not_installed" });
  // An unknown starting state is no obstacle, and isn't what the rollback restores.
  await installPlugin("lark", "something new");
  states.lark = reached;
  await tell("s1", "failed", takeMessage().requestId);
  await settled(() => expect([states.lark, flows().lark]).toEqual([then, undefined]));
});

test("a chat that can't be opened leaves the update to be started again", async () => {
  const { states, toasts } = pageWith({ lark: "installed" });
  await updatePlugin("lark", "installed");
  expect(states.lark).toBe("updating");
  // The message hasn't been taken yet, so choosing another session means that the new chat never
  // opens. The flow treats this as a failure: it restores the state and shows a toast.
  panel().selectSession("other");
  await settled(() => expect([states.lark, flows().lark]).toEqual(["installed", undefined]));
  expect(toasts).toEqual(["Something went wrong"]);
});

test.each([cancelPluginInstall, uninstallPlugin])("%o stops the chat, and nothing is rolled back", async (remove) => {
  const { states, asked, takeMessage, tell } = pageWith({ lark: "installed" });
  await reauthorizePlugin("lark", "installed");
  const { requestId } = takeMessage();
  await tell("s1", "waiting", requestId);
  // Emptied so that `asked[0]` is the first thing the removal does, which must be to stop the
  // chat.
  asked.length = 0;
  // Not awaited yet, so that the chat's end can arrive while the removal is under way.
  const removal = remove("lark");
  await tell("s1", "interrupted", requestId);
  await removal;
  expect([states.lark, flows().lark, asked[0]]).toEqual(["not_installed", undefined, "stop"]);
  // A rollback reads the list first, so the absence of `list` shows that none was started by the
  // interruption.
  expect(asked).not.toContain("list");
});

test("what the user goes on with in a chat that is through isn't stopped by an uninstall", async () => {
  const { asked, takeMessage, tell } = pageWith({ lark: "installed" });
  await updatePlugin("lark", "installed");
  // A completed chat no longer belongs to the flow's work, so the uninstall leaves it alone.
  await tell("s1", "completed", takeMessage().requestId);
  await uninstallPlugin("lark");
  expect(asked).not.toContain("stop");
});

test("cancelled before the assistant has sent it, the message never goes out", async () => {
  const { toasts } = pageWith();
  await installPlugin("lark", "not_installed");
  await cancelPluginInstall("lark");
  // Unlike a chat that can't be opened, a cancellation by the user shows no toast.
  expect([panel().pendingInput, toasts]).toEqual([null, []]);
});

test("two plugins are set up at once, and each leads back to its own chat", async () => {
  const { states, takeMessage, tell } = pageWith({ lark: "not_installed", dingtalk: "not_installed" });
  await installPlugin("lark", "not_installed");
  // Taken before the second install starts, as the panel's pending input is a single slot.
  await tell("s1", "waiting", takeMessage().requestId);
  await installPlugin("dingtalk", "not_installed");
  await tell("s2", "in_progress", takeMessage().requestId);
  // Rolls back only "dingtalk"; "lark" stays at "installing" and still leads to "s1".
  await tell("s2", "failed");
  await settled(() => expect([states.dingtalk, flows().dingtalk]).toEqual(["not_installed", undefined]));
  openPluginAuthorizationSession("lark");
  expect([states.lark, panel().selectedSessionId]).toEqual(["installing", "s1"]);
});

// A waiting chat is reopened, so "pending_auth" is set only once, by the first authorization. An
// interrupted one is replaced by a new chat, with no session selected yet, and the state is set a
// second time.
test.each([
  ["waiting", "s1", ["pending_auth"]],
  ["interrupted", null, ["pending_auth", "pending_auth"]],
])("after a restart, an authorization whose chat is %s goes on in %s", async (status, sessionId, statesSet) => {
  const { answers, takeMessage, tell, bridge } = pageWith({ lark: "installed" });
  const set: string[] = [];
  // Records the states in order instead of keeping only the last one.
  answers["plugin.state"] = ({ state }) => void set.push(state);
  await reauthorizePlugin("lark", "installed");
  await tell("s1", "waiting", takeMessage().requestId);
  // Stands in for the restart: the flow is gone from the store, so resuming has to find the
  // session by other means.
  usePluginInstallFlowStore.getState().reset();
  panel().selectSession("other");
  bridge("getSessionDetail").mockResolvedValue({ sessionId: "s1", status, archived: false });
  await resumeAuthorization("lark", "pending_auth");
  expect([panel().selectedSessionId, set]).toEqual([sessionId, statesSet]);
});

test("a second click on Install opens no second chat", async () => {
  const { asked } = pageWith({ lark: "not_installed" });
  // Both calls start before either has had an answer, so a guard that waited for the new state
  // would let the second through.
  await Promise.all([installPlugin("lark", "not_installed"), installPlugin("lark", "not_installed")]);
  expect([asked.filter((action) => action === "state"), panel().newSessionKey]).toEqual([["state"], 1]);
});

describe("nothing is left to do", () => {
  test("when another company's authorization will do", async () => {
    const { answers, asked } = pageWith();
    // With this outcome the install ends after the preflight: no chat is opened, and the returned
    // profile goes straight into the query cache.
    answers["plugin.installPreflight"] = () => ({ outcome: "reuse_account_skill", profile: PROFILE });
    await installPlugin("lark", "not_installed");
    expect([asked, panel().pendingInput]).toEqual([["installPreflight"], null]);
    expect(queryClient.getQueryData(pluginQueryKeys.userProfile("a1", "c1", "lark"))).toEqual(PROFILE);
  });

  // An unsupported plugin and a missing skill get messages of their own; for any other failure the
  // error's own text is shown.
  test.each([
    ["gmail", "OTHER", 'Unsupported plugin install flow: "gmail"'],
    ["lark", "NOT_FOUND", "The plugin setup skill is still syncing. Please try again shortly."],
    ["lark", "TIMEOUT", "No answer"],
  ])("for %s, when its skill answers %s", async (name, code, toast) => {
    const { answers, toasts, asked } = pageWith();
    answers["skill.get"] = () => Promise.reject(Object.assign(new Error("No answer"), { code }));
    await installPlugin(name, "not_installed");
    // The skill is read before the state is set, so a failure here leaves no state to roll back
    // and no flow behind.
    expect([toasts, asked.includes("state"), flows()]).toEqual([[toast], false, {}]);
  });
});

// Each row names the request during which the company changes; it must also be the last one made.
test.each([
  [installPlugin, "installPreflight"],
  [installPlugin, "get"],
  [installPlugin, "state"],
  [reauthorizePlugin, "get"],
  [uninstallPlugin, "setEnabled"],
  [cancelPluginInstall, "state"],
])("after a change of company %o does nothing beyond %s", async (act, last) => {
  const { bridge, asked, toasts } = pageWith({ lark: "not_installed" });
  const answer = bridge("control").getMockImplementation();
  bridge("control").mockImplementation(async (request) => {
    // Switches before the answer comes back, so the action finds its company no longer current as
    // soon as its wait ends.
    if (request.action === last) beSignedIn(BETA);
    return answer?.(request);
  });
  await act("lark", "installed");
  expect([asked.at(-1), panel().pendingInput, toasts]).toEqual([last, null, []]);
});

test("a rollback that a change of company overtakes restores nothing", async () => {
  const { states, answers, asked } = pageWith({ lark: "installed" });
  await updatePlugin("lark", "installed");
  // The change happens while the rollback is reading the list. Although the plugin is still
  // "updating", which would normally be undone, no state may be set for it now.
  answers["plugin.list"] = () => {
    beSignedIn(BETA);
    return [makePlugin({ state: "updating" })];
  };
  panel().selectSession("other");
  await settled(() => expect(asked.at(-1)).toBe("list"));
  // Gives a wrongly continued rollback time to make its next request before the final check.
  await new Promise(process.nextTick);
  expect([asked.at(-1), states.lark]).toEqual(["list", "updating"]);
});
