/*
 * Runs the whole application against local services through sign-in, company switches, expired
 * tokens, a lost network, links and restarts. The tests act in the window as a user does, and
 * judge by what can be read there, by the calls that the services recorded and by the log. Faults
 * and clock changes are set on the services while the application runs; addFault returns the
 * function that lifts its fault. Most of this depends on order: a test first waits until the
 * window has settled, or an earlier request could use up what was set for a later one.
 */
import { rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { makeChatRequest } from "@korvane/protocol/testing";
import { findChromium } from "@korvane/shell/testing";
import { chromium } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { ANN_AT_BETA, expectEverybodyOn } from "./expectEverybodyOn.ts";
import { type Korvane, launchKorvane, MAIN_SCRIPT } from "./launchKorvane.ts";
import { chooseCompany, logOut, openCompanyList, switchCompany } from "./navigationInWindow.ts";
import { clickOn, screenText, untilGone, untilShown } from "./onScreen.ts";
import { reportedCodes, untilReady } from "./processWatching.ts";
import { shareKorvane } from "./shareKorvane.ts";

const ME = "/identity/v1/auth/me";

/**
 * Unlike a launch with signIn, this one stops at the sign-in screen, where the tests press the
 * button themselves.
 */
const launch = shareKorvane({ state: { secureStorage: true } });
/** By a link, with nothing that visits the sign-in page in the browser's place, and services that only `env` names. */
const launchByLink = shareKorvane({
  args: ["korvane://mcp/oauth/callback?code=hush&state=s"],
  env: { KORVANE_OPEN_EXTERNAL: "" },
  // Without the force option rmSync throws when the file isn't there, so a launch can't go on
  // unnoticed with settings under another name.
  prepare: ({ paths }) => rmSync(join(paths.userDataDir, "service-settings.json")),
});

/** Until nothing covers the signed-in screen any more. */
async function untilWorkingIn({ page }: Korvane, company: string): Promise<void> {
  // The name has to come first. While the page loads, screenText gives "", and an empty text would
  // pass the negative match below at once.
  await untilShown(page, company);
  await expect.poll(() => screenText(page)).not.toMatch(/is starting|Switching company|正在启动|正在切换/);
}

/** The window asks for notifications as soon as it stands, and whatever happens to the services next, these would meet it first. */
async function untilNotified({ services }: Korvane): Promise<void> {
  for (const what of ["messages", "ack"]) await services.wait({ path: `/notification/api/notifications/${what}` });
}

async function launchSignedIn(): Promise<Korvane> {
  const app = await launch();
  await clickOn(app.page, "Sign in");
  await untilWorkingIn(app, "Acme");
  return app;
}

/** The services stop answering, and the browser says so as it does when the cable is pulled. */
async function setOnline({ page, services }: Korvane, online: boolean): Promise<void> {
  if (online) services.clearFaults();
  else services.addFault({ path: "/identity/*", drop: "before" });
  // The function runs in the page and can't see this scope, so the value goes in as an argument.
  await page.evaluate((onLine: boolean) => {
    // onLine is a getter on the prototype, and an own property hides it. It has to be
    // configurable, or a second call on the same page would throw.
    Object.defineProperty(navigator, "onLine", { value: onLine, configurable: true });
    // Sent after the value is set, so that a listener which reads navigator.onLine finds the new
    // state.
    dispatchEvent(new Event(onLine ? "online" : "offline"));
  }, online);
}

test("signs in, switches company, is still there in that company's language after a restart, and logs out", async () => {
  const first = await launchSignedIn();
  await untilShown(first.page, "Ann Lee");
  const [visit] = await first.services.wait({ path: "/mp/collect" });
  // One body must hold the account and both events, in this order.
  expect(JSON.stringify(visit?.body)).toMatch(/a1.*first_visit.*page_view/);
  await expect.poll(() => JSON.stringify(first.services.calls({ path: "/2/httpapi" }))).toContain("client_launch");

  // Stored under the id of Beta Trading before the switch, so the Chinese text below shows that
  // the language went with the company.
  await first.page.evaluate(() => localStorage.setItem("korvane.language.c2", "zh-Hans"));
  await switchCompany(first.page, "Beta Trading");
  await untilShown(first.page, "定时任务");
  await untilWorkingIn(first, "Beta Trading");
  // The page has told the main process that the new company is usable.
  await expect.poll(() => first.page.call("authAPI.getCompanySwitchDiagnostic")).toBeNull();

  const second = await first.restart();
  await untilWorkingIn(second, "Beta Trading");
  await untilShown(second.page, "定时任务");
  await logOut(second.page);
  await untilShown(second.page, "KORVANE");
  expect(await second.page.call("authAPI.getAppContext")).toBeNull();
  expect(reportedCodes(second)).toEqual([]);
  expect(second.log().filter(({ level, source }) => level === "error" && source === "renderer")).toEqual([]);
});

test("a refused sign-in is told at once; an expired token is refreshed unseen; a new company is entered at the second try", async () => {
  const app = await launch();
  // Refuses one exchange only, so that "Sign in again" gets through.
  app.services.addFault({ path: "/identity/v1/auth/exchange", status: 401, times: 1 });
  await clickOn(app.page, "Sign in");
  await untilShown(app.page, "Login failed. Please sign in again.");
  await clickOn(app.page, "Sign in again");
  await untilWorkingIn(app, "Acme");
  // A late notification request could otherwise be the one to meet the expired token and refresh
  // it, and the company list would never see its 401.
  await untilNotified(app);

  app.services.setClock({ advanceMs: 2 * 3600_000 });
  await openCompanyList(app.page);
  await untilShown(app.page, "Beta Trading");
  // The first call meets the expired token, the second goes out with the new one. As the list is
  // exact, it also shows that the companies weren't asked for before the menu opened.
  expect(app.services.calls({ path: "/identity/v1/auth/workspaces" }).map(({ status }) => status)).toEqual([401, 200]);

  await clickOn(app.page, "Create organization");
  await app.page.click("#create-organization-name");
  await app.page.type("  Gamma Goods ");
  // This path creates a company; the list comes from /auth/workspaces, so the menu isn't touched
  // by the fault.
  const reconnect = app.services.addFault({ path: "/identity/v1/workspaces", drop: "before" });
  await app.page.press("Enter");
  await untilShown(app.page, "Please check your network settings");
  reconnect();
  // Enter goes to whatever has the focus, so the second try must wait until the field has it back.
  await app.page.waitFor("#create-organization-name:focus");
  await app.page.press("Enter");
  await untilGone(app.page, "Acme");
  await untilWorkingIn(app, "Gamma Goods");
});

test("losing the network keeps the workbench; a start without it says so, and goes on when it is back", async () => {
  const app = await launchSignedIn();
  // By keyboard, and before the companies are there.
  const letThemCome = app.services.addFault({ path: "/identity/v1/auth/workspaces", delayMs: 60_000 });
  await app.page.evaluate(() => document.querySelector<HTMLElement>("[data-slot=account-button]")?.focus());
  await app.page.press("Enter");
  await app.page.waitFor("[role=menuitem][data-highlighted]");
  await app.page.press("ArrowRight");
  await untilShown(app.page, "Loading organizations");
  // Lifts the delay of a minute, so that the list arrives while the submenu is already open.
  letThemCome();
  await untilShown(app.page, "Beta Trading");
  // The keyboard focus must have moved to an item of the list that arrived late, not been lost
  // with the loading text.
  expect(await app.page.evaluate(() => document.activeElement?.matches("[data-highlighted][title=Acme]"))).toBe(true);
  await setOnline(app, false);
  await app.page.waitFor("[role=menuitem][title='Beta Trading'][aria-disabled=true]");
  expect(await screenText(app.page)).toMatch(/Acme.*Currently offline/s);

  const restarted = await app.restart();
  await untilShown(restarted.page, "Please check your network settings");
  // The new page knows nothing of the onLine value set in the old one. It is put offline first, so
  // that the next call is a real change back to online.
  await setOnline(restarted, false);
  await setOnline(restarted, true);
  await untilWorkingIn(restarted, "Acme");

  // A page that has just been reloaded can't start on half an answer and offers "Retry"; in the
  // next test a page that is already open carries on.
  const mend = restarted.services.addFault({ path: ME, cut: true });
  await restarted.page.reload();
  await untilShown(restarted.page, "Network error");
  mend();
  await clickOn(restarted.page, "Retry");
  await untilWorkingIn(restarted, "Acme");
});

test("an access answer that is cut in half is reported once, and the last good one keeps the workbench open", async () => {
  const app = await launchSignedIn();
  app.services.addFault({ path: ME, cut: true });
  // Access is read again when the window comes back into view and the last answer is over five minutes old.
  const comeBackLater = () => {
    // Each call wraps the Date.now that it finds, so the page's clock moves on by six minutes
    // every time: 6 after the first call, 12 after the second.
    const { now } = Date;
    Date.now = () => now() + 6 * 60_000;
    dispatchEvent(new Event("visibilitychange"));
  };
  const wasCut = () => app.services.calls({ path: ME }).some(({ fault }) => fault);
  // Until a cut answer is recorded, the right side runs and gives undefined, so the poll fails and
  // tries again with a later clock. Once there is one, the page is left alone.
  await expect.poll(() => wasCut() || app.page.evaluate(comeBackLater)).toBe(true);

  // The exact list allows one report, however many times the clock was moved.
  await expect.poll(() => reportedCodes(app)).toEqual(["ACCESS_CONTEXT_FAILED"]);
  expect(await screenText(app.page)).toMatch(/Ann Lee.*Acme/s);
});

test("a disabled member is blocked and can sign in as somebody else, whom the service then logs out", async () => {
  const app = await launch();
  app.services.patchState({ visitor: { account: "a3" } });
  await clickOn(app.page, "Sign in");
  await untilShown(app.page, "Your member access is inactive.");

  // The services now let another account sign in. "Sign in again" only leads back to the sign-in
  // screen, where "Sign in" is pressed; clickOn compares the whole text, so it can't mix up the
  // two.
  app.services.patchState({ visitor: { account: "a1" } });
  await clickOn(app.page, "Sign in again");
  await clickOn(app.page, "Sign in");
  await untilWorkingIn(app, "Ann Lee");
  await untilNotified(app);

  app.services.patchState({ companies: { c1: { status: "suspended" } } });
  // The suspension is noticed by the request that opening the list sets off.
  await openCompanyList(app.page);
  await untilShown(app.page, "This workspace has been suspended. Logging out now.");
  await untilShown(app.page, "KORVANE");
  // The main process, too, must have dropped the account, not just the screen.
  expect(await app.page.call("authAPI.getAppContext")).toBeNull();
});

test("a link for another account waits for the user's word", async () => {
  const app = await launchSignedIn();
  // Asks for a new link at each call, so the second try doesn't depend on what "Cancel" did with
  // the first.
  const followLink = () => app.test.emit("open-url", app.services.signIn({ account: "a2" }).link);
  await followLink();
  await clickOn(app.page, "Cancel");
  await untilGone(app.page, "Confirm account switch?");
  expect(await screenText(app.page)).toContain("Ann Lee");

  await followLink();
  await clickOn(app.page, "Confirm switch");
  await untilWorkingIn(app, "王波");
});

test("a finished run becomes a notification, and a switch during another run asks first", async () => {
  const app = await launchSignedIn();
  await app.page.call("agentAPI.chat.request", makeChatRequest({ input: "hello" }));
  await expect.poll(async () => (await app.test.recorded()).map(({ kind }) => kind)).toContain("notification");

  // Called for its listening, before the request, so that the poll below can't miss the first
  // events.
  await app.page.heard("agentAPI.chat.onEvent");
  await app.page.call("agentAPI.chat.request", makeChatRequest({ requestId: "req_2", input: "slow" }));
  // An event shows that the slow run is under way; a switch before that might not have to ask.
  await expect.poll(() => app.page.heard("agentAPI.chat.onEvent")).not.toEqual([]);
  await chooseCompany(app.page, "Beta Trading");
  await untilShown(app.page, 'Switching to "Beta Trading" will affect the following');
  await clickOn(app.page, "Continue switching");
  // "Beta Trading" already stands in the question, so its name proves nothing until "Acme" is
  // gone.
  await untilGone(app.page, "Acme");
  await untilWorkingIn(app, "Beta Trading");
});

test("the sign-in screen speaks the system's language, and says when no service is set, and offers a restore all the same", async () => {
  // A plain http origin is given, and the screen must still say that no service is set.
  const env = { KORVANE_BUSINESS_ORIGIN: "http://plain.example" };
  const app = await launchKorvane({ env, state: { locale: "zh-TW" } });
  await untilShown(app.page, "此设备尚未配置 Korvane 服务");
  await clickOn(app.page, "导入备份数据");
  await untilShown(app.page, "1. 选择备份文件");
  await app.page.press("Escape");
  await untilGone(app.page, "1. 选择备份文件");
});

test("links of an MCP authorization reach neither page nor log, well-formed or not", async () => {
  const app = await launchByLink();
  await app.page.heard("desktopAPI.onDeepLink");
  // The first link carries the code twice and so is malformed. The second is a marker: once it is
  // heard, the one sent before it has had its turn.
  for (const link of ["korvane://mcp/oauth/callback?code=hush&code=2&state=s", "korvane://inbox"]) {
    await app.test.emit("second-instance", [link]);
  }
  await expect.poll(() => app.page.heard("desktopAPI.onDeepLink")).toEqual(["korvane://inbox"]);
  // "hush" is the code in the link of the launch as well as in the malformed one, so this covers
  // both.
  expect(JSON.stringify(app.log())).not.toContain("hush");
});

test("a person signs in through a real browser, though no URL scheme is registered", async () => {
  const app = await launchByLink();
  const url = `${app.services.consoleUrl}/auth/login?source=desktop&app=korvane&channel=prod`;
  await app.page.call("authAPI.openLoginBrowser", { attemptId: "1", url });
  // The command for starting the application again, with the same home folder, so that the second
  // start belongs to the running one.
  const secondLaunch = { command: [process.execPath, MAIN_SCRIPT], env: { HOME: app.home } };
  writeFileSync(join(app.services.dir, "app.json"), JSON.stringify(secondLaunch));

  const browser = await chromium.launch({ executablePath: findChromium(process.env) });
  // Registered at once, so that the browser is closed even when a later step fails.
  onTestFinished(() => browser.close());
  const tab = await browser.newPage();
  await tab.goto(url);
  await tab.getByText("Beta Trading").click();
  await tab.getByRole("button", { name: "Continue" }).click();
  await tab.getByText("You can return to Korvane").waitFor();
  await expectEverybodyOn(app, ANN_AT_BETA);
});

test("a restart by the watchdog keeps the services that the environment named", async () => {
  const app = await launchByLink();
  await untilReady(app);
  await app.test.answer("message", 1);
  // SIGSTOP freezes the main process without ending it: it exists but answers nothing, which is
  // what a watchdog has to notice.
  process.kill(await app.mainPid(), "SIGSTOP");
  await app.exited;
  // The settings file was removed before the launch, so the address can only have come from the
  // environment.
  expect(await settingsOfPage(app)).toContain(app.services.url);
});

function settingsOfPage({ page }: Korvane) {
  return page.evaluate(() => document.getElementById("settings")?.textContent);
}
