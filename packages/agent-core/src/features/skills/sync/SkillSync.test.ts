/*
 * Runs a signed-in agent against a small HTTP server that plays the App Store, and checks what a
 * sync installs, reports and leaves alone. The tests change the server's applications, break
 * single answers or hold them back, then start syncs through the same requests that a window
 * sends. Results are read from the event stream, the statuses and the list of held skills. Since
 * syncs run in the background, a test has to wait for the completed event or poll before it looks
 * at the outcome.
 */
import { once } from "node:events";
import { readdirSync, rmSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { dirname, join } from "node:path";
import { check, SkillSyncEvent } from "@korvane/protocol";
import { expect, onTestFinished, test } from "vitest";
import { TEST_CONTEXT, type TestAgentOptions } from "../../../testing/index.ts";
import { companyFolderIn, signedInAgent } from "../../../testing/testAgent.fixture.ts";
import { asking, freshRuntimeRoot, writeSkill } from "../skills.fixture.ts";

/** Each application's skills, as code and digest. */
type Applications = Record<string, Record<string, string>>;

/**
 * The returned store is the very object that the server reads, so a test changes later answers by
 * assigning to its fields.
 */
async function playAppStore(applications: Applications) {
  const store = { applications, broken: [] as string[], asked: [] as string[], gate: Promise.resolve() };
  const server = createServer(async (request, response) => {
    const code = decodeURIComponent(request.url?.replace("/dunmere-oauth/api/client/app/", "") ?? "");
    const skills = Object.entries(store.applications[code] ?? {});
    // The data is put together before the gate is awaited. A held answer therefore shows the
    // applications as they were when the request came in, even if the test replaces them
    // meanwhile.
    const data =
      code === "list"
        ? Object.entries(store.applications).map(([appCode, own]) => ({
            appCode,
            userAppStatus: "authorized",
            skillCount: Object.keys(own).length,
          }))
        : {
            appName: code,
            userAppStatus: code in store.applications ? "authorized" : "unactivated",
            skills: skills.map(([skillCode, sha256]) => ({ skillCode, skillName: "", description: null, sha256 })),
          };
    // Noted before the wait, so a test can see that a request has arrived while its answer is
    // still held.
    store.asked.push(code);
    await store.gate;
    // A broken code still gets HTTP status 200; the failure stands in the envelope, as code 500
    // with the message "Down".
    response.end(JSON.stringify(store.broken.includes(code) ? { code: 500, message: "Down" } : { code: 200, data }));
  });
  // Port 0 lets the system choose a free one, and the origin is read from the server once it
  // listens.
  await once(server.listen(0, "127.0.0.1"), "listening");
  // Connections are closed as well, because a held or kept-alive one would keep the server from
  // ending.
  onTestFinished(() => server.close().closeAllConnections());
  const holdAnswers = () => {
    // Replacing the gate holds the requests that come from now on. The returned function emits the
    // event that opens it, and it stays open afterwards. The record of requests is emptied too, so
    // it starts with the held ones.
    store.gate = once(server, "release").then(() => {});
    store.asked = [];
    return () => server.emit("release");
  };
  return Object.assign(store, { holdAnswers, origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}/` });
}

async function syncingAgent(applications: Applications, options: Partial<TestAgentOptions> = {}) {
  const store = await playAppStore(applications);
  const settings = { runtimeRoot: freshRuntimeRoot(), gatewayOrigin: store.origin, ...options };
  const { agent, home, window } = await signedInAgent(settings);
  agent.giveToken = () => "token";
  const [skill, sync] = [asking(window, "skill"), asking(window, "skillSync")];
  const eventsFrom = (start: number) =>
    agent.messages.all.slice(start).flatMap((message) => {
      // Messages that don't pass as sync events are dropped, so the stream can hold other traffic.
      const event = check(SkillSyncEvent, "payload" in message && message.payload);
      return event.ok ? event.value : [];
    });
  /** The events of what `begin` sets going. */
  async function eventsOf(begin: () => Promise<unknown>) {
    // The position is taken before anything begins, so the completed event of an earlier run can't
    // end the wait.
    const start = agent.messages.all.length;
    await begin();
    // The run counts as over once the newest sync event is a completed one. When several runs
    // follow each other, this may already hold between two of them.
    await expect.poll(() => eventsFrom(start).at(-1)?.type, { timeout: 15_000 }).toBe("skill.sync.completed");
    return eventsFrom(start);
  }
  const giveToken = () => agent.ask("updateToken", { accessToken: "token" });
  return {
    ...settings,
    agent,
    home,
    store,
    skill,
    sync,
    eventsOf,
    eventsFrom,
    giveToken,
    syncAll: () => eventsOf(() => sync("sync", {})),
    states: async () => Object.fromEntries((await sync("getStatus", {})).map(({ source, state }) => [source, state])),
    held: async (scope: string) => (await skill("list", { scope })).map(({ name, sha256 }) => `${name}@${sha256}`),
  };
}

test("the first token brings every source's skills, and later runs only what has changed", async () => {
  const rig = await syncingAgent({ VC: { a: "not a digest", b: "1", c: "1" }, ADS: { d: "1" } });
  // No token has been given yet, so the sync is refused and access still shows its initial state.
  await expect(rig.sync("sync", {})).rejects.toThrow("NOT_ALLOWED");
  expect(await rig.skill("getAccess", {})).toMatchObject({ state: "refreshing" });
  const first = await rig.eventsOf(rig.giveToken);
  // Each skill sends two events, one after the other, which is why every code appears twice. The
  // built-in skill comes before the applications, and these keep the order of the list.
  expect(first.map((event) => ("skillCode" in event ? event.skillCode : event.type)).join(" ")).toBe(
    "skill.sync.started skill.sync.plan research research a a b b c c d d skill.sync.completed",
  );
  expect(new Set(first.map(({ operationId }) => operationId)).size).toBe(1);
  expect(await rig.skill("getAccess", {})).toMatchObject({ state: "ready", sources: ["VC", "ADS"] });
  expect(await rig.held("VC")).toEqual(["a@not a digest", "b@1", "c@1"]);
  expect(await rig.skill("get", { name: "research" })).toMatchObject({ fileTree: { length: 1 } });

  await rig.skill("setEnabled", { source: "VC", name: "b", enabled: false });
  const removed = await rig.skill("get", { name: "c" });
  // With its document gone, the built-in skill counts as missing, and the next plan adds it again.
  rmSync((await rig.skill("get", { name: "research" })).skillPath);
  rig.store.applications = { VC: { a: "not a digest", b: "2", e: "1" } };
  // The second event is the plan. Digest "2" against the held "1" makes b an update, c is no
  // longer offered, and ADS has left the list, so its only skill goes.
  expect((await rig.syncAll())[1]).toMatchObject({
    entries: [
      { appType: "Korvane", toAdd: ["research"] },
      { appType: "VC", toAdd: ["e"], toUpdate: ["b"], upToDate: ["a"], toRemove: ["c"] },
      { appType: "ADS", toRemove: ["d"] },
    ],
  });
  // The new version arrives, and the member's choice to switch it off survives the update.
  expect(await rig.skill("get", { name: "b" })).toMatchObject({ sha256: "2", enabled: false });
  // Four folders remain, for research, a, b and e; those of c, d and the old b are gone.
  expect(readdirSync(dirname(dirname(removed.skillPath)))).toHaveLength(4);
  expect(await rig.states()).toEqual({ Korvane: "success", VC: "success" });

  // An extra file in the shipped folder is enough to change the built-in digest.
  writeSkill(join(rig.runtimeRoot, "skills"), "research", { "notes/sources.md": "Look elsewhere" });
  expect((await rig.syncAll())[1]).toMatchObject({ entries: [{ toUpdate: ["research"] }, { toUpdate: [] }] });
});

test("a new release's built-in skills don't wait for the App Store, which isn't asked for skills it hasn't", async () => {
  const before = await syncingAgent({});
  await before.eventsOf(before.giveToken);
  before.agent.kill();

  // The second agent takes over the first one's home, so it starts with the older copy of the
  // built-in skill already installed.
  const rig = await syncingAgent({ VC: { a: "1" }, ADS: {} }, { home: before.home });
  writeSkill(join(rig.runtimeRoot, "skills"), "research", { "SKILL.md": "New steps" });
  const release = rig.store.holdAnswers();
  // Waiting for a completed event here would not do, since the full run hangs on the held list.
  await rig.giveToken();
  await expect.poll(() => rig.store.asked, { timeout: 15_000 }).toEqual(["list"]);
  // The new text is in place while the list is still unanswered, which shows that the built-in run
  // went first.
  expect(await rig.skill("get", { name: "research" })).toMatchObject({ content: "New steps" });
  await rig.eventsOf(async () => release());
  // ADS reports no skills and none are held for it, so its detail is never requested, yet it ends
  // as a success.
  expect(rig.store.asked).toEqual(["list", "VC"]);
  expect(await rig.states()).toEqual({ Korvane: "success", VC: "success", ADS: "success" });
});

test("codes from the network decide no path and take over no source", async () => {
  // Each code would lead out of the skills folder if it were used as a path: by steps upwards, by
  // an absolute path, or by a null character.
  const evil = { "../../../out": "1", "/tmp/out": "1", "a\0b": "1" };
  const rig = await syncingAgent({ "../x": evil, personal: { p: "1" }, Korvane: {}, "plugin:lark": { q: "1" } });
  await rig.eventsOf(rig.giveToken);
  const skills = await rig.skill("list", {});
  // Only "../x" passes as an application. The other three names belong to other kinds of source,
  // so the single Korvane entry is the built-in skill.
  expect(skills.map(({ source }) => source)).toEqual(["Korvane", "../x", "../x", "../x"]);
  const parents = new Set(skills.map(({ skillPath }) => dirname(dirname(skillPath))));
  expect([...parents]).toEqual([join(companyFolderIn(rig.home), "skills", "synced")]);
  // A reserved source name starts nothing, and the answer is an empty list, not an error.
  expect(await rig.sync("sync", { target: "app", appCode: "personal" })).toEqual({ started: [] });
});

test("an App Store that fails takes no skill away, also after a restart, and is asked again later", async () => {
  const before = await syncingAgent({ VC: { a: "1" }, ADS: { d: "1" } });
  await before.eventsOf(before.giveToken);
  before.agent.kill();

  let now = Date.now();
  const rig = await syncingAgent(before.store.applications, { home: before.home, clock: () => now });
  rig.store.broken = ["list"];
  expect((await rig.eventsOf(rig.giveToken)).at(-1)).toMatchObject({ status: "failed", error: "Down" });
  // Both applications are known from the stored table alone, as this agent has never had a list.
  // Their skills stay, but the sources show the failure.
  expect(await rig.states()).toEqual({ Korvane: "success", VC: "failed", ADS: "failed" });
  expect(await rig.skill("getAccess", {})).toMatchObject({ state: "unavailable", retryAt: now + 30_000 });

  rig.store.broken = ["VC"];
  // Exactly at the retry time the next try is due, so asking for access starts it.
  now += 30_000;
  await rig.eventsOf(() => rig.skill("getAccess", {}));
  // The list came through, and that alone makes access ready, although the detail of VC still
  // fails.
  expect(await rig.skill("getAccess", {})).toMatchObject({ state: "ready" });
  expect(await rig.states()).toEqual({ Korvane: "success", VC: "failed", ADS: "success" });
  expect(await rig.held("VC")).toEqual(["a@1"]);
});

test("a skill that fails keeps its version and stops no other, and its source fails until it is whole", async () => {
  const rig = await syncingAgent({ VC: { a: "1", b: "1" } }, { faults: "1", bearerToken: "secret" });
  await rig.eventsOf(rig.giveToken);
  rig.store.applications = { VC: { a: "2", b: "2" } };
  // Orders a failure for skill a, through a test address that takes the bearer token given above.
  const order = { method: "POST", headers: { authorization: "Bearer secret" }, body: '{"skill":"a","fail":true}' };
  await fetch(`${await rig.agent.whenReady()}/test/fault`, order);
  const ends = (await rig.syncAll()).filter((event) => "status" in event);
  // The plan and the started event have no status, which leaves the ends of a, of b and of the
  // run.
  expect(ends.map(({ status }) => status)).toEqual(["failed", "success", "failed"]);
  expect(await rig.held("VC")).toEqual(["a@1", "b@2"]);

  const stateAfter = async (skillCode: string) => {
    await rig.eventsOf(() => rig.sync("sync", { target: "skill", appCode: "VC", skillCode }));
    return (await rig.states()).VC;
  };
  // The order matters. After b alone the source still holds a@1 against the offered a@2, so it
  // stays failed; a then completes it; z isn't offered, which is an error by itself.
  expect([await stateAfter("b"), await stateAfter("a"), await stateAfter("z")]).toEqual([
    "failed",
    "success",
    "failed",
  ]);
  // The server knows no such application and answers "unactivated", which a request for that one
  // source reports as a failure.
  await rig.eventsOf(() => rig.sync("sync", { target: "app", appCode: "NOTION" }));
  expect(await rig.states()).toMatchObject({ NOTION: "failed" });
});

test("a sync asked for during another follows it once, and its source is syncing until then", async () => {
  const rig = await syncingAgent({ VC: { a: "1" } });
  await rig.eventsOf(rig.giveToken);
  const start = rig.agent.messages.all.length;
  const release = rig.store.holdAnswers();
  const syncApplication = () => rig.sync("sync", { target: "app", appCode: "VC" });
  await syncApplication();
  // The first run must have asked before the applications change, so that its held answer carries
  // the old version.
  await expect.poll(() => rig.store.asked).toEqual(["VC"]);
  rig.store.applications = { VC: { a: "2" } };
  // The first of these two requests queues a run, and the second joins it; both name the source as
  // started.
  expect([await syncApplication(), await syncApplication()]).toEqual([{ started: ["VC"] }, { started: ["VC"] }]);
  expect(await rig.states()).toEqual({ Korvane: "success", VC: "syncing" });
  release();
  // Polled closely, so a success shown between the two runs would be caught, and the check for
  // version 2 below would then fail.
  await expect.poll(rig.states, { interval: 1, timeout: 15_000 }).toMatchObject({ VC: "success" });
  expect(await rig.held("VC")).toEqual(["a@2"]);
  expect(rig.eventsFrom(start).filter(({ type }) => type === "skill.sync.started")).toHaveLength(2);
});

test("a cancel ends the run at once and leaves things as they were; so does the context's end", async () => {
  const rig = await syncingAgent({ VC: { a: "1" } });
  await rig.eventsOf(rig.giveToken);
  // With an empty list VC would be withdrawn, so its survival below shows that the cancelled run
  // applied nothing.
  rig.store.applications = {};
  rig.store.holdAnswers();
  await rig.sync("sync", {});
  const ending = await rig.eventsOf(async () => {
    expect(await rig.sync("cancel", {})).toEqual({ cancelled: ["Korvane", "VC"] });
  });
  // The completed event is the only one after the cancel; no skill event follows.
  expect(ending).toMatchObject([{ status: "failed", error: "The sync was cancelled" }]);
  // A cancel isn't kept as an error of the sources, so they show their earlier success.
  expect(await rig.states()).toEqual({ Korvane: "success", VC: "success" });
  expect(await rig.skill("getAccess", {})).toMatchObject({ state: "ready" });

  const release = rig.store.holdAnswers();
  await rig.sync("sync", {});
  // The context ends while the list is held. Signing in again shows that the late answer removed
  // nothing.
  await rig.agent.ask("unloadContext");
  release();
  const window = await rig.agent.signIn(TEST_CONTEXT);
  expect(await asking(window, "skill")("list", { scope: "VC" })).toHaveLength(1);
});

test("the demo's skill fails its first sync, and comes with a retry", async () => {
  const rig = await syncingAgent({}, { seed: "demo" });
  await rig.eventsOf(rig.giveToken);
  // The one failing skill marks the whole built-in source, and the error names it.
  expect(await rig.sync("getStatus", {})).toEqual([
    { source: "Korvane", state: "failed", error: expect.stringContaining("competitor-watch") },
  ]);
  await rig.syncAll();
  expect(await rig.states()).toEqual({ Korvane: "success" });
  // The shipped skill and the demo's one are both there after the second run.
  expect(await rig.held("Korvane")).toHaveLength(2);
});
