import { chatRequest } from "@korvane/agent-core/testing";
import { expect, test } from "vitest";
import { accessibilityFaults } from "./accessibilityFaults.ts";
import { connect, orderFault, run, snapshot } from "./chatInWindow.ts";
import { type Korvane, launchKorvane } from "./launchKorvane.ts";
import { openPage } from "./navigationInWindow.ts";
import { clickOn, screenText, untilGone, untilShown } from "./onScreen.ts";

const PAGE = "[role=tabpanel]:not([hidden])";

const showSection = ({ page }: Korvane, position: number) => page.click(`${PAGE} nav button:nth-of-type(${position})`);

/** In the order of the page's selects, and of the list's options. */
async function choose({ page }: Korvane, select: number, option: number): Promise<void> {
  await page.evaluate(
    (selects: string, index: number) => document.querySelectorAll(selects)[index]?.setAttribute("data-test-select", ""),
    `${PAGE} [role=combobox]`,
    select,
  );
  await page.click("[data-test-select]:enabled");
  await page.click(`[role=option]:nth-child(${option})`);
  await page.evaluate(() => document.querySelector("[data-test-select]")?.removeAttribute("data-test-select"));
}

async function answerTo(app: Korvane, request: string): Promise<string> {
  const { sessionId } = await run(app, chatRequest(request));
  return JSON.stringify((await snapshot(app, sessionId)).messages.at(-1)?.parts);
}

const trayMenu = async ({ test }: Korvane) => (await test.tray())?.menu.join();

test("a language reaches page, tray and agent, or none of them; a new picture is in the account menu; each card fails alone", {
  timeout: 180_000,
}, async () => {
  const env = { KORVANE_AGENT_SPEED: "0", KORVANE_AGENT_FAULTS: "1" };
  const app = await connect(await launchKorvane({ signIn: true, env }));
  const { page, services } = app;
  await page.resize(1440, 900);
  await openPage(page, "settings");
  await untilShown(page, "Display Name");

  await orderFault(app, { control: "preference.update", error: { code: "INTERNAL_ERROR", message: "No" } });
  await choose(app, 0, 3);
  await expect.poll(() => JSON.stringify(app.log())).toContain("preference.update ✗");
  await untilShown(page, "Follow system");
  await expect.poll(() => trayMenu(app)).toContain("Open Korvane");
  expect(await answerTo(app, "todo")).toContain("All three steps are done.");

  await choose(app, 0, 3);
  await untilShown(page, "显示名称");
  await expect.poll(() => trayMenu(app)).toContain("打开 Korvane");
  expect(await answerTo(app, "todo")).toContain("三个步骤都已完成。");
  await choose(app, 0, 2);
  await untilShown(page, "Display Name");

  await page.evaluate(async (input: string) => {
    const picture = new OffscreenCanvas(600, 400);
    picture.getContext("2d")?.fillRect(100, 0, 400, 400);
    const files = new DataTransfer();
    files.items.add(new File([await picture.convertToBlob()], "me.png", { type: "image/png" }));
    const chooser = document.querySelector<HTMLInputElement>(input);
    if (chooser) chooser.files = files.files;
    chooser?.dispatchEvent(new Event("change", { bubbles: true }));
  }, `${PAGE} input[type=file]`);
  await untilShown(page, "Upload Avatar");
  expect(await accessibilityFaults(page, "[data-slot=dialog-popup]")).toEqual([]);
  await clickOn(page, "Save Changes");
  await untilGone(page, "Upload Avatar");
  const widthInMenu = () => document.querySelector<HTMLImageElement>("[data-slot=account-button] img")?.naturalWidth;
  await expect.poll(() => page.evaluate(widthInMenu)).toBe(256);
  const avatars = Object.entries(services.state().objects).filter(([path]) => path.startsWith("/korvane/avatar/"));
  expect(avatars).toEqual([[expect.stringMatching(/\/[\da-f-]{36}\.jpg$/), { contentType: "image/jpeg" }]]);
  expect(await accessibilityFaults(page, PAGE)).toEqual([]);

  services.addFault({ path: "/identity/v1/auth/sessions", status: 500, times: 1 });
  await clickOn(page, "Manage");
  await untilShown(page, "Login state sync failed.");
  await clickOn(page, "Manage");
  const handedOver = () => services.calls({ path: "/identity/v1/auth/sessions" }).at(-1);
  await expect.poll(handedOver).toMatchObject({ status: 200, body: { targetPath: "/app/account/security" } });

  services.addFault({ path: "*/usage/distribution", status: 500, times: 1 });
  await showSection(app, 2);
  await untilShown(page, "Failed to load data");
  await untilShown(page, "/ 5,000");
  await untilShown(page, "korvane-swift");
  expect(await accessibilityFaults(page, PAGE)).toEqual([]);
  await clickOn(page, "Retry");
  await page.waitFor(`${PAGE} .recharts-bar-rectangle`);

  await showSection(app, 3);
  await choose(app, 0, 3);
  expect(await answerTo(app, "todo")).toContain("三个步骤都已完成。");
  expect(await screenText(page)).toContain("Response Language");
  expect(await accessibilityFaults(page, PAGE)).toEqual([]);
  await answerTo(app, "remember I ship on Mondays");
  await clickOn(page, "Manage");
  await page.movePointer("[data-slot=dialog-popup] li");
  await page.click('[data-slot=dialog-popup] [aria-label="Delete memory"]');
  await untilShown(page, "Delete this memory?");
  expect(await accessibilityFaults(page, "[data-slot=popover-content]")).toEqual([]);
  await page.press("Escape");
  await untilGone(page, "Delete this memory?");
  await page.click('[data-slot=dialog-popup] [aria-label="Delete memory"]');
  await clickOn(page, "Delete");
  await untilShown(page, "No saved memories yet.");
  await page.press("Escape");
  await untilGone(page, "Saved Memories");
  await showSection(app, 5);
  expect(await accessibilityFaults(page, PAGE)).toEqual([]);
});
