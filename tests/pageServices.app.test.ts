/*
 * Calls the page's own service functions inside the running window, through window.standIns of a
 * special build, and checks the outcome in the calls and state of the local services. The build is
 * made once before the tests, and its main script is put into the options that the launches share.
 * A test starts signed in at Acme with no request of the page still running, so the recorded calls
 * can be compared exactly.
 */
import { beforeAll, expect, test } from "vitest";
import { connect } from "./chatInWindow.ts";
import { ANN, ANN_AT_BETA } from "./expectEverybodyOn.ts";
import type { Korvane, KorvaneOptions } from "./launchKorvane.ts";
import { shareKorvane } from "./shareKorvane.ts";
import { buildWithStandIns } from "./stand-ins/buildWithStandIns.ts";

const options: KorvaneOptions = { signIn: true, state: { secureStorage: true } };
const launch = shareKorvane(options);

// shareKorvane was given the options before the build existed, so the path is written into that
// same object. Vitest runs the returned function after the tests, which removes the build.
beforeAll(async () => {
  const build = await buildWithStandIns();
  options.mainScript = build.mainScript;
  return build.remove;
});

async function launchAtAcme(): Promise<Korvane> {
  const app = await connect(await launch());
  await app.page.waitFor("textarea#c1");
  // The page reads its access again when the agent is ready. That request must not meet what a test sets up.
  await expect.poll(() => app.page.evaluate(() => window.standIns.queryClient.isFetching())).toBe(0);
  return app;
}

test("an unsaved draft is frozen and saved before a company switch and before a quit", async () => {
  const app = await launchAtAcme();
  const storedDraft = ({ page }: Korvane, scope: object) =>
    page.call("chatComposerDraftAPI.load", { scope, draftKey: "new" });
  await app.page.click("textarea#c1");
  await app.page.type("Raise the bids");
  await app.page.call("authAPI.switchCompany", { companyId: "c2" });

  // Waits for the field of the new company to accept typing; a field that is still frozen would
  // swallow the text.
  await app.page.click("textarea#c2:read-write");
  await app.page.type("给保温杯写标题");
  // Nothing is stored yet, so the draft found after the restart can only have been saved on the
  // way out.
  expect(await storedDraft(app, ANN_AT_BETA)).toBeNull();
  const next = await app.restart();

  await next.page.waitFor("textarea#c2");
  expect(await storedDraft(next, ANN_AT_BETA)).toMatchObject({ text: "给保温杯写标题" });
  await next.page.call("authAPI.switchCompany", { companyId: "c1" });
  expect(await storedDraft(next, ANN)).toMatchObject({ text: "Raise the bids" });
});

test("three requests that meet an expired token cause one refresh, and all go through", async () => {
  const { page, services } = await launchAtAcme();
  const path = "/identity/v1/auth/workspaces";
  services.setClock({ advanceMs: 2 * 3600_000 });

  // All three start in one call inside the page, so none can profit from a refresh that another
  // has finished.
  const lists = await page.evaluate(() => Promise.all([1, 2, 3].map(window.standIns.listCompanies)));
  expect(lists.map(({ length }) => length)).toEqual([3, 3, 3]);
  const statuses = services.calls({ path }).map(({ status }) => status);
  expect(statuses.sort()).toEqual([200, 200, 200, 401, 401, 401]);
  // An array pattern also fixes the length: a second refresh would fail here.
  expect(services.calls({ path: "*/auth/refresh" })).toMatchObject([{ status: 200 }]);
});

test("an uploaded file can be read at its public address, and turn feedback reaches the business API", async () => {
  const { page, services } = await launchAtAcme();
  const readBack = await page.evaluate(async () => {
    const { createObjectStorageClient, fetchUploadCredentials } = window.standIns;
    const storage = createObjectStorageClient(await fetchUploadCredentials());
    // Chinese letters, a space and brackets in the name must survive the way into the address and
    // back.
    const { url } = await storage.put("korvane/头像/a (1).txt", new Blob(["Ann"], { type: "text/plain" }));
    return (await fetch(url)).text();
  });
  expect(readBack).toBe("Ann");

  await page.evaluate(() =>
    window.standIns.createFeedbackSyncHandler()({
      sessionId: "s1",
      turnId: "t1",
      value: "down",
      feedbackSurface: "turn_end",
      terminalStatus: "completed",
    }),
  );
  expect(services.calls({ path: "*/turn-feedbacks" })).toMatchObject([
    { status: 200, account: "a1", company: "c1", body: { company_name: "Acme", value: "down", tags: [] } },
  ]);
});

test("a handoff signs a frame and the system's browser in to the console, even with an expired token", async () => {
  const { page, services } = await launchAtAcme();
  // The token runs out before the first handoff is asked for, so a refresh has to come in between.
  services.setClock({ advanceMs: 2 * 3600_000 });
  await page.evaluate(async () => {
    const src = await window.standIns.createHandoffUrl("/erp/vendor/orders");
    document.body.append(Object.assign(document.createElement("iframe"), { src }));
  });
  await expect.poll(() => services.calls({ path: "/erp/vendor/orders" })).toMatchObject([{ status: 200 }]);

  await page.evaluate(() => window.standIns.openWebAdminHandoff("/app/enterprise/my-apps"));
  expect(JSON.stringify(services.calls({ service: "visit" }).at(-1)?.body)).toContain("/desktop/handoff?sessionId=");
  // No handoff is left over: both the frame's and the browser's have been used up.
  expect(services.state().handoffs).toEqual({});

  // Turns the refusal into its status inside the page, as a plain number that evaluate can hand
  // back.
  const refused = () => window.standIns.createHandoffUrl("/erp/restricted/list").catch(({ status }) => status);
  expect(await page.evaluate(refused)).toBe(403);
  expect(await page.call("authAPI.getAppContext")).toEqual(ANN);
});
