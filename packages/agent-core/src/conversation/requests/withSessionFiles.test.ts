/*
 * Runs a signed-in test agent to check the file paths that messages end up with. One test refers
 * to files by id from their own session and from another; the other deletes a pasted picture's
 * folder, then the chat, and reads the copies that remain.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { PASTED_PICTURES } from "@korvane/files";
import type { ChatReference } from "@korvane/protocol";
import { expect, test } from "vitest";
import { freshHome, signedInAgent } from "../../testing/testAgent.fixture.ts";

test("files that a message names by their ids get their paths, but only within their own session", async () => {
  const { window } = await signedInAgent();
  const data = { context: { files: [{ name: "prices.csv", path: "/data/prices.csv" }] } };
  const { sessionId } = await window.run("files", { data });
  const strip = () => window.query({ type: "chat-context-strip-get", sessionId }, "chat-context-strip-result");
  // The first run has left one attached file and an artifact, whose ids the references below use.
  const { artifacts, inputFiles } = await strip();
  const references: ChatReference[] = [
    { kind: "input_file", title: "prices.csv", locatorType: "inputFileId", locator: `${inputFiles[0]?.inputFileId}` },
    { kind: "artifact", title: "result", locatorType: "artifactId", locator: `${artifacts[0]?.artifactId}` },
  ];
  async function storedPaths(fields: { sessionId?: string }) {
    const { messages } = await window.snapshot((await window.run("hello", { ...fields, references })).sessionId);
    const parts = messages.findLast(({ role }) => role === "user")?.parts ?? [];
    // A part without a path adds nothing, so an empty list means that no reference was given one.
    return parts.flatMap((part) => (part.type === "reference-ref" ? (part.filePath ?? []) : []));
  }

  expect(await storedPaths({ sessionId })).toEqual(["/data/prices.csv", artifacts[0]?.filePath]);
  // Referring to the file again keeps its id, so the session still lists one file, not two.
  expect((await strip()).inputFiles).toMatchObject([{ filePath: "/data/prices.csv" }]);
  // The same ids sent in a new session find nothing there.
  expect(await storedPaths(await window.run("hello").then(({ sessionId }) => ({ sessionId })))).toEqual([]);
});

test("a pasted picture outlasts the temporary folder, and in a task that is made of it the chat, too", async () => {
  const folder = join(freshHome(), PASTED_PICTURES);
  // The name of the parent folder is what marks a picture as pasted, so the file has to lie
  // directly in it.
  const path = join(folder, "clip-1.png");
  mkdirSync(folder);
  writeFileSync(path, "picture");
  const { window } = await signedInAgent();
  const { sessionId } = await window.run("hello", { data: { context: { files: [{ name: "image.png", path }] } } });
  // With the source gone, the reading below can only succeed on a copy.
  rmSync(folder, { recursive: true });
  const { inputFiles } = await window.query({ type: "chat-context-strip-get", sessionId }, "chat-context-strip-result");
  const kept = `${inputFiles[0]?.filePath}`;
  expect(readFileSync(kept, "utf8")).toBe("picture");

  const context = { files: [{ name: "image.png", path: kept }] };
  const template = { input: "hello", data: { context } };
  const task = { name: "Look", cron: null, requestTemplate: template, sessionPolicy: "new_session_per_run" } as const;
  const created = await window.control("cronTask", "create", { ...task, modelRef: "auto" });
  await window.control("session", "delete", { id: `${sessionId}` });
  // The chat's copy has to be gone before the task's is read, or the last check would prove
  // nothing.
  await expect.poll(() => existsSync(kept)).toBe(false);
  // Had the task not been created, the path would be undefined and the reading would fail the
  // test.
  const ofTask = created.ok ? created.data.requestTemplate.data?.context?.files?.[0]?.path : undefined;
  expect(readFileSync(`${ofTask}`, "utf8")).toBe("picture");
});
