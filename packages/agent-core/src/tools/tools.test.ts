/*
 * Tries the file, command and fetch tools through a whole signed-in agent instead of calling them
 * directly. A scripted model makes the listed calls, and the tests then look at the results in the
 * window's events, at the session's snapshot and at the disk. The script makes its calls anew
 * whenever the last message is the user's, so a second "go" repeats them.
 */
import { existsSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import type { ChatRequestMessage } from "@korvane/protocol";
import { expect, onTestFinished, test, vi } from "vitest";
import { freshHome, modelCalling, signedInAgent } from "../testAgent.fixture.ts";
import type { TestWindow } from "../testing/index.ts";

const inProject = (projectPath: string): Partial<ChatRequestMessage> => ({
  data: { project: { projectId: "p", projectName: "Project", projectPath, bindingMode: "explicit" } },
});
/**
 * Results are compared as a whole array, and toMatchObject also checks an array's length, so a
 * missing or extra result fails the test.
 */
const outputsIn = (window: TestWindow) =>
  window.envelopes.flatMap(({ event }) => (event.type === "TOOL_CALL_RESULT" ? JSON.parse(event.content) : []));

test("files of the workspace are written, edited and read without asking; mistakes go back to the model", async () => {
  // The first edit must fail because "two" stands twice, and it must leave the file as it was. The
  // second inserts "$&" as plain text, so the read gives "$& two two".
  const model = modelCalling(
    ["write", { path: "notes/a.txt", content: "one two two" }],
    ["edit", { path: "notes/a.txt", oldText: "two", newText: "2" }],
    ["edit", { path: "notes/a.txt", oldText: "one", newText: "$&" }],
    ["read", { path: "notes/a.txt" }],
    ["read", { path: 5 }],
    ["no_such_tool", {}],
  );
  const { window } = await signedInAgent({ model });
  const { sessionId } = await window.run("go", inProject(freshHome()));
  expect(outputsIn(window)).toMatchObject([
    ...[{ ok: true }, { ok: false }, { ok: true }],
    ...[{ data: { content: "$& two two" } }, { ok: false }, { ok: false }],
  ]);
  // The write and the successful edit both report notes/a.txt, which counts as one artifact.
  expect((await window.snapshot(sessionId)).detail.contextStripSummary.artifactCount).toBe(1);
});

test("a write that leaves the workspace, by its path or by a link, waits for approval; plan mode has none", async () => {
  const [project, outside] = [freshHome(), freshHome()];
  symlinkSync(outside, join(project, "link"));
  const model = modelCalling(
    ["write", { path: join(outside, "a"), content: "a" }],
    ["write", { path: "link/b", content: "b" }],
  );
  const { window } = await signedInAgent({ model });
  // Looks in the outside folder for both files, since link/b would arrive there too.
  const written = () => ["a", "b"].filter((name) => existsSync(join(outside, name)));

  // Even with auto_execute, plan mode must write nothing. Its run comes first, so that the empty
  // list below covers both runs.
  await window.run("go", { ...inProject(project), requestedMode: "plan", authorizationPreference: "auto_execute" });
  const asked = await window.run("go", inProject(project));
  expect([asked.event, written()]).toMatchObject([{ cards: [{ kind: "approval" }, { kind: "approval" }] }, []]);
  await window.answer(asked);
  expect(written()).toEqual(["a"]);
});

test.skipIf(process.platform === "win32")(
  "a command runs once allowed, without our secrets; its files are artifacts",
  async () => {
    vi.stubEnv("KORVANE_HTTP_BEARER_TOKEN", "secret");
    onTestFinished(() => void vi.unstubAllEnvs());
    // No project is given here. The command writes out.txt to its working directory while the tool
    // lists outputFolder, so the artifact below appears only if these are the same folder.
    const { window } = await signedInAgent({
      model: modelCalling(["exec", { command: 'echo "[$KORVANE_HTTP_BEARER_TOKEN]" | tee out.txt' }]),
    });
    const { sessionId } = await window.answer(await window.run("go"));
    expect(outputsIn(window)).toMatchObject([{ ok: true, data: { content: "[]\n" } }]);
    expect((await window.snapshot(sessionId)).messages.at(-1)?.metadata).toMatchObject({
      turnArtifacts: [{ fileName: "out.txt" }],
    });
  },
);

test.runIf(process.platform === "linux")("a stop ends the command and what it started", async () => {
  const pidFile = join(freshHome(), "pid");
  // The file must exist before the polling starts, since readFileSync would throw and end
  // waitUntil at once. While it is empty, the trimmed text is falsy and the wait goes on.
  writeFileSync(pidFile, "");
  const { window } = await signedInAgent({
    model: modelCalling(["exec", { command: `sleep 50 & echo $! > ${pidFile}; wait` }]),
  });
  const { sessionId } = await window.send("go", { authorizationPreference: "auto_execute" });
  const pid = await vi.waitUntil(() => readFileSync(pidFile, "utf8").trim(), 10_000);
  await window.control("session", "stop", { id: sessionId });
  // A killed process that its parent hasn't collected yet keeps its /proc entry, but with an empty
  // cmdline, so that counts as ended too.
  await vi.waitUntil(() => !existsSync(`/proc/${pid}`) || readFileSync(`/proc/${pid}/cmdline`).length === 0, 10_000);
});

test("a page is fetched over HTTP, and nothing else is", async () => {
  // The response names no charset, so the expected text depends on the body being read as UTF-8.
  const server = createServer((_request, response) => response.end("你好"));
  onTestFinished(() => server.close().closeAllConnections());
  // Port 0 lets the system pick a free port, which is known only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  const { window } = await signedInAgent({
    model: modelCalling(["web_fetch", { url }], ["web_fetch", { url: "file:///etc/hosts" }]),
  });
  await window.run("go");
  expect(outputsIn(window)).toMatchObject([{ ok: true, data: { content: "你好" } }, { ok: false }]);
});
