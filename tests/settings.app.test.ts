/*
 * Goes through the settings page section by section, then carries the result to a second
 * application by export and import. Each helper works on the page as the one before has left it,
 * so their order counts, as does the language on screen at that point. A setting is checked
 * wherever it should have an effect: in the window, the tray and the agent's answers. Most
 * sections are also checked for accessibility faults.
 */
import { join } from "node:path";
import { chatRequest } from "@korvane/agent-core/testing";
import { expect, test } from "vitest";
import { accessibilityFaults } from "./accessibilityFaults.ts";
import { connect, orderFault, patiently, run, snapshot } from "./chatInWindow.ts";
import { type Korvane, launchKorvane } from "./launchKorvane.ts";
import { openPage, SHOWN_PAGE } from "./navigationInWindow.ts";
import { clickOn, screenText, untilGone, untilShown } from "./onScreen.ts";

const DIALOG = "[data-slot=dialog-popup]";
/**
 * In the order of the buttons in the navigation, because showSection goes by position: usage is at
 * index 1, so it is the second button. Names wouldn't do, as they change with the language.
 */
const SECTIONS = ["general", "usage", "personalization", "data-transfer", "notifications"] as const;

const showSection = ({ page }: Korvane, section: (typeof SECTIONS)[number]) =>
  page.click(`${SHOWN_PAGE} nav button:nth-of-type(${SECTIONS.indexOf(section) + 1})`);

/** From the section's first list. */
async function choose({ page }: Korvane, option: "Auto" | "English" | "Simplified Chinese"): Promise<void> {
  // Takes away the mark of an earlier call, which could still sit on another list and draw the
  // click there.
  await page.evaluate(() => document.querySelector("[data-test-select]")?.removeAttribute("data-test-select"));
  const markFirst = (lists: string) => document.querySelector(lists)?.toggleAttribute("data-test-select") ?? false;
  // The list may be missing or disabled at first. Marking then gives false and is tried again,
  // until the first enabled list carries the mark.
  await expect.poll(() => page.evaluate(markFirst, `${SHOWN_PAGE} [role=combobox]:enabled`)).toBe(true);
  await page.click("[data-test-select]");
  // Options are also chosen by position, so this works in both languages: English is the second.
  await page.click(`[role=option]:nth-child(${["Auto", "English", "Simplified Chinese"].indexOf(option) + 1})`);
}

/**
 * Runs a chat and looks at its last message, which shows the language that the agent itself works
 * with.
 */
async function expectAnswer(app: Korvane, text: string): Promise<void> {
  const { sessionId } = await run(app, chatRequest("todo"));
  expect(JSON.stringify((await snapshot(app, sessionId)).messages.at(-1)?.parts)).toContain(text);
}
const ENGLISH = "All three steps are done.";
const CHINESE = "三个步骤都已完成。";

const untilTrayReads = ({ test }: Korvane, label: string) =>
  expect.poll(async () => (await test.tray())?.menu).toContain(label);

async function changeLanguage(app: Korvane): Promise<void> {
  const { page } = app;
  // The first attempt is refused by the agent. The window, the tray and the answers must then all
  // have stayed in English.
  await orderFault(app, { control: "preference.update", error: { code: "INTERNAL_ERROR", message: "No" } });
  await choose(app, "Simplified Chinese");
  // Waits until the refusal is in the log. The checks below would otherwise pass simply because
  // nothing had happened yet.
  await expect.poll(() => JSON.stringify(app.log())).toContain("preference.update ✗");
  await untilShown(page, "Follow system");
  await untilTrayReads(app, "Open Korvane");
  await expectAnswer(app, ENGLISH);

  await choose(app, "Simplified Chinese");
  await untilShown(page, "显示名称");
  await untilTrayReads(app, "打开 Korvane");
  await expectAnswer(app, CHINESE);
  // Back to English, which the texts looked for in the next steps depend on.
  await choose(app, "English");
  await untilShown(page, "Display Name");
}

async function uploadPicture({ page, services }: Korvane): Promise<void> {
  await page.evaluate(async (input: string) => {
    // The picture is wider than high, with a filled square of 400 by 400 in its middle, from x =
    // 100 to x = 500.
    const picture = new OffscreenCanvas(600, 400);
    picture.getContext("2d")?.fillRect(100, 0, 400, 400);
    // A file input takes only a FileList, and a DataTransfer is a way to make one. Setting it from
    // a script fires no event, so the change event is sent by hand.
    const chosen = new DataTransfer();
    chosen.items.add(new File([await picture.convertToBlob()], "me.png", { type: "image/png" }));
    const chooser = document.querySelector<HTMLInputElement>(input);
    if (chooser) chooser.files = chosen.files;
    chooser?.dispatchEvent(new Event("change", { bubbles: true }));
  }, `${SHOWN_PAGE} input[type=file]`);
  await untilShown(page, "Upload Avatar");
  expect(await accessibilityFaults(page, DIALOG)).toEqual([]);
  await clickOn(page, "Save Changes");
  await untilGone(page, "Upload Avatar");
  const widthInMenu = () => document.querySelector<HTMLImageElement>("[data-slot=account-button] img")?.naturalWidth;
  // The source is 600 wide, so 256 shows that the menu has the processed picture and not the
  // chosen file.
  await expect.poll(() => page.evaluate(widthInMenu)).toBe(256);
  const avatars = Object.entries(services.state().objects).filter(([path]) => path.startsWith("/korvane/avatar/"));
  // Exactly one object is stored, and it is a JPEG although a PNG was chosen.
  expect(avatars).toEqual([[expect.stringMatching(/\/[\da-f-]{36}\.jpg$/), { contentType: "image/jpeg" }]]);
}

async function openAccountSecurity({ page, services }: Korvane): Promise<void> {
  // Fails one time only, so the first click shows the message and the second one gets through.
  services.addFault({ path: "/identity/v1/auth/sessions", status: 500, times: 1 });
  await clickOn(page, "Manage");
  await untilShown(page, "Login state sync failed.");
  await clickOn(page, "Manage");
  // The last call is the one that counts, as the failed one is recorded too.
  const handedOver = () => services.calls({ path: "/identity/v1/auth/sessions" }).at(-1);
  await expect.poll(handedOver).toMatchObject({ status: 200, body: { targetPath: "/app/account/security" } });
}

async function readUsage(app: Korvane): Promise<void> {
  const { page, services } = app;
  // Only the distribution fails. The other figures have to appear beside its error.
  services.addFault({ path: "*/usage/distribution", status: 500, times: 1 });
  await showSection(app, "usage");
  for (const text of ["Failed to load data", "/ 5,000", "korvane-swift"]) await untilShown(page, text);
  expect(await accessibilityFaults(page, SHOWN_PAGE)).toEqual([]);
  await clickOn(page, "Retry");
  await page.waitFor(`${SHOWN_PAGE} .recharts-bar-rectangle`);
}

async function personalize(app: Korvane): Promise<void> {
  const { page } = app;
  await showSection(app, "personalization");
  // Here the first list sets the language of the answers alone: the agent replies in Chinese while
  // the page stays in English.
  await choose(app, "Simplified Chinese");
  await expectAnswer(app, CHINESE);
  expect(await screenText(page)).toContain("Response Language");
  expect(await accessibilityFaults(page, SHOWN_PAGE)).toEqual([]);

  // The chat is what creates the memory that is deleted below.
  await run(app, chatRequest("remember I ship on Mondays"));
  await clickOn(page, "Manage");
  const askToDelete = async () => {
    await page.movePointer(`${DIALOG} li`);
    await page.click(`${DIALOG} [aria-label="Delete memory"]`);
    await untilShown(page, "Delete this memory?");
  };
  await askToDelete();
  expect(await accessibilityFaults(page, "[data-slot=popover-content]")).toEqual([]);
  // Only the question goes away.
  await page.press("Escape");
  await untilGone(page, "Delete this memory?");
  // Asking again works only if Escape has left both the dialog and the memory in place.
  await askToDelete();
  await clickOn(page, "Delete");
  await untilShown(page, "No saved memories yet.");
  await page.press("Escape");
  await untilGone(page, "Saved Memories");
}

async function exportTo(path: string, app: Korvane): Promise<void> {
  const { page, test } = app;
  await showSection(app, "data-transfer");
  await untilShown(page, "1 个账号 · 1 个企业");
  expect(await accessibilityFaults(page, SHOWN_PAGE)).toEqual([]);
  // The answer to the save dialog is laid ready before the click that opens it.
  await test.answer("save", path);
  await clickOn(page, "导出本地数据");
  await expect.poll(() => screenText(page), patiently).toContain("本地数据已导出。");
  // The agent's restart has built the page anew.
  await untilShown(page, "导入备份数据");
}

async function importFrom(path: string, app: Korvane): Promise<void> {
  const { page, test } = app;
  await showSection(app, "data-transfer");
  await test.answer("open", [path]);
  await clickOn(page, "Select backup file");
  await untilShown(page, "This import will replace this device's transferable data.");
  await page.click(`${SHOWN_PAGE} section:last-child [role=switch]`);
  await clickOn(page, "Import and restart");
  // The import ends the application and starts it again. The same handle is used for the window
  // that follows.
  await app.exited;
  await untilShown(page, "Sign in");
  // The sign-in doesn't come along with the backup, so it is done anew.
  await app.signIn();
}

test("what is set here holds everywhere or nowhere, and moves to the next computer", { timeout: 240_000 }, async () => {
  const env = { KORVANE_AGENT_SPEED: "0", KORVANE_AGENT_FAULTS: "1" };
  // Launched directly and not shared, as the test needs two applications with separate homes, like
  // two computers.
  const app = await connect(await launchKorvane({ signIn: true, env }));
  const { page } = app;
  await page.resize(1440, 900);
  await openPage(page, "settings");
  await changeLanguage(app);
  await uploadPicture(app);
  await openAccountSecurity(app);
  expect(await accessibilityFaults(page, SHOWN_PAGE)).toEqual([]);
  await readUsage(app);
  await personalize(app);

  // The collapsed navigation and the Chinese language are what the second application is checked
  // for after the import.
  await page.click('[aria-label="Collapse navigation"]');
  await showSection(app, "general");
  await choose(app, "Simplified Chinese");
  await untilShown(page, "显示名称");
  const backupPath = join(app.home, "ann.quorell-backup.zip");
  await exportTo(backupPath, app);

  // Starts with its own settings, in English, so the Chinese texts below can only come from the
  // backup.
  const next = await launchKorvane({ signIn: true, env });
  await openPage(next.page, "settings");
  await importFrom(backupPath, next);
  await expect.poll(() => screenText(next.page), patiently).toContain("新建会话");
  // Where the old data lie is told once, in the language that the window has now.
  await expect.poll(async () => JSON.stringify(await next.test.recorded())).toContain("导入已完成");
  // The button offers to expand the navigation, so it arrived collapsed, and its label is in
  // Chinese.
  await next.page.waitFor('[aria-label="展开导航"]');
});
