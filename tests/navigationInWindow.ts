import type { TestPage } from "@korvane/shell/testing";
import { expect } from "vitest";
import { clickOn } from "./onScreen.ts";

// Finding one's way as the user does, with the mouse: in either language, and with the navigation expanded or not.

type Place = "home" | "browser" | "inbox" | "analysis" | "schedule" | "skills" | "appstore" | "settings";

/** Waits until the workbench can be used. The page's own content may still be loading afterwards. */
export async function openPage(page: TestPage, place: Place): Promise<void> {
  await page.click(`[data-nav-item=${place === "schedule" ? "scheduled-tasks" : place}]`);
}

export async function openCompanyList(page: TestPage): Promise<void> {
  await page.click("[data-account-item=switch-organization]");
}

/** Only chooses the company: a question about running work, and the switch itself, are the test's to wait for. */
export async function chooseCompany(page: TestPage, name: string): Promise<void> {
  await openCompanyList(page);
  await clickOn(page, name);
}

/** Until the other company's workbench can be used. */
export async function switchCompany(page: TestPage, name: string): Promise<void> {
  await chooseCompany(page, name);
  await page.waitFor(`[data-company="${name}"]`);
  await expect.poll(() => page.call("authAPI.getCompanySwitchDiagnostic")).toBeNull();
  await page.pointOf(`[data-company="${name}"]`);
}

/** Until the session has ended. */
export async function logOut(page: TestPage): Promise<void> {
  await page.click("[data-account-item=logout]");
  await expect.poll(() => page.call("authAPI.getAppContext")).toBeNull();
}
