/*
 * Sends requests the way a page does, through a registry to the registered handlers, and lets them
 * work on real files in a temporary folder. The platform is a parameter, because the same file may
 * be opened on one system and merely shown in its folder on another. Answers of the save dialog
 * are queued on the test shell before the request that asks for them. The last two tests call
 * saveTempImage directly, since they have to fix the time and the parent folder.
 */
import { chmodSync, mkdirSync, readdirSync, readFileSync, symlinkSync, truncateSync, writeFileSync } from "node:fs";
import { userInfo } from "node:os";
import { basename, dirname, join } from "node:path";
import type { Platform } from "@korvane/shell";
import { expect, test, vi } from "vitest";
import { createRegistryWithPage } from "../registryWithPage.fixture.ts";
import { temporaryFolder } from "../temporaryFolder.fixture.ts";
import { registerFileIpc } from "./fileIpc.ts";
import { saveTempImage } from "./saveTempImage.ts";

async function setUp(platform: Platform = "linux") {
  const { shell, registry, ask } = await createRegistryWithPage({ platform });
  registerFileIpc(registry, shell, () => "en");
  const folder = temporaryFolder();
  // A name may contain slashes: the folders on the way are made first, so a plain list of names is
  // enough to build a tree.
  function file(name: string, content: string | Buffer = ""): string {
    const path = join(folder, name);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, content);
    return path;
  }
  return { shell, ask, folder, file };
}

// Names without an extension are judged by their content: a NUL byte makes "blob" unsupported, but
// so do the other control characters in "codes". Chinese text must not be mistaken for binary
// data, and "Orders.CSV" shows that the case of an extension doesn't matter.
test.each([
  ["notes", "plain words", "text-viewer", "tab", "application/octet-stream"],
  ["说明", "本周的订单已经全部发货，库存充足。", "text-viewer", "tab", "application/octet-stream"],
  ["codes", "a\x01b\x02", "unsupported", "external", "application/octet-stream"],
  ["blob", "a\0b", "unsupported", "external", "application/octet-stream"],
  ["deploy", "#!/bin/sh", "executable", "tab", "application/octet-stream"],
  ["Orders.CSV", "a,b", "spreadsheet-viewer", "tab", "text/csv"],
  ["deck.pptx", "PK", "unsupported", "external", "application/octet-stream"],
  ["logo.svg", "<svg/>", "image-viewer", "tab", "image/svg+xml"],
])("%s is shown by the right viewer", async (name, content, renderStrategy, openDisposition, mimeType) => {
  const { ask, file } = await setUp();
  expect(await ask("file-preview:stat", file(name, content))).toMatchObject({
    renderStrategy,
    openDisposition,
    mimeType,
  });
});

test("an execute bit, which every file on a USB stick has, doesn't hide what a file is", async () => {
  const { ask, file } = await setUp();
  async function strategyOf(name: string, content: string) {
    const path = file(name, content);
    chmodSync(path, 0o755);
    return Object(await ask("file-preview:stat", path)).renderStrategy;
  }
  // "MZ-1 Lamp" begins with the same two letters as a Windows program, so these alone must not
  // turn a text into an executable.
  expect([
    await strategyOf("a.xlsx", "PK"),
    await strategyOf("a.tsv", "SKU\tName"),
    await strategyOf("a", "MZ-1 Lamp"),
    await strategyOf("b", "MZ\x90\0\x03"),
  ]).toEqual(["spreadsheet-viewer", "text-viewer", "text-viewer", "executable"]);
});

test("a document above 200 MiB and a folder go to the system, and a dead link is not found", async () => {
  const { ask, file, folder } = await setUp();
  const pdf = file("big.pdf");
  // Sets the length without writing the content. 200 × 1024 × 1024 is 209,715,200, which still
  // opens in a tab; one more byte goes over the limit.
  truncateSync(pdf, 209_715_200);
  expect(await ask("file-preview:stat", pdf)).toMatchObject({ openDisposition: "tab" });
  truncateSync(pdf, 209_715_201);
  expect(await ask("file-preview:stat", pdf)).toMatchObject({ openDisposition: "external" });
  expect(await ask("file-preview:stat", folder)).toMatchObject({ openDisposition: "external" });
  // The answer carries the name of the link, not that of its missing target, and is a status
  // instead of a rejection.
  symlinkSync("/nowhere", join(folder, "link"));
  expect(await ask("file-preview:stat", join(folder, "link"))).toMatchObject({ status: "not-found", fileName: "link" });
});

// The last column tells whether the file is shown in its folder instead of being opened. Content
// counts as well as the name, as with the PDF that starts like a Linux program, and "chart.js" is
// opened on Linux but not on Windows.
test.each<[Platform, string, string, boolean]>([
  ["linux", "report.pdf", "\x7fELF", true],
  ["linux", "Report.Desktop", "[Desktop Entry]", true],
  ["linux", "setup.sh", "#!/bin/sh", false],
  ["linux", "orders.csv", "a,b", false],
  ["linux", "chart.js", "draw()", false],
  ["win32", "chart.js", "draw()", true],
  ["win32", "average.py", "print(1)", true],
  ["darwin", "deploy", "echo hello", true],
  ["darwin", "setup.sh", "#!/bin/sh", false],
  ["win32", "shop.lnk", "L", true],
])("on %s, %s with an execute bit, reached by a link", async (platform, name, content, revealed) => {
  const { shell, ask, file, folder } = await setUp(platform);
  const open = vi.spyOn(shell.desktop, "openPath");
  const reveal = vi.spyOn(shell.desktop, "showItemInFolder");
  chmodSync(file(name, content), 0o755);
  // The target is relative, so it is resolved from the folder of the link. The harmless name
  // "link.txt" must not decide what happens to the file behind it.
  symlinkSync(name, join(folder, "link.txt"));
  const answer = await ask("shell:open-file", join(folder, "link.txt"));
  // Exactly one of the two calls may happen. An empty answer stands for a file that was opened.
  expect([open.mock.calls.length, reveal.mock.calls.length]).toEqual(revealed ? [0, 1] : [1, 0]);
  expect(answer).toMatch(revealed ? /shown in its folder/ : /^$/);
});

test("a missing file answers with a text, and only web links are opened", async () => {
  const { shell, ask } = await setUp();
  // A failure to open arrives as an ordinary answer with the error's text, whereas a refused link
  // rejects. The one recorded action at the end is the http link.
  expect(await ask("shell:open-file", "/nowhere")).toContain("ENOENT");
  await expect(ask("shell:open-external", "file:///etc/passwd")).rejects.toThrow("Only http and https");
  await ask("shell:open-external", "http://console.localhost:18700/a");
  expect(await shell.test.recorded()).toHaveLength(1);
});

test("a long text is cut before a split character", async () => {
  const { ask, file } = await setUp();
  // With "y" the text has exactly 1,048,576 bytes and is whole. "茶" takes three bytes in UTF-8, of
  // which one would fit, so the character is dropped entirely.
  const start = "x".repeat(1_048_575);
  expect(await ask("file-preview:read-text", file("a.log", `${start}y`))).toEqual({
    content: `${start}y`,
    truncated: false,
  });
  expect(await ask("file-preview:read-text", file("b.log", `${start}茶`))).toEqual({ content: start, truncated: true });
});

test("a listing has folders first and at most 200 entries", async () => {
  const { ask, file, folder } = await setUp();
  // One folder and 200 files make 201 entries, one too many. After the folder, "a" comes before
  // "B", so names are compared without regard to case.
  for (const name of ["z/inside", "B", "a", ...Array.from({ length: 198 }, (_, index) => `n${index}`)]) file(name);
  const { entries, truncated } = await ask("file-preview:list-directory", folder);
  expect([entries.length, truncated]).toEqual([200, true]);
  expect(entries.slice(0, 3)).toMatchObject([{ kind: "directory", name: "z" }, { name: "a" }, { name: "B" }]);
});

test("project search finds by letters in order, three levels deep, past hidden and built files", async () => {
  const { ask, file, folder } = await setUp();
  // "random" lies three folders down and is found; "readme" in "a/b/c/d" is one too deep. The
  // query is trimmed and matches in any case, as r, d and m do in "roadmap", a link that is listed
  // under its own name.
  for (const name of ["README.md", ".readme", "a/.readme", "node_modules/readme", "a/b/c/random", "a/b/c/d/readme"])
    file(name);
  symlinkSync(join(folder, "README.md"), join(folder, "roadmap"));
  expect(await ask("file:list-project-files", folder, " RDM ")).toMatchObject([
    { fileName: ".readme" },
    { fileName: "random", mimeType: null },
    { fileName: "README.md", filePath: join(folder, "README.md"), mimeType: "text/markdown" },
    { fileName: "roadmap" },
  ]);

  // Two-digit numbers make the order of text that of the numbers. The names are spread over seven
  // folders, yet x10 to x59 are expected in sequence: sorting spans folders, and the list ends at
  // 50.
  const names = Array.from({ length: 80 }, (_, index) => `x${index + 10}`);
  for (const [index, name] of names.entries()) file(`part${index % 7}/${name}`);
  expect(await ask("file:list-project-files", folder, "x")).toMatchObject(
    names.slice(0, 50).map((fileName) => ({ fileName })),
  );
});

test("save as copies, survives being pointed at the file itself, can be cancelled, and keeps what it can't replace", async () => {
  const { shell, ask, file, folder } = await setUp();
  const source = file("a.txt", "words");
  // The second round leaves "words" in b.txt, which the failing copy below must not destroy. Null
  // is a cancelled dialog and gives false.
  for (const target of [source, join(folder, "b.txt"), null]) {
    await shell.test.answer("save", target);
    expect(await ask("file-preview:save-as", source)).toBe(target !== null);
  }
  // A folder fails halfway, as a file does when the disk is full.
  await shell.test.answer("save", join(folder, "b.txt"));
  await expect(ask("file-preview:save-as", folder)).rejects.toThrow("EISDIR");
  expect(readFileSync(join(folder, "b.txt"), "utf8")).toBe("words");
});

test("two images pasted in one millisecond get two files", async () => {
  const folder = temporaryFolder();
  // Both calls start before either has finished and get the same time, 7, so one has to move on to
  // 8. Which one does isn't fixed, hence the sorting; the bytes below show that neither image
  // replaced the other.
  const paths = await Promise.all([1, 2].map((byte) => saveTempImage(folder, Uint8Array.of(byte), "image", 7)));
  expect(paths.map((path) => basename(path)).sort()).toEqual(["clip-7.png", "clip-8.png"]);
  expect(paths.map((path) => readFileSync(path)[0])).toEqual([1, 2]);
});

test("a pasted image lands in no folder that somebody else has put in the place of ours", async () => {
  const [folder, theirs] = [temporaryFolder(), temporaryFolder()];
  // The link occupies the name that belongs to this user and leads elsewhere. Saving must still
  // succeed, but in another place, and leave the linked folder empty.
  symlinkSync(theirs, join(folder, `korvane-${userInfo().uid}`));
  const path = await saveTempImage(folder, Uint8Array.of(1), "image", 7);
  expect([readFileSync(path)[0], readdirSync(theirs)]).toEqual([1, []]);
});
