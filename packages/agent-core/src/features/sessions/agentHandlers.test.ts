/*
 * Checks through control calls what an agent passes on to its sessions, when it can be deleted,
 * and what survives a copy of the company's folder. The first test follows one agent from creation
 * to removal, so its steps depend on their order.
 */
import { cpSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { companyFolderIn, freshHome, signedInAgent } from "../../testing/testAgent.fixture.ts";

test("an agent lends its name and model to its sessions, and stays while it is in use or the default", async () => {
  const { window } = await signedInAgent();
  const created = await window.control("agent", "create", { name: "Buyer", model: "korvane-deep", tools: ["read"] });
  // The empty fallback only satisfies the types; a refused creation shows up in the assertions
  // that follow.
  const id = created.ok ? created.data.id : "";
  // An undefined field counts as left out, so the tools stay `["read"]`.
  expect(
    await window.control("agent", "update", { id, description: "Reorders stock", tools: undefined }),
  ).toMatchObject({
    data: { id, isDefault: false, name: "Buyer", description: "Reorders stock", tools: ["read"], mcp: [] },
  });
  // The keyword matches "Reorders stock" in the description, whatever the case.
  expect(await window.control("agent", "list", { keyword: "STOCK" })).toMatchObject({ data: { items: [{ id }] } });

  const opened = await window.control("session", "create", { agentId: id, channel: "feishu", sessionKey: "k" });
  const sessionId = opened.ok ? opened.data.id : "";
  expect((await window.snapshot(sessionId)).detail).toMatchObject({
    agent: { id, name: "Buyer" },
    model: { modelRef: "korvane-deep" },
  });
  // One is held by its open session, the other is the default; both are refused with the same
  // code.
  for (const kept of [id, "main"]) {
    expect(await window.control("agent", "delete", { id: kept })).toMatchObject({ error: { code: "INVALID_STATE" } });
  }
  await window.control("session", "delete", { id: sessionId });
  const task = await window.control("cronTask", "create", {
    agentId: id,
    name: "Reorder",
    cron: null,
    modelRef: "auto",
    sessionPolicy: "new_session_per_run",
    requestTemplate: { input: "hello" },
  });
  // The session is gone, so now it is the scheduled task alone that holds the agent.
  expect(await window.control("agent", "delete", { id })).toMatchObject({ error: { code: "INVALID_STATE" } });
  await window.control("cronTask", "delete", { id: task.ok ? task.data.id : "" });
  await window.control("agent", "delete", { id });
  expect(await window.control("agent", "get", { id })).toMatchObject({ error: { code: "NOT_FOUND" } });
});

test("a changed default agent stays the only default, and a workspace moves with the company's folder", async () => {
  const before = await signedInAgent();
  await before.window.control("agent", "update", { id: "main", name: "Helper" });
  await before.window.control("agent", "create", { workspace: join(companyFolderIn(before.home), "buyer") });
  // The context is unloaded before its folder is copied, so the copy isn't taken from under an
  // open one.
  await before.agent.ask("unloadContext");
  const home = freshHome();
  cpSync(companyFolderIn(before.home), companyFolderIn(home), { recursive: true });

  const { window } = await signedInAgent({ home });
  expect(await window.control("agent", "list", { isDefault: true })).toMatchObject({
    data: { items: [{ id: "main", name: "Helper" }] },
  });
  // The workspace was saved under the old home and has to come back under the new one.
  expect(await window.control("agent", "list", { isDefault: false })).toMatchObject({
    data: { items: [{ workspace: join(companyFolderIn(home), "buyer") }] },
  });
});
