import { expect, test } from "vitest";
import { accessibilityFaults } from "./accessibilityFaults.ts";
import { logOut, openPage } from "./navigationInWindow.ts";
import { clickOn, untilShown } from "./onScreen.ts";
import { launchWithPanel, textOf, untilReads } from "./panelInWindow.ts";

const STORE = "[data-slot=app-store]";
const SEARCH = `${STORE} input`;

test("applications come once the gateway is back, are found by category and name, and Lark is connected", async () => {
  const outage = { path: "*/app/list", status: 503 };
  const { page, services, restart } = await launchWithPanel({
    prepare: ({ services }) => services.addFault(outage),
  });
  await openPage(page, "appstore");
  await untilReads(page, STORE, "Unable to load applications");
  await page.waitFor(`${STORE} [aria-label="Connect Lark"]`);
  services.clearFaults();
  services.addFault({ path: outage.path, delayMs: 1000 });
  await clickOn(page, "Retry");
  // They arrive while another tab is in front.
  await openPage(page, "skills");
  await expect.poll(() => page.evaluate(() => document.querySelector("[data-app=TIKTOK]") !== null)).toBe(true);
  await openPage(page, "appstore");
  await untilReads(page, `${STORE} nav [aria-current]`, "My apps");
  expect(await accessibilityFaults(page, STORE)).toEqual([]);

  await clickOn(page, "Productivity tools");
  // The page's own scrolling: asking for the card's place would bring it into view.
  const notionTop = () => page.evaluate(() => document.querySelector("[data-app=NOTION]")?.getBoundingClientRect().top);
  await expect.poll(notionTop).toBeLessThan(750);
  await untilReads(page, `${STORE} nav [aria-current]`, "Productivity tools");
  await page.click(SEARCH);
  await page.type("tik");
  await page.click(`${STORE} [aria-label="Connect Lark"]`);
  await openPage(page, "appstore");
  await untilReads(page, `${STORE} [data-plugin=lark]`, "Awaiting Lark authorization");

  const next = await restart({ state: { locale: "zh-CN" } });
  await untilReads(next.page, STORE, "TikTok Shop");
  expect(await textOf(next.page, STORE)).not.toContain("Vendor Central");
  await clickOn(next.page, "管理应用");
  const lastVisit = () => JSON.stringify(services.calls({ service: "visit" }).at(-1)?.body);
  await expect.poll(lastVisit).toContain("/desktop/handoff");
  services.addFault({ path: "*/auth/sessions", status: 500 });
  await clickOn(next.page, "管理应用");
  await untilShown(next.page, "无法打开浏览器");

  await logOut(next.page);
  await next.signIn({ account: "a2" });
  await openPage(next.page, "appstore");
  await next.page.waitFor(`${STORE} [data-app=TIKTOK]`);
  expect(await textOf(next.page, STORE)).not.toContain("管理应用");
}, 120_000);
