import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import { createRecordingLogger } from "#shared/logging/recordingLogger.fixture.ts";
import { ensureAgentConfig } from "./ensureAgentConfig.ts";

const log = createRecordingLogger();
let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "profile-"));
});
afterEach(() => rmSync(folder, { recursive: true }));

describe("the agent's configuration", () => {
  const ensure = () =>
    readFileSync(
      ensureAgentConfig(folder, () => ({ fresh: true }), log),
      "utf8",
    );
  const store = (text: string) => writeFileSync(join(folder, "korvane.json"), text);

  test("is written at the first start, and after that is the user's", () => {
    expect(ensure()).toBe('{\n  "fresh": true\n}\n');
    store('{"memory":{"autoDream":{"enabled":true}}}');
    expect(ensure()).toContain('"enabled":true');
  });

  test.each([
    [{ memory: { size: 1, autoDream: { enabled: true, at: 3 } } }, { size: 1, autoDream: { enabled: false, at: 3 } }],
    [{ memory: [] }, { autoDream: { enabled: false } }],
  ])("of an earlier version has consolidation turned off and keeps the rest: %j", (earlier, memory) => {
    store(JSON.stringify({ model: "m", ...earlier }));
    expect(JSON.parse(ensure())).toEqual({ model: "m", memory });
  });

  test.each(["[]", "{ broken"])("that reads %s is left for the next start", (text) => {
    store(text);
    expect(ensure()).toBe(text);
    expect(existsSync(join(folder, ".memory-defaults-v2-migrated"))).toBe(false);
  });
});
