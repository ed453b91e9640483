import { existsSync, readFileSync, type Stats, statSync } from "node:fs";
import { type FileHandle, open, readdir, readFile, stat } from "node:fs/promises";
import { basename } from "node:path";
import { isInside, isMissingFileError, replaceFile } from "@korvane/files";
import {
  decodeAs,
  decodeText,
  encodingOf,
  keepingRecord,
  nonEmptyText,
  nonNegativeInteger,
  openRecord,
  positiveInteger,
  type TextEncoding,
  z,
} from "@korvane/protocol";
import { noteReadable, toBeAllowed } from "../../conversation/tools/leave.ts";
import { pathOf } from "../../conversation/tools/pathOf.ts";
import { pieceOf } from "../../conversation/tools/pieceOf.ts";
import { realPathOf } from "../../conversation/tools/realPathOf.ts";
import {
  defineTool,
  type Operation,
  operationOn,
  previewFile,
  previewItems,
  type Tool,
  type ToolScope,
  type WorkResult,
  writtenAt,
} from "../../conversation/tools/Tool.ts";
import { OwnWords } from "../../conversation/tools/ToolOutput.ts";
import type { Wording } from "../../ground/model/wording.ts";
import { mainIdOf } from "../../ground/store/Session.ts";
import { Replacement, replaced, withLineEndsOf } from "./editedLines.ts";
import { encodeLike } from "./encodeLike.ts";
import { type FileReach, mayRunByItself, placesOf, reachForReading, reachForWriting, tellsNames } from "./fileReach.ts";
import { requireProject } from "./requireProject.ts";

/** What is read goes along with every further question of the turn. */
const USUAL_BYTES = 16_000;
const MOST_BYTES = 100_000;
const WORKBOOK = /\.(xls[xmb]?|ods)$/i;
/** Under such a name no program opens a text. */
const NEVER_TEXT = /\.(xls[xmb]|docx|pptx|od[tsp]|pdf|png|jpe?g|gif|webp|zip)$/i;

/** Some 500 lines. */
const SHOWN_CHARACTERS = 20_000;

export const fileTools = (): Tool[] => [
  defineTool({
    name: "read",
    // In the chat's own folder lies only what it has made or been given.
    resultOrigin: ({ path }, { store, session }) =>
      isInside(store.folder.ofSession(mainIdOf(session)), String(path)) ? "ours" : "found",
    description: `Reads a text file, a workbook's cells or the names in a folder, ${USUAL_BYTES} bytes from the offset on unless \`length\` says more or less. It shows a picture, and of other files tells only kind and size.`,
    args: openRecord({
      path: nonEmptyText,
      offset: nonNegativeInteger.default(0),
      length: positiveInteger.max(MOST_BYTES).default(USUAL_BYTES),
    }),
    prepare({ path: given, offset, length }, scope) {
      const path = pathOf(scope, given);
      const operation = outsideRead(scope, path);
      // A folder elsewhere isn't worth a question, so it fails.
      const found = () => statsOfFile(path, tellsNames(scope, path)).catch(sayIfMissing(scope, path));
      return {
        operation: operation && { ...operation, asOfNow: () => found().then(() => operation) },
        work: async () => read(scope, path, await found(), { offset, length }),
      };
    },
  }),
  defineTool({
    name: "write",
    resultOrigin: "ours",
    description: "Writes a file, replacing one of that name, which you must have read to its end.",
    writes: true,
    args: keepingRecord({
      path: nonEmptyText,
      content: z.string(),
      encoding: z
        .enum(["utf8", "base64"])
        .optional()
        .describe(
          "Bytes come as base64. A text keeps the encoding and line ends of the file that it replaces, unless you say utf8.",
        ),
    }),
    prepare({ path: given, content, encoding, ...unknown }, scope) {
      const path = pathOf(scope, given);
      requireProject(scope, path);
      // Whoever allows a text must be able to read it, whatever bytes stand beside it.
      const isHidden = encoding === "base64" && !NEVER_TEXT.test(path);
      const shown = isHidden ? decodeText(Buffer.from(content, encoding)) : content;
      const operation = outsideWrite(scope, path, () => [["content", scope.run.say("labels.content"), shown]]);
      const bytesNow = async () => {
        // Some models know such a tool that can also append. What is new can't be lost, whatever else a call says.
        const [name] = existsSync(path) ? Object.keys(unknown) : [];
        if (name) throw new Error(`The file is there, and would be replaced as a whole: "${name}" isn't known here.`);
        return replacementFor(path, content, encoding, scope);
      };
      return {
        // What can't be done needn't be asked about.
        operation: operation && { ...operation, asOfNow: () => bytesNow().then(() => operation) },
        work: async () => write(path, await bytesNow(), scope, { isText: encoding !== "base64" }),
      };
    },
  }),
  defineTool({
    name: "edit",
    resultOrigin: "ours",
    description: "Replaces a text that stands exactly once in a file.",
    writes: true,
    args: Replacement,
    prepare({ path: given, oldText, newText }, scope) {
      const path = pathOf(scope, given);
      const { say } = scope.run;
      const operation = outsideWrite(scope, path, () => {
        const { before, after } = linesToChange(path, oldText, newText, scope);
        return [
          ["oldValue", say("labels.oldValue"), before],
          ["newValue", say("labels.newValue"), after],
        ];
      });
      const bytesNow = () => edited(path, oldText, newText, scope).catch(sayIfMissing(scope, path));
      return {
        operation: operation && {
          ...operation,
          async asOfNow() {
            // Of a file that it may not read, the model could find out text by text what stands there.
            if (reachForReading(scope, path) === "free") await bytesNow();
            return operation;
          },
        },
        work: async () => edit(path, await bytesNow(), scope),
      };
    },
  }),
];

/** The failure that people meet most, so it isn't left in the system's words. */
const sayIfMissing =
  ({ run }: ToolScope, path: string) =>
  (error: unknown) => {
    throw isMissingFileError(error) ? new OwnWords(run.say("workspace.noSuchFile", { path })) : error;
  };

async function statsOfFile(path: string, mayBeFolder: boolean): Promise<Stats> {
  const stats = await stat(path);
  if (stats.isFile() || (mayBeFolder && stats.isDirectory())) return stats;
  throw new OwnWords(`${path} is not a file.${stats.isDirectory() ? " The user can attach the folder." : ""}`);
}

async function read(
  { run, past }: ToolScope,
  path: string,
  stats: Stats,
  piece: { offset: number; length: number },
): Promise<WorkResult> {
  const { offset, length: most } = piece;
  const { readWorkbook } = run.services.surroundings;
  if (stats.isDirectory()) {
    const entries = await readdir(path, { withFileTypes: true });
    const names = entries.map((entry) => entry.name + (entry.isDirectory() ? "/" : "")).sort();
    return { ok: true, data: { kind: "folder", content: pieceOf(names.join("\n"), piece) }, shownAs: "key-value" };
  }
  const known = { path, sizeBytes: stats.size };
  const modifiedAt = stats.mtime.toISOString();
  const seen = past.seenFile(path);
  const isAsSeen = seen?.modifiedAt === modifiedAt;
  const seenFilesBy = (isAtEnd: boolean): WorkResult["seenFiles"] => ({
    // Between two pieces, the user may have changed the first.
    [path]: { modifiedAt, isWhole: isAsSeen ? seen.isWhole || isAtEnd : isAtEnd && offset === 0 },
  });
  const file = await open(path);
  try {
    const bytes = await bytesAt(file, offset, most + 1);
    // What it is shows at the beginning: a mark of the encoding, or a workbook, whose text is longer than the file.
    const start = await bytesAt(file, 0, MOST_BYTES);
    const isPlain = start.every((byte) => byte > 0 && byte < 0x80);
    const encoding = encodingOf(isPlain ? bytes : start);
    const kind = kindOf(path, Buffer.concat([start, bytes]), encoding);
    const isWorkbook = kind === "binary" ? WORKBOOK.test(path) : isWebWorkbook(path, decodeAs(encoding, start));
    if (isWorkbook && readWorkbook) {
      const { isWhole, ...cells } = await readWorkbook(path, piece, run.signal);
      const rest = isWhole ? { truncated: false } : { truncated: true, nextOffset: offset + cells.content.length };
      return {
        ok: true,
        data: { ...known, kind: "workbook", ...cells, ...rest },
        seenFiles: seenFilesBy(isWhole),
        shownAs: "key-value",
      };
    }
    if (kind !== "text")
      return { ok: true, data: { ...known, kind }, seenFiles: seenFilesBy(true), shownAs: "key-value" };
    const truncated = bytes.length > most;
    const { content, length } = wholeCharactersOf(bytes.subarray(0, most), encoding);
    const data = { ...known, kind, ...encodingTold(encoding), content, truncated };
    const told = truncated ? { ...data, nextOffset: offset + length } : data;
    return { ok: true, data: told, seenFiles: seenFilesBy(!truncated), shownAs: "key-value" };
  } finally {
    await file.close();
  }
}

async function bytesAt(file: FileHandle, offset: number, length: number): Promise<Buffer> {
  const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, offset);
  return buffer.subarray(0, bytesRead);
}

/** Many shops name a web page "orders.xls". Office programs take it for a workbook, and its cells are what people see. */
const isWebWorkbook = (path: string, text: string) => WORKBOOK.test(path) && /^\s*</.test(text);

function kindOf(path: string, bytes: Buffer, encoding: TextEncoding): "image" | "pdf" | "binary" | "text" {
  if (/\.(png|jpe?g|gif|webp)$/i.test(path)) return "image";
  if (/\.pdf$/i.test(path)) return "pdf";
  return bytes.includes(0) && !encoding.startsWith("utf-16") ? "binary" : "text";
}

/** Without the one that the end has cut, of which there are at most three bytes. */
function wholeCharactersOf(bytes: Buffer, encoding: TextEncoding): { content: string; length: number } {
  for (let length = bytes.length; length > Math.max(0, bytes.length - 4); length--) {
    const decoder = new TextDecoder(encoding, { ignoreBOM: true });
    const content = decoder.decode(bytes.subarray(0, length), { stream: true });
    if (!decoder.decode()) return { content, length };
  }
  return { content: decodeAs(encoding, bytes, { ignoreBOM: true }), length: bytes.length };
}

async function edited(path: string, oldText: string, newText: string, scope: ToolScope): Promise<Uint8Array> {
  const before = await readFile(path);
  const modifiedAt = await timeOf(path);
  const then = writtenAt(scope);
  const seen = scope.past.seenFile(path, then);
  // What it hasn't read itself it may know from a command or a message, but not what was saved after it wrote this.
  if (seen ? seen.modifiedAt !== modifiedAt : modifiedAt > then)
    throw new Error(scope.run.say("workspace.changedFile", { path }));
  const { times, after } = replaced(textToEdit(path, before, scope), oldText, newText);
  if (times !== 1) throw new Error(`The text stands ${times} times in the file, not once.`);
  return encodeLike(before, after, path);
}

/** Fails on damaged text, which writing back would garble further. */
function textToEdit(path: string, bytes: Buffer, scope: ToolScope): string {
  requireText(path, bytes, scope);
  return decodeAs(encodingOf(bytes), bytes, { fatal: true, ignoreBOM: true });
}

/** For the card. An edit before this one may still have to make the text. */
function linesToChange(path: string, oldText: string, newText: string, scope: ToolScope) {
  const asGiven = { before: oldText, after: newText };
  try {
    // Reading from a pipe would never end.
    if (!statSync(path).isFile()) return asGiven;
    const { times, lines } = replaced(textToEdit(path, readFileSync(path), scope), oldText, newText);
    return times === 1 ? lines : asGiven;
  } catch {
    return asGiven;
  }
}

async function edit(path: string, bytes: Uint8Array, scope: ToolScope): Promise<WorkResult> {
  const isWhole = scope.past.seenFile(path, writtenAt(scope))?.isWhole ?? false;
  const { data, ...written } = await write(path, bytes, scope, { isWhole });
  const { created, bytesWritten, ...told } = data;
  return { ...written, data: { ...told, replacements: 1 } };
}

/** The user or a program may have changed the file since the session saw it, and a write replaces all of it. */
async function replacementFor(path: string, content: string, encoding: BufferEncoding | undefined, scope: ToolScope) {
  const { run, past } = scope;
  const modifiedAt = await timeOf(path).catch((error) => {
    if (!isMissingFileError(error)) throw error;
  });
  const seen = past.seenFile(path, writtenAt(scope));
  if (modifiedAt && !(seen?.isWhole && seen.modifiedAt === modifiedAt))
    throw new Error(run.say("workspace.unseenFile", { path }));
  if (!modifiedAt && encoding !== "base64" && NEVER_TEXT.test(path)) {
    throw new Error(run.say("workspace.notMadeOfText", { path }));
  }
  if (!modifiedAt || encoding === "base64") return Buffer.from(content, encoding);
  const before = await readFile(path);
  requireText(path, before, scope);
  const text = decodeText(before);
  // Who has read its cells would write these in the page's place.
  if (isWebWorkbook(path, text) && !isWebWorkbook(path, content))
    throw new Error(run.say("workspace.noText", { path }));
  if (encoding) return Buffer.from(content);
  return encodeLike(before, withLineEndsOf(text, content), path);
}

function requireText(path: string, bytes: Buffer, { run }: ToolScope): void {
  if (kindOf(path, bytes, encodingOf(bytes)) !== "text") throw new Error(run.say("workspace.noText", { path }));
}

async function write(path: string, bytes: Uint8Array, scope: ToolScope, { isText = true, isWhole = true }) {
  const target = realPathOf(path);
  const before = await stat(target).catch(() => undefined);
  await replaceFile(target, bytes, { mode: before?.mode });
  const told = { path, ...(isText && encodingTold(encodingOf(bytes))) };
  const data = { ...told, created: !before, bytesWritten: bytes.length };
  const seenFiles = { [path]: { modifiedAt: await timeOf(target), isWhole } };
  if (reachForReading(scope, path) === "asked") noteReadable(path, scope.run);
  return { ok: true, data, seenFiles, files: [path], shownAs: "key-value" } satisfies WorkResult;
}

const encodingTold = (encoding: TextEncoding) => encoding !== "utf-8" && { encoding };

const timeOf = async (path: string) => (await stat(path)).mtime.toISOString();

/** Throws for a file that is out of reach. */
function needsApproval(reach: FileReach, { run: { say } }: ToolScope, path: string): boolean {
  if (reach !== "barred") return reach === "asked";
  throw new Error(say("workspace.ownFile", { path }));
}

function outsideRead(scope: ToolScope, path: string): Operation | undefined {
  if (!needsApproval(reachForReading(scope, path), scope, path)) return undefined;
  const { run } = scope;
  const { say } = run;
  const places = placesOf(path);
  const where = places[1] ?? path;
  const title = say("workspace.readOutside", { folder: basename(where) });
  const shown = { title, targets: [{ targetItemList: [previewFile(path, say("labels.file"))] }] };
  const yeses = [
    { label: say("workspace.allowReading"), where },
    { label: say("workspace.allowChanges"), where, act: "writeFile" as const },
  ];
  return toBeAllowed("readFile", run, shown, yeses, places);
}

function outsideWrite(
  scope: ToolScope,
  path: string,
  changes: () => (readonly [key: string, name: string, text: string])[],
): Operation | undefined {
  if (!needsApproval(reachForWriting(scope, path), scope, path)) return undefined;
  const { run } = scope;
  const { say } = run;
  const places = placesOf(path);
  const runsByItself = mayRunByItself(scope, path);
  const rows = changes().map(([key, name, text]) => {
    return [key, name, runsByItself ? text : shortened(text, say)] as const;
  });
  const where = places[1] ?? path;
  if (runsByItself) {
    return toBeAllowed("letRunByItself", run, operationOn(say("workspace.changeRunning"), places[0] ?? path, rows));
  }
  // Another chat's folder is named by an id, which tells nobody anything.
  const folder = run.store.sessions.find(basename(where))?.title ?? basename(where);
  const title = say("workspace.changeOutside", { folder });
  const label = say("labels.file");
  // A new one can't be opened yet.
  const file = existsSync(path) ? previewFile(path, label) : { itemKey: "path", itemName: label, itemValue: path };
  const shown = { title, targets: [{ targetItemList: [{ ...file, itemSort: 0 }, ...previewItems(rows)] }] };
  return toBeAllowed("writeFile", run, shown, [{ label: say("workspace.allowChanges"), where }], places);
}

/** The card shows only how it begins, and its tab the whole. */
function shortened(text: string, say: Wording): string {
  const more = text.length - SHOWN_CHARACTERS;
  return more > 0 ? text.slice(0, SHOWN_CHARACTERS) + say("workspace.moreCharacters", { count: more }) : text;
}
