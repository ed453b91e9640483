/*
 * Drives the graph studio over HTTP while the application runs, following one session from sign-in
 * through a change of company and signing out to quitting. The address comes from a descriptor
 * file in the application's home, and the steps build on each other: each empty thread list counts
 * only because a turn was run before it.
 */
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { beforeAll, expect, test } from "vitest";
import { buildFor } from "./buildFirst.ts";
import { launchKorvane } from "./launchKorvane.ts";
import { findProcess } from "./processWatching.ts";

const SLOW = { timeout: 60_000 };

// The build gets the same switch as the launch below.
beforeAll(() => buildFor({ KORVANE_LANGGRAPH_SIDECAR: "1" }));

test("the graph studio runs turns as the chat does, for who is signed in, and ends with the application", async () => {
  const env = { KORVANE_LANGGRAPH_SIDECAR: "1", KORVANE_AGENT_SPEED: "0" };
  const app = await launchKorvane({ env, signIn: true });
  const descriptor = join(app.paths.korvaneHome, "dev/langgraph-sidecar.json");
  // Reads the descriptor anew for each call, so a changed address is picked up. A refusal comes
  // back as its status number, while a missing file or a dead server throws.
  async function call(path: string, body: object, headers = {}) {
    const { apiUrl } = JSON.parse(readFileSync(descriptor, "utf8"));
    const json = { "content-type": "application/json", ...headers };
    const response = await fetch(apiUrl + path, { method: "POST", headers: json, body: JSON.stringify(body) });
    return response.ok ? response.json() : response.status;
  }
  /** Null while the studio is starting, or has nobody to serve. */
  async function sendTodo() {
    try {
      const { thread_id } = await call("/threads", {});
      const input = { messages: [{ type: "human", content: "todo" }] };
      // Where the answer is only a status number, destructuring finds no messages and the default
      // leads to null.
      const { messages = [] } = await call(`/threads/${thread_id}/runs/wait`, { assistant_id: "korvane", input });
      // Tool names join with commas inside the template, so four tool messages give the four names
      // in `done`.
      const tools = messages.flatMap(({ type, name }: Record<string, unknown>) => (type === "tool" ? name : []));
      return messages.length > 0 ? `${tools}: ${messages.at(-1).content}` : null;
    } catch {
      return null;
    }
  }

  const done = "todo_write,todo_write,todo_write,todo_write: All three steps are done.";
  await expect.poll(sendTodo, SLOW).toBe(done);
  expect(await call("/threads/search", {})).not.toEqual([]);
  // These headers are spread last, so this content type replaces the JSON one.
  const asWebPage = { origin: "https://anywhere.example", "content-type": "text/plain" };
  expect(await call("/threads", {}, asWebPage)).toBe(403);

  await app.page.call("authAPI.switchCompany", { companyId: "c2" });
  // A failed call becomes null, so polling goes on until the studio answers with an empty list.
  await expect.poll(() => call("/threads/search", {}).catch(() => null), SLOW).toEqual([]);
  await expect.poll(sendTodo, SLOW).toBe(done);

  await app.page.call("authAPI.logout");
  await expect.poll(() => call("/threads/search", {}).catch(() => null), SLOW).toEqual([]);
  // Shows that the process outlives signing out, so that its absence below is due to quitting.
  expect(findProcess(app, "korvane-langgraph")).toBeDefined();
  await app.quit();
  expect([existsSync(descriptor), findProcess(app, "korvane-langgraph")]).toEqual([false, undefined]);
}, 240_000);
