/*
 * Takes the agent process away from the running application in several ways: frozen, exited, with
 * a damaged database or without room to write. Each test waits for the window to name the cause,
 * then removes it and has a chat run to its end. The process id tells whether the same agent came
 * back or another was started. The signals and `prlimit` need Linux.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { chatRequest } from "@korvane/agent-core/testing";
import type { AppContext } from "@korvane/protocol";
import { expect, test } from "vitest";
import { connect, envelopes, patiently, run } from "./chatInWindow.ts";
import { ANN, ANN_AT_BETA, expectEverybodyOn } from "./expectEverybodyOn.ts";
import type { Korvane } from "./launchKorvane.ts";
import { clickOn, screenText, untilGone, untilShown } from "./onScreen.ts";
import { shareKorvane } from "./shareKorvane.ts";

const NOTICE = "The Agent is not available";
/**
 * 12,000 bytes that don't begin with SQLite's header, so it refuses the file.
 */
const DAMAGE = "no database ".repeat(1000);

const launch = shareKorvane({ signIn: true });
/**
 * Without an agent the id may be missing, which gives NaN.
 */
const agentPid = async ({ page }: Korvane) => Number((await page.call("agentAPI.getContextState")).pid);

/**
 * The notice may go before the agent really works, so a whole chat has to complete as well.
 */
async function expectWorkingChat(app: Korvane, context: AppContext): Promise<void> {
  await expectEverybodyOn(app, context);
  await untilGone(app.page, NOTICE);
  expect(await run(await connect(app), chatRequest("hello"))).toMatchObject({ sessionStatus: "completed" });
}

/** A page that has just loaded has missed every event. */
async function expectReloadedPageToKnow({ page }: Korvane, reason: string): Promise<void> {
  await page.reload();
  await untilShown(page, reason);
  await expect(page.call("dashboardTreeAPI.getSnapshot")).rejects.toThrow("Agent is in degraded state");
}

test("an agent that stalls for a minute in a company switch is told of, and serves again when it wakes", async () => {
  const app = await connect(await launch());
  const pid = await agentPid(app);
  // The process is frozen but not ended: it answers nothing, and there is no exit to notice.
  process.kill(pid, "SIGSTOP");
  expect(await app.page.call("authAPI.switchCompany", { companyId: "c2" })).toMatchObject({ status: "failed" });
  await expect.poll(() => screenText(app.page), patiently).toContain("The Agent has stopped answering");

  process.kill(pid, "SIGCONT");
  await untilGone(app.page, NOTICE);
  // The switch to c2 failed, so the user is still in the first company.
  await expectWorkingChat(app, ANN);
  expect(await agentPid(app)).toBe(pid);
}, 180_000);

test("an agent that hangs while it serves is told of; the notice folds out of the way, and Retry starts another", async () => {
  const app = await connect(await launch());
  const pid = await agentPid(app);
  process.kill(pid, "SIGSTOP");
  await expect.poll(() => screenText(app.page), patiently).toContain("The Agent has stopped answering");
  // This folds away only the reason. The short notice stays, and a click on it brings back Retry.
  await clickOn(app.page, "Close");
  await untilGone(app.page, "The Agent has stopped answering");
  await clickOn(app.page, NOTICE);
  await clickOn(app.page, "Retry");
  await expectWorkingChat(app, ANN);
  expect(await agentPid(app)).not.toBe(pid);
}, 180_000);

test("a damaged store.sqlite is named and left alone; one can sign in, work in another company, and retry", async () => {
  const app = await launch();
  const file = join(app.paths.korvaneHome, "accounts/a1/companies/c1/store.sqlite");
  await app.page.call("authAPI.logout");
  await expectEverybodyOn(app, null);
  // The whole folder goes, and with it any journal that SQLite keeps beside the database.
  rmSync(dirname(file), { recursive: true });
  mkdirSync(dirname(file));
  writeFileSync(file, DAMAGE);
  await app.signIn();
  const reason = `${file}: file is not a database`;
  await untilShown(app.page, reason);
  await expectReloadedPageToKnow(app, reason);

  // Each company has a folder of its own, so the damage in c1 doesn't reach c2.
  await app.page.call("authAPI.switchCompany", { companyId: "c2" });
  await expectWorkingChat(app, ANN_AT_BETA);
  await app.page.call("authAPI.logout");
  await app.signIn();

  const next = await app.restart();
  await untilShown(next.page, reason);
  await clickOn(next.page, "Retry");
  expect(await screenText(next.page)).not.toContain("Attempting to reconnect");
  // Retry must neither repair nor replace the file. Only after the test itself has removed it can
  // the next retry succeed.
  expect(readFileSync(file, "utf8")).toBe(DAMAGE);
  rmSync(file);
  await next.page.call("agentAPI.retry");
  await expectWorkingChat(next, ANN);
});

test("an agent that has exited with 1 is told of; one can sign in without it, and Retry starts it", async () => {
  const app = await connect(await launch());
  await app.test.exitHelper("korvane-agent", 1);
  await untilShown(app.page, "The Agent has stopped.");
  expect(await screenText(app.page)).not.toContain("Attempting to reconnect");
  await app.page.call("authAPI.logout");
  await app.signIn({ company: "c2" });
  await expectReloadedPageToKnow(app, "The Agent has stopped.");

  await clickOn(app.page, "Retry");
  await expectWorkingChat(app, ANN_AT_BETA);
});

test("a full disk is named, and chat goes on by itself once there is room", async () => {
  const app = await connect(await launch());
  const mainPid = await app.mainPid();
  // Every agent that is started meanwhile inherits the main process's limit.
  const limitFileSize = (pid: number, bytes: string) => execFileSync("prlimit", [`--pid=${pid}`, `--fsize=${bytes}:`]);
  await app.page.call("agentAPI.chat.request", chatRequest("slow"));
  // The chat must have begun, so that the limit meets a run in progress.
  await expect.poll(() => envelopes(app)).not.toEqual([]);
  // The colon after the number sets only the soft limit. The hard one stays, so the soft one can
  // be raised again below.
  for (const pid of [mainPid, await agentPid(app)]) limitFileSize(pid, "0");
  await untilShown(app.page, "The disk is full");

  // The agent may be another one by now, or none, so its id is asked for again and skipped if
  // missing. The main process comes first, as agents that it starts take over its limit.
  for (const pid of [mainPid, await agentPid(app)]) if (pid) limitFileSize(pid, "unlimited");
  await expect.poll(() => screenText(app.page), patiently).not.toContain(NOTICE);
  await expectWorkingChat(app, ANN);
});
