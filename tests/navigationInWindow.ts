import type { TestPage } from "@korvane/shell/testing";
import { expect } from "vitest";
import { clickOn } from "./onScreen.ts";

// Finding one's way as the user does, with the mouse: in either language, and with the navigation expanded or not.

type Place = "home" | "browser" | "inbox" | "analysis" | "schedule" | "skills" | "appstore" | "settings";
type AccountItem =
  | "switch-organization"
  | "settings"
  | "enterprise-management"
  | "feedback"
  | "help"
  | "check-for-updates"
  | "contact-us"
  | "logout";

/** Of the tab in front. Some pages have tabs of their own, which only a page around them hides. */
export const SHOWN_PAGE = "[role=tabpanel]:not([hidden], [hidden] *)";

/** Waits until the workbench can be used. The page's own content may still be loading afterwards. */
export async function openPage(page: TestPage, place: Place): Promise<void> {
  if (place === "settings") await chooseFromAccountMenu(page, place);
  else await page.click(`[data-nav-item=${place === "schedule" ? "scheduled-tasks" : place}]`);
}

export async function chooseFromAccountMenu(page: TestPage, item: AccountItem): Promise<void> {
  await page.click("[data-slot=account-button]");
  await page.click(`[data-account-item=${item}]`);
}

export async function openCompanyList(page: TestPage): Promise<void> {
  await chooseFromAccountMenu(page, "switch-organization");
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
  await chooseFromAccountMenu(page, "logout");
  await page.click("[data-slot=confirm-logout]");
  await expect.poll(() => page.call("authAPI.getAppContext")).toBeNull();
}
