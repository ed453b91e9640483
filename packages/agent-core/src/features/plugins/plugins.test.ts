/*
 * Drives the setup of the Lark and DingTalk plugins from outside, through control calls and chats
 * with a test agent, and checks the resulting states, events, skills and files. Tests start from
 * `larkPage`, or from `withOldLark` when they need an older version already connected. The page's
 * helpers share the current window, the home folder and a count of events already seen. A setup
 * goes in a fixed order: ask for a state, run the setup request as a chat, answer the
 * authorization question, then read the last words and the record. Restarts are played by killing
 * the agent and opening another page on the same home.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import type { ControlActionOf, PluginState, WaitingAnswer } from "@korvane/protocol";
import { describe, expect, test } from "vitest";
import { textOf } from "../../ground/model/messageText.ts";
import type { ModelChunk } from "../../ground/model/TurnModel.ts";
import { call } from "../../scripted/Scene.ts";
import { ScriptedModel } from "../../scripted/ScriptedModel.ts";
import { pluginSetupRequest, type TestAgentOptions, type TurnModel } from "../../testing/index.ts";
import { companyFolderIn, modelCalling, signedInAgent } from "../../testing/testAgent.fixture.ts";

/**
 * Five steps up from this folder is the repository root, so moving the test to another depth
 * breaks the path.
 */
const runtimeRoot = fileURLToPath(new URL("../../../../../resources/workspace-runtime", import.meta.url));
const SKILL = "feishu-cli-setup-crossplatform";
const lark = { name: "lark" };
const ANN = { userName: "Ann Lee", email: "ann@example.com", avatarUrl: "" };
const DECLINE = [{ cardId: "authorization", selectedOptionIds: ["decline"], freeText: null, actionId: null }];
/**
 * Picks no option at all, unlike `DECLINE`. A first authorization fails on both, but a connected
 * plugin that is skipped keeps its earlier authorization.
 */
const SKIP = [{ cardId: "authorization", selectedOptionIds: null, freeText: null, actionId: null }];
const YEAR_MS = 365 * 86_400_000;

/** An agent, and what Lark's page does with it. */
async function larkPage(options: Partial<TestAgentOptions> = {}) {
  // The options come last, so a test can replace any default, such as the home, the model or the
  // clock. `failNextInstall` sends this same token.
  const signedIn = await signedInAgent({ runtimeRoot, faults: "1", bearerToken: "secret", ...options });
  const { agent, home } = signedIn;
  // Counts the events that `newEvents` has already returned. It belongs to one page, so a page
  // opened after a restart starts again at zero with its own agent's messages.
  let eventsSeen = 0;
  // The helpers refer to `page` and not to `this`, so they can be taken out of it by
  // destructuring, and they follow `switchTo` when it replaces `page.window`.
  const page = {
    ...signedIn,
    // An empty name gives the plugin's folder itself, and a name with `../` climbs out of it.
    // `switchTo` doesn't change which folder this is.
    file: (name: string) => join(companyFolderIn(home), "plugins", "lark", name),
    // Gives back the data or the error, whichever came, so that a test can compare a refusal as
    // simply as a success.
    async ask(action: Exclude<ControlActionOf<"plugin">, "list" | "state" | "setEnabled">) {
      const result = await page.window.control("plugin", action, lark);
      return result.ok ? result.data : result.error;
    },
    // Relies on Lark being the first plugin in the list.
    async record() {
      const list = await page.window.control("plugin", "list", {});
      return list.ok ? list.data[0] : undefined;
    },
    async skills() {
      const list = await page.window.control("skill", "list", { scope: "plugin:lark" });
      return list.ok && list.data.map(({ name, enabled }) => `${name} ${enabled ? "on" : "off"}`);
    },
    setState: (state: PluginState) => page.window.control("plugin", "state", { ...lark, state }),
    // Returns at the run's first outcome, which is the authorization question if the setup gets
    // that far.
    async begin(state: PluginState) {
      await page.setState(state);
      return page.window.run(null, pluginSetupRequest(SKILL, "Install the Lark plugin"));
    },
    /** Resolves with the agent's last words. */
    async flow(state: PluginState, answers?: WaitingAnswer[]) {
      // A setup that fails early never asks, so an answer is sent only to a real question.
      // Left-out answers fall back to the window's own, which the tests see connecting the plugin.
      const asked = await page.begin(state);
      if (asked.event.type === "WAITING_REQUESTED") await page.window.answer(asked, answers);
      return page.lastWords(asked.sessionId);
    },
    lastWords: async (sessionId: string) => textOf((await page.window.snapshot(sessionId)).messages.at(-1)),
    /** Those since the last look. */
    newEvents() {
      const events = agent.messages.all.flatMap((message) =>
        "event" in message && message.event === "supervisor.plugin-event" ? message.payload.event : [],
      );
      // With 2 events seen and 5 there now, this returns the last 3, and the next look starts
      // after them.
      const fresh = events.slice(eventsSeen);
      eventsSeen = events.length;
      // A state change appears as its new state and other events as their type, so one list can
      // read `updating`, `plugin.updated`.
      return fresh.map(({ type, state }) => (type === "plugin.state_changed" ? state : type));
    },
    // One call spoils one install: where a test runs two setups after it, the second goes through.
    async failNextInstall() {
      const body = JSON.stringify({ plugin: "lark", fail: true });
      const headers = { authorization: "Bearer secret" };
      await fetch(`${await agent.whenReady()}/test/fault`, { method: "POST", headers, body });
    },
    // Later helpers act for the new company, while the agent and its message list stay, so the
    // count of seen events remains right.
    async switchTo(companyId: string) {
      page.window = await agent.signIn({ accountId: "account-1", companyId });
    },
  };
  return page;
}

/**
 * Connects Lark for real and then rewrites its `plugin.json`, so the plugin is authorized and
 * working but reports 0.9.10 and a single skill, which leaves an update to 1.0.0 open.
 */
async function withOldLark(options?: Partial<TestAgentOptions>) {
  const page = await larkPage(options);
  await page.flow("installing");
  writeFileSync(page.file("plugin.json"), JSON.stringify({ version: "0.9.10", skills: ["lark-doc"] }));
  // Drops the events of this first install, so that the test's next look holds only its own.
  page.newEvents();
  return page;
}

/** Starts the setup, and then makes the calls that `next` derives from its question, one in each answer. */
function modelGoingOn(next: (question: { cards: object[] }) => ModelChunk[]): TurnModel {
  const model: TurnModel = new ScriptedModel(async () => {});
  // Decides each answer from the messages alone, so no separate count of answers has to be kept.
  model.respond = async function* ({ messages }) {
    const results = messages.flatMap(({ parts }) => parts.filter((part) => part.type === "tool-result"));
    if (!results[0]) yield call("plugin_setup", { plugin: "lark", step: "start" });
    else yield* next(JSON.parse(results[0].displayContent ?? "").question).slice(results.length - 1, results.length);
  };
  return model;
}

test("Lark is installed, authorized after a restart, switched off and uninstalled", async () => {
  const first = await larkPage();
  expect(await first.record()).toMatchObject({ state: "not_installed", enabled: false, cliVersion: "", updateTime: 0 });
  // No authorization exists yet that could be reused, so the install has to go through a chat.
  expect(await first.ask("installPreflight")).toEqual({ outcome: "requires_agent_chat" });
  const asked = await first.begin("installing");
  expect(first.newEvents()).toEqual(["installing", "pending_auth"]);
  expect(await first.record()).toMatchObject({ state: "pending_auth", enabled: true, cliVersion: "1.0.0" });
  // The plugin already counts as enabled, but its skills stay off until it is authorized.
  expect(await first.skills()).toEqual(["lark-doc off", "lark-meeting off", "lark-message off"]);
  expect(await first.ask("checkHealth")).toMatchObject({ healthy: false, cliOk: true });
  // The agent dies with the question still open. The next page uses the same home and answers that
  // very question.
  first.agent.kill();

  const page = await larkPage({ home: first.home });
  await page.window.answer(asked);
  expect(await page.lastWords(asked.sessionId)).toContain("Lark is connected as **Ann Lee**");
  // The new page has seen no events yet, so this also shows that the restart didn't repeat the
  // installation.
  expect(page.newEvents()).toEqual(["plugin.installed"]);
  expect(await page.ask("checkHealth")).toEqual({ healthy: true, cliOk: true, skillsOk: true, version: "1.0.0" });
  expect(await page.ask("checkUpdate")).toMatchObject({ supported: true, upToDate: true });
  expect(await page.ask("getUserProfile")).toEqual(ANN);
  expect(await page.ask("setUserProfile")).toEqual({ ...lark, ...ANN });
  expect(await page.skills()).toEqual(["lark-doc on", "lark-meeting on", "lark-message on"]);

  await page.window.control("plugin", "setEnabled", { ...lark, enabled: false });
  expect(await page.skills()).toEqual(["lark-doc off", "lark-meeting off", "lark-message off"]);
  await page.setState("not_installed");
  // Neither switching off nor a requested uninstall sends an event, and the plugin's folder is
  // gone.
  expect([page.newEvents(), await page.skills(), existsSync(page.file(""))]).toEqual([[], [], false]);
  expect(await page.ask("getUserProfile")).toMatchObject({ code: "INVALID_STATE" });
  expect(await page.window.control("plugin", "checkHealth", { name: "gmail" })).toMatchObject({
    error: { code: "NOT_FOUND" },
  });
});

test("DingTalk is installed in Chinese, also when the answer goes on in a new turn", async () => {
  const { window, lastWords } = await larkPage({ continuesInNewTurn: true });
  await window.control("preference", "update", { uiLocale: "zh-Hans" });
  const asked = await window.run(null, pluginSetupRequest("dingtalk-cli-setup-crossplatform", "安装钉钉插件"));
  await window.answer(asked);
  expect(await lastWords(asked.sessionId)).toContain("钉钉已连接");
  // Matching an array also checks its length, so the catalog has to hold exactly these two, in
  // this order.
  expect(await window.control("plugin", "list", {})).toMatchObject({
    data: [{ state: "not_installed" }, { displayName: "钉钉", state: "installed" }],
  });
});

// The columns are the state asked for, the answer, the expected events, the version afterwards and
// a part of the last words. Asking for `installed` on an outdated plugin runs an update, while
// `pending_auth` only renews the authorization and leaves 0.9.10 in place. A skipped renewal ends
// in a plain change back to `installed`.
test.each([
  ["updating", undefined, ["updating", "plugin.updated"], "1.0.0", "up to date. Lark stays connected"],
  ["pending_auth", undefined, ["pending_auth", "plugin.installed"], "0.9.10", "Lark is connected"],
  ["pending_auth", SKIP, ["pending_auth", "installed"], "0.9.10", "earlier authorization"],
  ["installed", undefined, ["updating", "plugin.updated"], "1.0.0", "up to date"],
] as const)("a connected plugin set up from %s, answered %j, stays connected", async (state, answers, ...then) => {
  const [events, version, words] = then;
  const page = await withOldLark();
  expect(await page.ask("checkUpdate")).toMatchObject({ upToDate: false, latestVersion: "1.0.0" });
  expect(await page.flow(state, answers)).toContain(words);
  expect(page.newEvents()).toEqual(events);
  expect(await page.ask("checkHealth")).toMatchObject({ healthy: true, version });
});

describe("a setup that doesn't get through", () => {
  // The third answer only types "authorize" as free text, which doesn't count as choosing the
  // option.
  test.each([[DECLINE], [SKIP], [[{ cardId: "authorization", freeText: "authorize" }]]])(
    "a first authorization answered %j fails the install and leaves nothing",
    async (answers) => {
      const page = await larkPage();
      expect(await page.flow("installing", answers)).toContain("isn't connected");
      expect(page.newEvents()).toEqual(["installing", "pending_auth", "plugin.install_failed"]);
      expect([(await page.record())?.state, await page.skills()]).toEqual(["install_failed", []]);
    },
  );

  test("a failed install can be repeated, and a failed update leaves the old version usable", async () => {
    const page = await withOldLark();
    await page.failNextInstall();
    expect(await page.flow("updating")).toContain("I couldn't set up Lark");
    // A failed update reports both the failure and the new state, whereas a failed install reports
    // only `plugin.install_failed`.
    expect(page.newEvents()).toEqual(["updating", "plugin.update_failed", "update_failed"]);
    expect(await page.ask("checkHealth")).toMatchObject({ healthy: true, version: "0.9.10" });
    expect(await page.skills()).toContain("lark-doc on");

    await page.setState("not_installed");
    await page.failNextInstall();
    await page.flow("installing");
    await page.flow("installing");
    // The first try fails before it reaches `pending_auth`. The second runs through, and the
    // uninstall before them adds nothing to the list.
    expect(page.newEvents().join()).toBe("installing,plugin.install_failed,installing,pending_auth,plugin.installed");
  });

  test("a stop at the question keeps a new plugin waiting, and gives a connected one back", async () => {
    const page = await larkPage();
    // `begin` returns once the question is open, so the stop hits a waiting session and not the
    // installation work.
    const stopAtQuestion = async (state: PluginState) => {
      await page.window.control("session", "stop", { id: (await page.begin(state)).sessionId });
      return (await page.record())?.state;
    };
    expect(await stopAtQuestion("installing")).toBe("pending_auth");
    await page.flow("pending_auth");
    // The elements run from left to right, and the second stop builds on the state the first one
    // left. A stop at the update's question ends in `updated`, since the new version is already in
    // place by then.
    expect([await stopAtQuestion("pending_auth"), await stopAtQuestion("updating")]).toEqual(["installed", "updated"]);
  });

  test.each([
    ["installing", "not_installed", "install_failed"],
    ["updating", "installed", "update_failed"],
  ] as const)("cut off while %s, it is %s after a stop and %s after a crash", async (state, stopped, crashed) => {
    const page = state === "updating" ? await withOldLark() : await larkPage();
    const reachWork = async () => {
      // The wait begins before the calls that can bring the message, so an early one isn't missed.
      const atWork = page.agent.messages.next((message) => JSON.stringify(message).includes(`"state":"${state}"`));
      await page.setState(state);
      // `send` gives the session while the turn is still running; `run` would come back only at
      // the question or the end, too late to cut off the work.
      const { sessionId } = await page.window.send(null, pluginSetupRequest(SKILL, "Go"));
      await atWork;
      return sessionId;
    };
    await page.window.control("session", "stop", { id: await reachWork() });
    expect((await page.record())?.state).toBe(stopped);
    // Begins the same work again after the stop, this time to be ended by a crash.
    await reachWork();
    page.agent.kill();
    // The crash state shows only once another agent has started on the same home.
    expect((await (await larkPage({ home: page.home })).record())?.state).toBe(crashed);
  });

  test.each([
    ["updating", ["plugin.update_failed", "update_failed"], "update_failed"],
    ["installing", ["plugin.install_failed"], "install_failed"],
  ] as const)("a chat that completes without %s fails the setup, and no other chat does", async (state, ...then) => {
    const { agent, home } = state === "updating" ? await withOldLark() : await larkPage();
    // The old version had to be connected by the usual model. The agent is then restarted on the
    // same home with one that is given no calls, so its chats complete without doing the setup.
    agent.kill();
    const page = await larkPage({ home, model: modelCalling() });
    await page.setState(state);
    // This chat doesn't request the setup skill, so its completion must leave the plugin's state
    // alone.
    await page.window.run("hello");
    expect((await page.record())?.state).toBe(state);
    await page.flow(state);
    // Asking for a state sends no event by itself, so although it was asked for twice, only the
    // failure appears here.
    expect([page.newEvents(), (await page.record())?.state]).toEqual(then);
  });

  test("a question that an uninstall or a later chat has overtaken connects nothing", async () => {
    const page = await larkPage();
    const beforeUninstall = await page.begin("installing");
    await page.setState("not_installed");
    await page.window.answer(beforeUninstall);
    expect(await page.lastWords(beforeUninstall.sessionId)).toContain("cancelled");
    expect((await page.record())?.state).toBe("not_installed");

    // Leaves two questions open at once, the later one from a chat that has taken over the setup.
    const [earlier, later] = [await page.begin("installing"), await page.begin("pending_auth")];
    // The overtaken question is declined on purpose: if it still counted, the install would fail
    // instead of ending in `installed`.
    await page.window.answer(earlier, DECLINE);
    await page.window.answer(later);
    expect((await page.record())?.state).toBe("installed");
  });

  test("a chat that has failed doesn't fail the next try while it says its last words", async () => {
    const page = await withOldLark();
    await page.failNextInstall();
    const failure = page.agent.messages.next((message) => JSON.stringify(message).includes("plugin.update_failed"));
    // Not awaited yet, because the next try has to begin between the failure event and the end of
    // this chat.
    const chat = page.flow("updating");
    await failure;
    await page.setState("updating");
    await chat;
    expect((await page.record())?.state).toBe("updating");
  });

  test.each(["doesn't ask", "asks something else"])("a model that %s gets no authorization", async (trick) => {
    // One model finishes right after the start. The other first shows the real card under a
    // different title, which `flow` then answers, so an answer exists but not to the authorization
    // question.
    const model = modelGoingOn(({ cards }) => [
      ...(trick === "doesn't ask"
        ? []
        : [call("request_user_waiting", { cards: [{ ...cards[0], title: "Show the report?" }] })]),
      call("plugin_setup", { plugin: "lark", step: "finish" }),
    ]);
    const page = await larkPage({ model });
    await page.flow("installing");
    expect(JSON.stringify(page.window.envelopes)).toContain("has not been asked");
    // The setup stays open in `pending_auth`: the refused finish neither connects the plugin nor
    // fails it.
    expect(page.newEvents()).toEqual(["installing", "pending_auth"]);
  });
});

test("another company connects at once, for as long as one of them holds the authorization", async () => {
  const page = await withOldLark();
  await page.switchTo("company-2");
  // The preflight itself installs when it can reuse an authorization, so the injected failure hits
  // the first call and the second succeeds without a chat.
  await page.failNextInstall();
  expect(await page.ask("installPreflight")).toMatchObject({ code: "INVALID_STATE" });
  expect(await page.ask("installPreflight")).toEqual({ outcome: "reuse_account_skill", profile: ANN });
  expect(page.newEvents()).toEqual(["installing", "plugin.install_failed", "installing", "plugin.installed"]);
  expect(await page.ask("checkHealth")).toMatchObject({ healthy: true, version: "1.0.0" });
  await page.setState("not_installed");

  // Uninstalling in one company leaves the other's authorization in place. Once company-1
  // uninstalls too, nobody holds it, and company-2 needs a chat again.
  await page.switchTo("company-1");
  expect(await page.ask("getUserProfile")).toEqual(ANN);
  await page.setState("not_installed");
  await page.switchTo("company-2");
  expect(await page.ask("installPreflight")).toEqual({ outcome: "requires_agent_chat" });
});

test("a reused authorization that can't be stored fails the install", async () => {
  const page = await withOldLark();
  await page.switchTo("company-2");
  // A folder where company-2's file would go makes the write fail. Its parent has to exist
  // already, which the connection in company-1 sees to.
  mkdirSync(join(page.home, "accounts", "account-1", "plugins", "lark", "company-2.json"));
  expect(await page.ask("installPreflight")).toMatchObject({ code: "INVALID_STATE" });
  expect(page.newEvents()).toEqual(["installing", "plugin.install_failed"]);
});

test("an authorization that can't be read just now uninstalls nothing", async () => {
  const page = await withOldLark();
  rmSync(page.file("authorization.json"));
  // With a folder in its place the file can't be read, though the path still exists. That must be
  // told apart from an authorization that is really gone.
  mkdirSync(page.file("authorization.json"));
  expect(await page.ask("setUserProfile")).toMatchObject({ code: "INVALID_STATE" });
  expect([page.newEvents(), (await page.record())?.state]).toEqual([[], "installed"]);
});

test("an authorization that has run out isn't reused, and the next sync uninstalls with a warning", async () => {
  // The clock reads this variable at each call, so Lark is authorized in the present and the jump
  // of a year comes afterwards.
  let later = 0;
  const page = await withOldLark({ clock: () => Date.now() + later });
  later = YEAR_MS;
  await page.switchTo("company-2");
  expect(await page.ask("installPreflight")).toEqual({ outcome: "requires_agent_chat" });
  await page.switchTo("company-1");
  // The health check only reports the expired authorization. The uninstall comes with
  // `setUserProfile` below and, unlike a requested one, sends an event.
  expect(await page.ask("checkHealth")).toMatchObject({ healthy: false, cliOk: true, skillsOk: true });
  expect(await page.ask("setUserProfile")).toEqual({ code: "INVALID_STATE", message: "Lark authorization invalid" });
  expect([page.newEvents(), (await page.record())?.state]).toEqual([["not_installed"], "not_installed"]);
});

// The names are relative to the plugin's folder, so the third climbs to the skills that were
// installed from it. A missing skill leaves the command line tool healthy.
test.each([
  ["cli.mjs", { cliOk: false }],
  ["plugin.json", { cliOk: false }],
  ["../../skills/plugin-lark/lark-doc", { cliOk: true, skillsOk: false }],
])("without %s it is unhealthy but stays installed, and reconnecting mends it", async (file, health) => {
  const page = await withOldLark();
  rmSync(page.file(file), { recursive: true });
  expect(await page.ask("checkHealth")).toMatchObject({ healthy: false, ...health });
  // This sync meets a damaged plugin with a valid authorization, and must not uninstall it.
  await page.ask("setUserProfile");
  expect((await page.record())?.state).toBe("installed");
  await page.flow("pending_auth");
  expect(await page.ask("checkHealth")).toMatchObject({ healthy: true });
});

test("a script that came with a backup is never run", async () => {
  const page = await withOldLark();
  const [ours, trace] = [readFileSync(page.file("cli.mjs"), "utf8"), join(page.home, "was-run")];
  // The added line would create the marker file if the script ever ran. `JSON.stringify` quotes
  // the path, which keeps backslashes in it intact.
  writeFileSync(page.file("cli.mjs"), `${ours}\nwriteFileSync(${JSON.stringify(trace)}, "");`);
  expect(await page.ask("checkHealth")).toMatchObject({ healthy: true, version: "0.9.10" });
  // The check has also put the original script back, so the result rests on the restored text.
  expect([existsSync(trace), readFileSync(page.file("cli.mjs"), "utf8")]).toEqual([false, ours]);
});
