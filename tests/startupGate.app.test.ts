import type { TestPage } from "@korvane/shell/testing";
import { expect, test } from "vitest";
import { accessibilityFaults } from "./accessibilityFaults.ts";
import { patiently } from "./chatInWindow.ts";
import { chooseCompany, openCompanyList } from "./navigationInWindow.ts";
import { clickOn, screenText, untilGone, untilShown } from "./onScreen.ts";
import { shareKorvane } from "./shareKorvane.ts";

/** The first one is the main process's, before it commits the session. */
const PAGES_ACCESS_CALLS = { path: "/identity/v1/auth/me", skip: 1 };

const launch = shareKorvane();

/** Where Tab puts the focus: on a control that is in sight, on one under a cover, or nowhere. */
async function tabStop(page: TestPage): Promise<string> {
  await page.press("Tab");
  return page.evaluate(() => {
    if (document.activeElement === document.body) return "nowhere";
    return document.elementFromPoint(innerWidth - 9, 99)?.closest("[data-cover]") ? "covered" : "in sight";
  });
}

async function expectNothingCoveredInReach(page: TestPage): Promise<void> {
  expect([await tabStop(page), await tabStop(page), await tabStop(page)]).not.toContain("covered");
}

test("access that is unavailable offers Retry, and comes back unasked", async () => {
  const { page, services } = await launch();
  services.addFault({ ...PAGES_ACCESS_CALLS, status: 503 });
  await clickOn(page, "Sign in");
  await expect
    .poll(() => screenText(page), patiently)
    .toMatch(/Access blocked.*access-unavailable.*Retry.*Sign in again/s);
  expect(await accessibilityFaults(page)).toEqual([]);
  services.clearFaults();
  await expect.poll(() => screenText(page), patiently).toContain("Ann Lee");
});

test("a committed session whose access hangs is never called a failed login", async () => {
  const { page, services } = await launch();
  services.addFault({ ...PAGES_ACCESS_CALLS, hang: true });
  await page.evaluate(() => {
    const { body } = document;
    const note = () => body.textContent.includes("Login failed") && body.toggleAttribute("data-login-failed", true);
    new MutationObserver(note).observe(body, { childList: true, subtree: true });
  });
  await clickOn(page, "Sign in");
  // Three tries of 10 s each outlast the 30 s that a sign-in has.
  await expect.poll(() => screenText(page), { ...patiently, interval: 1000 }).toContain("Network error");
  expect(await page.evaluate(() => document.body.hasAttribute("data-login-failed"))).toBe(false);
});

test("no key reaches what the starting mask or a company switch covers", async () => {
  const app = await launch();
  await app.signIn();
  const { page } = app;
  await untilShown(page, "Ann Lee");
  // The page stays under the mask until its port comes, at the third try.
  for (let delivery = 0; delivery < 2; delivery++) await app.test.loseNext("agent:renderer-port");
  const { pid } = await page.call("agentAPI.getContextState");
  await page.reload();
  await untilShown(page, "Ann Lee");
  await expectNothingCoveredInReach(page);
  await untilGone(page, "is starting");
  await expect.poll(() => tabStop(page)).toBe("in sight");

  process.kill(pid, "SIGSTOP");
  await chooseCompany(page, "Beta Trading");
  await untilShown(page, "Switching company");
  await expectNothingCoveredInReach(page);
  process.kill(pid, "SIGCONT");
  await untilGone(page, "Switching company");
  await expect.poll(() => tabStop(page)).toBe("in sight");
});

test("a refusal is shown at once, in the service's words", async () => {
  const { page, services, signIn } = await launch();
  await signIn();
  const companies = { path: "/identity/v1/auth/workspaces" };
  services.addFault({ ...companies, status: 404 });
  services.addFault({ path: "/identity/v1/workspaces", status: 400, body: { message: "This name is taken." } });
  await openCompanyList(page);
  await untilShown(page, "Unable to load organizations");
  expect(services.calls(companies)).toHaveLength(1);

  await clickOn(page, "Create organization");
  await page.click("#create-organization-name");
  await page.type("Acme");
  await page.press("Enter");
  await untilShown(page, "This name is taken.");
  expect(await accessibilityFaults(page)).toEqual([]);
});
