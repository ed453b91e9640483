import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ChatEventMessage } from "@korvane/protocol";
import { onTestFinished } from "vitest";
import { answer, call } from "../scripted/Scene.ts";
import { ScriptedModel } from "../scripted/ScriptedModel.ts";
import { createTestAgent, type TestAgentOptions, type TurnModel } from "./index.ts";

/** The `runtimeRoot` with the real built-in skills. */
export const SHIPPED_RUNTIME = join(import.meta.dirname, "../../../../resources/workspace-runtime");

export function freshHome(): string {
  const home = mkdtempSync(join(tmpdir(), "korvane-agent-"));
  onTestFinished(() => rmSync(home, { recursive: true, force: true }));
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

/** The events' types, or names, with repeats folded into one. */
export function storyOf(envelopes: ChatEventMessage[]): string {
  const names = envelopes.map(({ event }) => (event.type === "CUSTOM" ? event.name : event.type));
  return names.filter((name, index) => name !== names[index - 1]).join(" ");
}
