/*
 * Gives a test its own temporary home and a signed-in agent, and clears both away when the test
 * ends.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { onTestFinished } from "vitest";
import { createTestAgent, type TestAgentOptions } from "./testing/index.ts";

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
  // Registered before signing in, so a failed sign-in still ends the agent. Vitest runs these
  // hooks in reverse order, so the agent is killed before a fresh home is deleted.
  onTestFinished(agent.kill);
  return { agent, home, window: await agent.signIn() };
}
