/*
 * Fills one launched app with sessions, a skill, a plugin, a channel, an open question and a
 * running chat, exports it, and carries the file to a second launch. What the first app lists
 * after the export is kept as one plain value, and the second has to list exactly the same once it
 * has imported the backup and signed in. Before that, the second app is handed a shortened file,
 * one too large to unpack and one altered after its check, and has to refuse all three. The order
 * matters throughout, because later steps depend on the dialogs, files and journal that earlier
 * ones leave behind.
 */
import {
  appendFileSync,
  copyFileSync,
  createWriteStream,
  mkdtempSync,
  readdirSync,
  readFileSync,
  truncateSync,
} from "node:fs";
import { join } from "node:path";
import { pipeline } from "node:stream/promises";
import { chatRequest, pluginSetupRequest } from "@korvane/agent-core/testing";
import { expect, test } from "vitest";
import { ZipFile } from "yazl";
import { readBackupArchive } from "../src/main/data-transfer/archive/readBackupArchive.ts";
import { answer, answerAll, connect, patiently, run, until } from "./chatInWindow.ts";
import { type Korvane, launchKorvane, MAIN_SCRIPT } from "./launchKorvane.ts";
import { clickOn, screenText, untilShown } from "./onScreen.ts";
import { reportedCodes } from "./processWatching.ts";

const BOT_TOKEN = "12345:hush-hush";
const LANGUAGE_KEY = "korvane.language.c1";
const LAYOUT_KEY = "korvane.workbench-layout.a1.c1";
const LAYOUT = {
  railMode: "ai",
  navigation: { mode: "collapsed" },
  workspaceAssistantRatio: 0.4,
  assistant: { visible: true },
  assistantHistory: { visible: false },
};

const control = async ({ page }: Korvane, resource: string, action: string, params = {}) =>
  (await page.call("agentAPI.control", { resource, action, params })).data;

/** What a user would miss, with this computer's paths taken out. Synced skills come and go by themselves. */
async function belongingsOf(app: Korvane) {
  const { page, paths } = app;
  const sessions: { sessionId: string }[] = (await page.call("agentAPI.chat.getSessionList")).items;
  const plugins: { name: string; state: string }[] = await control(app, "plugin", "list");
  // The lists are compared with toEqual, which minds the order, so the paths are sorted: the order
  // of a directory listing isn't guaranteed. Paths that contain sqlite, logs or synced are left
  // out. A plugin shrinks to its name and state, such as "lark installed".
  const belongings = {
    messages: await Promise.all(
      sessions.map(async ({ sessionId }) => (await page.call("agentAPI.chat.getSnapshot", sessionId)).messages),
    ),
    files: readdirSync(join(paths.korvaneHome, "accounts"), { recursive: true, encoding: "utf8" })
      .filter((path) => !/sqlite|logs|synced/.test(path))
      .sort(),
    skills: await control(app, "skill", "list", { scope: "personal" }),
    plugins: plugins.map(({ name, state }) => `${name} ${state}`),
    boards: await control(app, "boardTree", "getSnapshot"),
    tasks: await control(app, "cronTask", "list"),
    memories: await control(app, "memory", "list"),
  };
  // Replacing in the JSON text reaches paths at any depth, inside messages too. Without it, two
  // apps with different data folders could not compare equal.
  return JSON.parse(JSON.stringify(belongings).replaceAll(paths.userDataDir, ""));
}

/** A backup that would need more room than any disk has. */
async function writeEndlessBackup(path: string) {
  // Four entries that claim 1024 ** 4 bytes each come to 4 TiB, but the claim stands in the
  // manifest alone. Nothing else goes into the zip, so the file itself stays tiny.
  const entries = [0, 1, 2, 3].map((index) => {
    const archivePath = `files/${"0".repeat(64)}/${index}`;
    return { path: `downloads/${index}`, archivePath, bytes: 1024 ** 4, sha256: "" };
  });
  const description = { format: "quorell-backup", formatVersion: 1, backupId: "", createdAt: "", appVersion: "" };
  const zip = new ZipFile();
  zip.addBuffer(Buffer.from(JSON.stringify({ ...description, entries })), "manifest.json");
  // Without end(), the output stream would never finish and the pipeline below would wait forever.
  zip.end();
  await pipeline(zip.outputStream, createWriteStream(path));
}

async function exportFrom({ test, page }: Korvane, path: string) {
  // The answer to the save dialog has to be laid ready before pickExportPath asks for it. The
  // export is then given the id that comes back, not the path.
  await test.answer("save", path);
  const { id: backupPathId } = await page.call("dataTransferAPI.pickExportPath");
  // The test makes these values up instead of reading them from the page. Its end looks for them
  // in the second app's localStorage, under the same two keys.
  const rendererPreferences = { language: { [LANGUAGE_KEY]: "zh-CN" }, workbenchLayout: { [LAYOUT_KEY]: LAYOUT } };
  return page.call("dataTransferAPI.exportData", { backupPathId, includeDownloads: true, rendererPreferences });
}

test("what somebody has on one computer is there on the next, and no secret is in the file", async () => {
  const env = { KORVANE_AGENT_SPEED: "0.02" };
  const old = await connect(await launchKorvane({ signIn: true, env: { ...env, KORVANE_AGENT_SEED: "demo" } }));
  await answerAll(old, await run(old, chatRequest("files")));
  const [{ source, name, skillPath }] = await control(old, "skill", "list");
  await control(old, "skill", "create", { source, name, skillPath, targetName: "my-own" });
  // The state is set by hand before the setup chat is run and answered; afterwards the plugin is
  // expected to be listed as installed.
  await control(old, "plugin", "state", { name: "lark", state: "installing" });
  await answer(old, await run(old, pluginSetupRequest("feishu-cli-setup-crossplatform", "Install the Lark plugin")));
  // Left unanswered on purpose: the answer is given on the second computer, at the end of the
  // test.
  const question = await run(old, chatRequest("ask"));
  const telegram = { id: "tg", kind: "telegram", telegram: { botToken: BOT_TOKEN } };
  await control(old, "channel", "create", telegram);
  const running = chatRequest("slow");
  await old.page.call("agentAPI.chat.request", running);
  // The export must begin while this chat is still writing, so wait for its first piece of text
  // but not for its end.
  await until(old, ({ requestId, event }) => requestId === running.requestId && event.type === "TEXT_MESSAGE_CONTENT");

  const folder = mkdtempSync(join(old.home, "backup-"));
  const backupPath = join(folder, "ann.quorell-backup.zip");
  expect(await exportFrom(old, backupPath)).toMatchObject({ skippedFileCount: 0 });
  const { entries } = await readBackupArchive({ backupPath, stagingDir: join(folder, "unpacked") });
  // The unpacked files are searched as raw bytes, so the token is found in any kind of file that
  // holds it uncompressed.
  const withToken = entries.filter(({ sourcePath }) => readFileSync(sourcePath).includes(BOT_TOKEN));
  expect(withToken).toEqual([]);
  await connect(old);
  const belongings = await belongingsOf(old);
  // toMatchObject wants arrays of the same length, so this also says that there is exactly one
  // personal skill and that there are two plugins, in this order.
  expect(belongings).toMatchObject({
    skills: [{ name: "my-own" }],
    plugins: ["lark installed", "dingtalk not_installed"],
  });
  expect(reportedCodes(old)).toEqual([]);

  // Neither signed in nor seeded, so what it shows later can't come from demo data. The link is
  // there to see whether the relaunch passes it on.
  const next = await launchKorvane({ env, args: ["korvane://inbox"] });
  const { page } = next;
  const choose = async (button: string, path: string) => {
    // The click opens the file dialog, so its answer has to be waiting by then.
    await next.test.answer("open", [path]);
    await clickOn(page, button);
  };
  await clickOn(page, "Import backup data");
  const spoiledPath = join(folder, "spoiled.zip");
  copyFileSync(backupPath, spoiledPath);
  // A zip keeps its directory at the end, which this cuts off. The backup must be longer than
  // 100_000 bytes for that, since truncateSync fills a shorter file up with zeros.
  truncateSync(spoiledPath, 100_000);
  await choose("Select backup file", spoiledPath);
  await untilShown(page, "The backup file is invalid, damaged, or incomplete");
  await page.press("Escape");
  await writeEndlessBackup(spoiledPath);
  await choose("Select backup file", spoiledPath);
  await untilShown(page, "There is not enough available storage");
  await page.press("Escape");

  copyFileSync(backupPath, spoiledPath);
  await choose("Select backup file", spoiledPath);
  await expect.poll(() => screenText(page), patiently).toContain("1 account · 1 companies");
  await page.click("[role=checkbox]");
  // One more byte, added between the check and the import, is enough for the file to count as
  // changed.
  appendFileSync(spoiledPath, " ");
  await clickOn(page, "Import and restart");
  await untilShown(page, "The backup file changed after validation");
  await page.press("Escape");

  await choose("Change backup file", backupPath);
  // The box was ticked for the file before. Choosing another has to clear it, so that consent is
  // given anew for this one.
  await page.waitFor("[role=checkbox][aria-checked=false]");
  await page.click("[role=checkbox]");
  await clickOn(page, "Import and restart");
  await next.exited;
  // The link has been followed, and isn't again.
  expect(await next.test.recorded()).toContainEqual({ kind: "relaunch", data: { args: [MAIN_SCRIPT] } });
  await untilShown(page, "Your backup has been imported");

  // Whoever sees now that it was the wrong file can choose another.
  const readJournal = () =>
    JSON.parse(readFileSync(join(next.paths.userDataDir, ".data-transfer/journal.json"), "utf8"));
  const first = readJournal();
  await clickOn(page, "Import backup data");
  await choose("Select backup file", backupPath);
  await page.waitFor("[role=checkbox][aria-checked=false]");
  await page.click("[role=checkbox]");
  await clickOn(page, "Import and restart");
  // The journal of the first import is still there when the button is clicked. Only a different id
  // shows that the second import has taken over, and that the sign-in page awaited next belongs to
  // it.
  await expect.poll(() => readJournal().id, patiently).not.toBe(first.id);
  await untilShown(page, "Sign in");
  await next.signIn();
  await connect(next);
  // The same backup has been imported twice by now, so equality also shows that the second import
  // didn't double anything.
  expect(await belongingsOf(next)).toEqual(belongings);
  // Uses what the first computer returned for the question, so the waiting question has to survive
  // the move under the same ids.
  await answerAll(next, await answer(next, question));
  const stored = (key: string) => page.evaluate((name) => localStorage.getItem(name), key);
  expect(await stored(LANGUAGE_KEY)).toBe("zh-CN");
  expect(JSON.parse((await stored(LAYOUT_KEY)) ?? "")).toEqual(LAYOUT);
  // The stored language must also take effect: the interface now has to show its Chinese text.
  await expect.poll(() => screenText(page), patiently).toContain("新建会话");
  expect(readdirSync(join(next.paths.userDataDir, ".data-transfer"))).not.toContain("journal.json");
  expect(reportedCodes(next)).toEqual([]);
}, 300_000);
