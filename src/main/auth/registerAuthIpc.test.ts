/*
 * Calls the auth channels as a page would and checks both the answers and what the main process
 * keeps. The cases cover failed launches of the sign-in page, the profile in error reports,
 * acknowledged company switches, the lock held by a backup, the development login and the names
 * for analytics. Each test starts its own session, so faults and gates set in one do not reach the
 * next.
 */
import { expect, test } from "vitest";
import { ANN, ANN_AT_BETA, startTestSession } from "./session.fixture.ts";

// The first two requests are refused by the check, the second with no attempt ID to return. The
// third passes, as a scheme in capitals is still https, and fails only at the launch because of
// `openError`.
test.each([
  [{ attemptId: "7", url: "file:///etc/passwd" }, "7", "AUTH_LOGIN_URL_INVALID", "request-validation"],
  [undefined, "invalid-request", "AUTH_LOGIN_URL_INVALID", "request-validation"],
  [{ attemptId: "7", url: "HTTPS://console.example/" }, "7", "AUTH_BROWSER_LAUNCH_FAILED", "native-launch"],
])("opening the sign-in page with %j is answered and reported as failed", async (request, attemptId, code, stage) => {
  const session = await startTestSession({ signedIn: false });
  await session.shell.test.set({ openError: "no browser" });
  const result = await session.ask("auth:open-login-browser", request);
  expect(result).toMatchObject({ status: "failed", attemptId, code, capture: { status: "requested" } });
  expect(await session.reports()).toMatchObject([
    {
      event_id: result.capture.eventId,
      fingerprint: ["auth-login-browser", code, stage, "linux"],
      contexts: { auth_login: { senderDestroyed: false } },
      extra: { raw_diagnostic_json: expect.stringContaining(result.diagnosticId) },
    },
  ]);
});

test("error reports carry the profile of the committed context only, and lose it with that context", async () => {
  const session = await startTestSession();
  const page = session.shell.test.page();
  const identity = async () => (await page.raw("error-report:get-identity", [])).identity;
  // This profile names a company that is not the committed one, so it is ignored; otherwise its
  // email would show up below.
  await page.raw("auth:report-profile", [{ ...ANN_AT_BETA, email: "other@example.com" }]);
  await page.raw("auth:report-profile", [{ ...ANN, displayName: "Ann" }]);
  expect(await identity()).toEqual({ ...ANN, name: "Ann", email: null });

  await session.ask("auth:switchCompany", { companyId: "c2" });
  // The account is the same, but the profile was reported for the former company and does not
  // carry over.
  expect(await identity()).toEqual({ ...ANN_AT_BETA, name: null, email: null });
  await session.ask("auth:logout");
  expect(session.agent.syncErrorReportIdentity).toHaveBeenLastCalledWith({ generation: 4, identity: null });
  expect(session.heard("error-report:identity")).toHaveLength(4);
});

test("a page's acknowledgement ends a switch only when it names the committed company", async () => {
  const { ask } = await startTestSession();
  await ask("auth:switchCompany", { companyId: "c2" });
  const { attemptId, stage } = await ask("diagnostics:company-switch:get");
  expect(stage).toBe("renderer_ready");
  const applied = { attemptId, contextReady: true, portConnected: true, accessStatus: "ready", generation: 1 };
  // The wrong company must leave the attempt open, or the correct acknowledgement after it would
  // find nothing to end.
  expect(await ask("diagnostics:company-switch:ack", { ...applied, companyId: "c1" })).toBe(false);
  expect(await ask("diagnostics:company-switch:ack", { ...applied, companyId: "c2" })).toBe(true);
  expect(await ask("diagnostics:company-switch:get")).toBeNull();
});

test("nothing changes the session while a backup has the stores", async () => {
  const { ask, writeGate } = await startTestSession();
  // The gate is never left in this test, so all three requests meet it closed.
  await writeGate.enter();
  const refusal = { code: "DATA_TRANSFER_IN_PROGRESS" };
  await expect(ask("auth:ensureFreshSession")).rejects.toMatchObject(refusal);
  await expect(ask("auth:switchCompany", { companyId: "c2" })).rejects.toMatchObject(refusal);
  await expect(ask("auth:logout")).rejects.toMatchObject(refusal);
});

test.each([false, true])("the development login works only unpackaged (packaged: %s)", async (isPackaged) => {
  const session = await startTestSession({ signedIn: false, isPackaged });
  // In a packaged app the call is expected to fail, so its outcome is swallowed here and the
  // resulting context is checked instead.
  await Promise.allSettled([session.ask("auth:debugLogin")]);
  await session.expectEverybodyOn(isPackaged ? null : ANN);
});

test("the names for analytics are read once for all who ask, outlast a broken answer, and end with the token", async () => {
  const { auth, services, coordinator } = await startTestSession();
  // Forgets the calls made while the session started, so the count below covers the two concurrent
  // reads alone.
  services.clearCalls();
  await Promise.all([auth.refreshTelemetryIdentity(), auth.refreshTelemetryIdentity()]);
  expect(services.calls({ path: "*/me" })).toHaveLength(1);

  // The read is rejected, yet the names from the earlier one are kept.
  services.addFault({ path: "*/me", cut: true });
  await expect(auth.refreshTelemetryIdentity()).rejects.toThrow();
  expect(auth.getTelemetryIdentity()).toMatchObject({ ...ANN, companyName: "Acme", orgUnitName: "Sales" });
  // A forced refresh replaces the token, and the names read with the old one go with it.
  await coordinator.ensureFreshSession({ forceRefresh: true });
  expect(auth.getTelemetryIdentity()).toBeNull();
});
