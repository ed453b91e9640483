/*
 * Helpers for tests of boards: a stand-alone HTTP server that keeps boards in a map, a signed-in
 * agent, and readers of what the control requests answer. A test can look into the map, or set
 * `intercept`, while the server runs. The readers build on `dataOf`, which turns a refused answer
 * into a thrown error, so a test fails where the request did.
 */
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import type { BoardTreeNode } from "@korvane/protocol";
import { expect, onTestFinished, vi } from "vitest";
import type { TestAgentOptions, TestWindow } from "../../testing/index.ts";
import { SHIPPED_RUNTIME, signedInAgent } from "../../testing/testAgent.fixture.ts";

/** Takes and gives boards as the web console does, unless `intercept` answers with a status of its own. */
export async function startConsole() {
  const webConsole = {
    url: "",
    boards: new Map<string, string>(),
    intercept: async (_path: string): Promise<number | undefined> => undefined,
  };
  const server = createServer(async (request, response) => {
    const [path, body] = [request.url ?? "", await text(request)];
    const status = await webConsole.intercept(path);
    if (!status && request.method === "PUT") webConsole.boards.set(path, body);
    // Looked up after a PUT has stored and before a DELETE removes. So a PUT answers 200, a DELETE
    // answers 200 if the board was there, and an unknown path gives 404. A status from `intercept`
    // leaves the map unchanged.
    const board = webConsole.boards.get(path);
    if (!status && request.method === "DELETE") webConsole.boards.delete(path);
    response.writeHead(status ?? (board === undefined ? 404 : 200)).end(board);
  });
  // Port 0 lets the system pick a free port, which is known once the server listens; the address
  // is built after that.
  await once(server.listen(0, "127.0.0.1"), "listening");
  // `close` alone would wait for connections that are kept alive, so these are closed as well.
  onTestFinished(() => void server.close().closeAllConnections());
  // Under this path a board's address and its key here are the same.
  webConsole.url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/bi`;
  return webConsole;
}

export async function agentWithBoards(options: Partial<TestAgentOptions> = {}) {
  const signedIn = await signedInAgent({ runtimeRoot: SHIPPED_RUNTIME, ...options });
  signedIn.agent.giveToken = () => "token";
  return signedIn;
}

export async function dataOf<Data>(answer: Promise<{ ok: true; data: Data } | { ok: false; error: unknown }>) {
  const result = await answer;
  if (!result.ok) throw new Error(JSON.stringify(result.error));
  return result.data;
}

/**
 * The message must repeat the code, then a colon, a space and at least one more character.
 */
export const refusal = (code: string) => ({ error: { code, message: expect.stringMatching(`^${code}: .`) } });

export async function topLevelIn(window: TestWindow): Promise<BoardTreeNode[]> {
  return (await dataOf(window.control("boardTree", "getSnapshot", {}))).tree.nodes;
}

/** "A(B* C) D": children in brackets, a star for a published board. */
export async function outlineIn(window: TestWindow): Promise<string> {
  const outline = (nodes: BoardTreeNode[]): string =>
    nodes
      .map(({ name, hasPublishedContent, children }) => {
        return `${name}${hasPublishedContent ? "*" : ""}${children.length > 0 ? `(${outline(children)})` : ""}`;
      })
      .join(" ");
  return outline(await topLevelIn(window));
}

export function whenCompleted(window: TestWindow, jobId: string) {
  // `false` means another try, and the first completed status is what the promise resolves to. A
  // refused request throws in `dataOf`, which ends the waiting at once.
  return vi.waitUntil(
    async () => {
      const status = await dataOf(window.control("boardInstall", "getBatchInstallStatus", { jobId }));
      return status.state === "completed" && status;
    },
    { timeout: 20_000 },
  );
}
