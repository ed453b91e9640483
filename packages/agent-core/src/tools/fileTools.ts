/*
 * Defines the tools that read, write and edit files; a relative path starts at the workspace, an
 * absolute one stays as it is. Preparing a write or an edit settles the path and, through
 * outsideWrite, whether the change needs approval, while the file's content is touched later, in
 * the work. Both changes end in write, which resolves links with the same realPathOf that the
 * approval was decided by.
 */
import { existsSync, realpathSync } from "node:fs";
import { open, readFile, stat } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import { replaceFile } from "@korvane/files";
import { nonEmptyText, nonNegativeInteger, openRecord } from "@korvane/protocol";
import * as z from "zod";
import { isInside } from "../store/CompanyFolder.ts";
import { defineTool, type Operation, operationOn, type Tool, type ToolScope } from "./Tool.ts";

const READ_BYTES = 100_000;
const PREVIEW_LENGTH = 2_000;

export const fileTools = (): Tool[] => [
  defineTool({
    name: "read",
    description: `Reads a text file, at most ${READ_BYTES} bytes from the offset on.`,
    args: openRecord({ path: nonEmptyText, offset: nonNegativeInteger.default(0) }),
    prepare: ({ path, offset }, { workspace }) => ({ work: () => read(resolve(workspace, path), offset) }),
  }),
  defineTool({
    name: "write",
    description: "Writes a file, replacing one of that name.",
    writes: true,
    args: openRecord({ path: nonEmptyText, content: z.string(), encoding: z.enum(["utf8", "base64"]).default("utf8") }),
    prepare({ path: given, content, encoding }, scope) {
      const path = resolve(scope.workspace, given);
      // For base64 the approval shows the encoded text as given, since it is decoded in the work.
      return {
        operation: outsideWrite(scope, path, content),
        work: () => write(path, Buffer.from(content, encoding)),
      };
    },
  }),
  defineTool({
    name: "edit",
    description: "Replaces a text that stands exactly once in a file.",
    writes: true,
    args: openRecord({ path: nonEmptyText, oldText: nonEmptyText, newText: z.string() }),
    prepare({ path: given, oldText, newText }, scope) {
      const path = resolve(scope.workspace, given);
      return {
        operation: outsideWrite(scope, path, `${oldText} → ${newText}`),
        async work() {
          // Fails on another encoding, which writing back would garble.
          const text = new TextDecoder("utf-8", { fatal: true, ignoreBOM: true }).decode(await readFile(path));
          // Splitting gives one piece more than there are matches: "one two two" split at "two"
          // gives 3, so the error says 2 times. Joining inserts newText literally, where
          // String.replace would expand patterns such as "$&".
          const pieces = text.split(oldText);
          if (pieces.length !== 2) throw new Error(`The text stands ${pieces.length - 1} times in the file, not once.`);
          return write(path, Buffer.from(pieces.join(newText)));
        },
      };
    },
  }),
];

async function read(path: string, offset: number) {
  const stats = await stat(path);
  if (!stats.isFile()) throw new Error(`${path} is not a file.`);
  const file = await open(path);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(READ_BYTES), 0, READ_BYTES, offset);
    const content = buffer.toString("utf8", 0, bytesRead);
    // For a file of 250,000 bytes, offset 0 gives true; offset 200,000 reads the last 50,000 and
    // gives false. An offset past the end gives empty content and no error.
    return { ok: true, data: { path, content, truncated: offset + bytesRead < stats.size } };
  } finally {
    await file.close();
  }
}

async function write(path: string, bytes: Buffer) {
  // Replaces the file that a link leads to, not the link itself. The result still names the path
  // as it was asked for.
  const target = realPathOf(path);
  const mode = existsSync(target) ? (await stat(target)).mode : undefined;
  await replaceFile(target, bytes, { mode });
  return { ok: true, data: { path, sizeBytes: bytes.length }, files: [path] };
}

/** Undefined for a write that needs no approval. */
function outsideWrite(
  { run, workspace, outputFolder }: ToolScope,
  path: string,
  change: string,
): Operation | undefined {
  // The folders are resolved as well: if the workspace is itself reached through a link, its plain
  // path wouldn't contain the real paths of its own files.
  const target = realPathOf(path);
  if ([workspace, outputFolder].some((folder) => isInside(realPathOf(folder), target))) return undefined;
  return operationOn(run.say("Change a file outside the workspace", "修改工作区以外的文件"), target, [
    ["content", run.say("Content", "内容"), change.slice(0, PREVIEW_LENGTH)],
  ]);
}

/** Where a path really leads, also when its end doesn't exist yet: a link in the workspace may point out of it. */
function realPathOf(path: string): string {
  if (existsSync(path)) return realpathSync(path);
  // Climbs to the nearest parent that exists: if /w/link leads to /out, the missing /w/link/b
  // becomes /out/b. The root is its own dirname, which ends the recursion.
  return dirname(path) === path ? path : join(realPathOf(dirname(path)), basename(path));
}
