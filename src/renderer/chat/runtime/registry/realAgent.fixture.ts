import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createTestAgent, type TestAgentOptions } from "@korvane/agent-core/testing";
import { onTestFinished } from "vitest";

/** The agent itself, signed in, with one window that speaks English. */
export async function startRealAgent(options: Partial<TestAgentOptions> = {}) {
  const home = mkdtempSync(join(tmpdir(), "korvane-chat-"));
  const agent = createTestAgent({ home, ...options });
  onTestFinished(() => {
    try {
      agent.kill();
    } finally {
      rmSync(home, { recursive: true, force: true });
    }
  });
  const window = await agent.signIn();
  await window.control("preference", "update", { uiLocale: "en" });
  return { agent, window };
}
