/*
 * Follows a session through sign-in, company switch, refresh, restart and sign-out, and through
 * failures in the middle of these. After most steps expectEverybodyOn compares the context with
 * the expected person and company, or with null when signed out. Faults, delays and the clock are
 * set on the services, while the agent is disturbed with signals to its process. A restart gives a
 * new handle, which is used for the page from then on.
 */
import { expect, test } from "vitest";
import { ANN, ANN_AT_BETA, expectEverybodyOn, WANG } from "./expectEverybodyOn.ts";
import type { Korvane } from "./launchKorvane.ts";
import { dialogsShown } from "./processWatching.ts";
import { shareKorvane } from "./shareKorvane.ts";

/**
 * No sign-in is asked for here, so launch hands over an application that is signed out.
 */
const launch = shareKorvane({ state: { secureStorage: true } });

/** Each test signs in for itself, as some count what the page hears of it. */
async function launchSignedIn(): Promise<Korvane> {
  const app = await launch();
  await app.signIn();
  return app;
}

test("a day's work: sign in, switch, lose the network, refresh, restart, become somebody else, sign out", async () => {
  const app = await launchSignedIn();
  const { services } = app;
  await expectEverybodyOn(app, ANN);
  expect(await app.page.call("authAPI.switchCompany", { companyId: "c2" })).toMatchObject({ status: "switched" });
  // Both contexts, in this order and each once: the switch doesn't pass through a signed-out state
  // that the page could notice.
  expect(await app.page.heard("authAPI.onAppContext")).toEqual([ANN, ANN_AT_BETA]);
  await expectEverybodyOn(app, ANN_AT_BETA);

  const reconnect = services.addFault({ path: "*", drop: "before" });
  // A refresh that can't reach the services fails, but the check below shows that it doesn't sign
  // anybody out.
  await expect(app.page.call("authAPI.ensureFreshSession", { forceRefresh: true })).rejects.toThrow();
  await expectEverybodyOn(app, ANN_AT_BETA);
  reconnect();

  // One hour ahead on the services' clock makes the current access token too old, which the 401
  // below depends on. The calls are cleared so that only refreshes from here on are counted.
  services.setClock({ advanceMs: 3_600_000 });
  services.clearCalls();
  expect(await app.page.evaluate(askThreeTimesAtOnce, services.url)).toEqual(Array(3).fill([401, 200]));
  // Three requests asked for a new token at the same time, yet a single refresh went out, and it
  // was for the company switched to.
  expect(services.calls({ path: "*/auth/refresh" })).toMatchObject([{ company: "c2", status: 200 }]);

  const next = await app.restart();
  await expectEverybodyOn(next, ANN_AT_BETA);
  // Succeeds only if the restarted application still has a refresh token that the services accept.
  await next.page.call("authAPI.ensureFreshSession", { forceRefresh: true });

  await next.page.heard("authAPI.onPendingDeepLinkRequest");
  // The application is running already, so the link reaches it as a request to decide on, and the
  // session stays as it is until the answer.
  await next.launchAgain({ args: [services.signIn({ account: "a2" }).link] });
  await expect
    .poll(() => next.page.heard("authAPI.onPendingDeepLinkRequest"))
    .toMatchObject([{ targetAccountId: "a2" }]);
  await expectEverybodyOn(next, ANN_AT_BETA);
  const { requestId } = await next.page.call("authAPI.getPendingDeepLinkRequest");
  await next.page.call("authAPI.resolvePendingDeepLinkRequest", { requestId, decision: "confirm" });
  await expectEverybodyOn(next, WANG);

  await next.page.heard("authAPI.onLogoutComplete");
  await next.page.call("authAPI.logout");
  expect(await next.page.heard("authAPI.onLogoutComplete")).toHaveLength(1);
  await expectEverybodyOn(next, null);
  // The log is searched as one string, so a match anywhere in its entries fails the test.
  expect(JSON.stringify(next.log())).not.toMatch(/eyJhbGci|\b(rt|ls)-\d+-/);
  // The sign-out has to be stored as well, or the restart would bring the person back.
  await expectEverybodyOn(await next.restart(), null);
});

/** In the page. Gives the two statuses of each request: with the old token, and with the one it then asked for. */
async function askThreeTimesAtOnce(api: string) {
  // This function is carried out in the page, so it can't use anything from this module and gets
  // the address as an argument.
  const { authAPI } = window;
  const ask = async ({ accessToken }: { accessToken: string | null }) => {
    const headers = { "X-App-Code": "quorell", Authorization: `Bearer ${accessToken}` };
    return (await fetch(`${api}/identity/v1/auth/me`, { headers })).status;
  };
  // Read once, so that all three requests carry the same old token.
  const old = await authAPI.getSnapshot();
  const refusals = await Promise.all([ask(old), ask(old), ask(old)]);
  // Starts only when all three refusals are in, so the three refreshes are asked for together.
  return Promise.all(
    refusals.map(async (refusal) => [refusal, await ask(await authAPI.ensureFreshSession({ forceRefresh: true }))]),
  );
}

test("with the agent killed in mid-switch, everybody is still on the old company", async () => {
  const app = await launchSignedIn();
  const { page } = app;
  await expectEverybodyOn(app, ANN);
  const { pid } = await page.call("agentAPI.getContextState");
  // A frozen agent can't answer, which holds the switch at the agent's stage for as long as the
  // test needs.
  process.kill(pid, "SIGSTOP");
  // Not awaited yet, as it can't finish before the agent is dealt with below.
  const switching = page.call("authAPI.switchCompany", { companyId: "c2" });
  await expect.poll(() => page.call("authAPI.getCompanySwitchDiagnostic")).toMatchObject({ stage: "agent_switch" });
  // SIGKILL also ends a stopped process, so the switch loses its agent halfway.
  process.kill(pid, "SIGKILL");

  expect(await switching).toMatchObject({ status: "failed" });
  await expectEverybodyOn(app, ANN);
  await expect.poll(() => page.call("agentAPI.getTransportState")).toMatchObject({ status: "connected" });
  // The page was never told of the other company, not even for a moment.
  expect(await page.heard("authAPI.onAppContext")).toEqual([ANN]);

  // The old company has to be the stored one too, and the failed attempt mustn't block a later
  // switch.
  const next = await app.restart();
  await expectEverybodyOn(next, ANN);
  await next.page.call("authAPI.switchCompany", { companyId: "c2" });
  await expectEverybodyOn(next, ANN_AT_BETA);
});

test("a refresh whose answer is lost ends, at the next one, in a sign-out that everybody hears of", async () => {
  const app = await launchSignedIn();
  const refresh = () => app.page.call("authAPI.ensureFreshSession", { forceRefresh: true });
  await app.page.heard("authAPI.onExpired");
  // The request gets through and only its answer is dropped, once. The services have then moved on
  // to a new token while the application still holds the old one.
  app.services.addFault({ path: "*/auth/refresh", drop: "after", times: 1 });
  await expect(refresh()).rejects.toThrow();
  // The second refresh presents the token already used up, so it is refused and the session ends.
  expect(await refresh()).toEqual({ status: "expired", accessToken: null });
  expect(await app.page.heard("authAPI.onExpired")).toEqual([{ reason: "revoked" }]);

  await app.signIn();
  await expectEverybodyOn(app, ANN);
  await expect.poll(() => app.page.call("agentAPI.getTransportState")).toMatchObject({ status: "connected" });
});

test("a quit in mid-refresh waits for the rotated token, so that the next run is still signed in", async () => {
  const app = await launchSignedIn();
  app.services.clearCalls();
  app.services.addFault({ path: "*/auth/refresh", delayMs: 2000, times: 1 });
  // The promise is thrown away, so evaluate returns while the refresh is still under way. The
  // catch is for a call cut off by the quit.
  await app.page.evaluate(() => void window.authAPI.ensureFreshSession({ forceRefresh: true }).catch(() => {}));
  // Makes sure that the request has arrived before the quit. The answer is held back for 2
  // seconds, so the restart falls in between.
  await app.services.wait({ path: "*/auth/refresh" });

  const next = await app.restart();
  await expect.poll(() => app.services.calls({ path: "*/auth/refresh" })).toMatchObject([{ status: 200 }]);
  // Had the quit lost the rotated token, this would end as expired, as in the test above.
  const refreshed = await next.page.call("authAPI.ensureFreshSession", { forceRefresh: true });
  expect(refreshed).toMatchObject({ status: "authenticated" });
});

test("the company's routing pack is taken after a sign-in, a company switch and a restart", async () => {
  const app = await launch();
  const ofRouting = () => app.log().filter(({ message }) => message.includes("[traffic-"));
  // The application is shared, so its log may hold such lines from earlier tests. Only those after
  // this count are looked at.
  const earlier = ofRouting().length;
  const lines = () => ofRouting().slice(earlier);
  const taken = () => lines().filter(({ message }) => message.includes("refresh updated")).length;
  await app.signIn();
  // Each count is waited for before the next step, so that every download belongs to one cause:
  // sign-in, switch, restart.
  await expect.poll(taken, { timeout: 20_000 }).toBe(1);
  await app.page.call("authAPI.switchCompany", { companyId: "c2" });
  await expect.poll(taken, { timeout: 20_000 }).toBe(2);
  const again = await app.restart();
  await expect.poll(taken, { timeout: 20_000 }).toBe(3);

  const downloads = app.services.calls({ path: "*/traffic-routing/pack" });
  // The restart takes the pack of the company that was switched to, not that of the sign-in.
  expect(downloads.map(({ company }) => company)).toEqual(["c1", "c2", "c2"]);
  expect(lines().filter(({ level }) => level === "warn")).toEqual([]);
  expect(await again.page.call("browserModeAPI.getTrafficLog")).toEqual({ entries: [] });
});

test("a sign-in link that starts the application is asked about, in the system's language", async () => {
  const app = await launch();
  // With nothing running, the link has to start the application and isn't handed to one that is
  // open.
  await app.quit();
  const started = await app.launchAgain({ args: [app.services.signIn().link], state: { locale: "zh-CN" } });
  // Button 1 is 登录. The default, button 0, is 取消, so signing in takes a deliberate choice.
  await started.test.answer("message", 1);
  await expectEverybodyOn(started, ANN);
  expect(await dialogsShown(started)).toMatchObject([{ buttons: ["取消", "登录"], defaultId: 0 }]);
});
