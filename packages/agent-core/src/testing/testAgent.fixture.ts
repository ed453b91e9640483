import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ChatEventMessage } from "@korvane/protocol";
import { expect, onTestFinished } from "vitest";
import { answer, call } from "../scripted/Scene.ts";
import { ScriptedModel } from "../scripted/ScriptedModel.ts";
import { createTestAgent, type TestAgentOptions, type TestWindow, type TurnModel } from "./index.ts";

/** The `runtimeRoot` with the real built-in skills. */
export const SHIPPED_RUNTIME = join(import.meta.dirname, "../../../../resources/workspace-runtime");

export function freshHome(): string {
  const home = mkdtempSync(join(tmpdir(), "korvane-agent-"));
  // The system may still be writing a file that the agent had begun.
  onTestFinished(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }));
  return home;
}

export const companyFolderIn = (home: string, companyId = "company-1") =>
  join(home, "accounts", "account-1", "companies", companyId);

/** An agent that is signed in, with one window. A bug inside it fails the test. */
export async function signedInAgent({ home = freshHome(), ...options }: Partial<TestAgentOptions> = {}) {
  const agent = createTestAgent({ home, ...options });
  onTestFinished(agent.kill);
  const window = await agent.signIn();
  await window.control("preference", "update", { uiLocale: "en" });
  return { agent, home, window };
}

/** A model that makes these calls in its first answer, and then says "Done". */
export function modelCalling(...calls: [name: string, args: Record<string, unknown>][]): TurnModel {
  const model: TurnModel = new ScriptedModel(async () => {});
  model.respond = async function* ({ messages }) {
    if (messages.at(-1)?.role === "user") yield* calls.map(([name, args]) => call(name, args));
    else yield answer("Done");
  };
  return model;
}

/** `runOnce` says how far a run came by itself. It then allows all that the task's cards offer. */
export async function taskIn(window: TestWindow, input: string, boundSessionId?: string) {
  const created = await window.control("cronTask", "create", {
    name: "Orders",
    cron: null,
    requestTemplate: { input },
    sessionPolicy: boundSessionId ? "reuse_bound_session" : "new_session_per_run",
    boundSessionId,
    modelRef: "auto",
  });
  const id = created.ok ? created.data.id : "";
  const runOnce = async () => {
    const run = await window.control("cronTask", "runNow", { id });
    const sessionId = (run.ok && run.data.sessionId) || "";
    const statusOf = async () => (await window.snapshot(sessionId)).detail;
    await expect.poll(async () => (await statusOf()).status).not.toBe("in_progress");
    const { status, waiting } = await statusOf();
    const answers = waiting?.cards.map(({ id: cardId, actions }) => ({ cardId, actionId: actions?.at(-1)?.actionId }));
    const fields = { requestKind: "approval_response", waitingId: waiting?.waitingId, waitingVersion: 1 } as const;
    if (waiting) await window.run(null, { sessionId, ...fields, answers });
    return status;
  };
  return { id, runOnce };
}

/** The events' types, or names, with repeats folded into one. */
export function storyOf(envelopes: ChatEventMessage[]): string {
  const names = envelopes.map(({ event }) => (event.type === "CUSTOM" ? event.name : event.type));
  return names.filter((name, index) => name !== names[index - 1]).join(" ");
}
