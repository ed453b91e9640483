import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { replaceFileSync } from "@korvane/files";
import { isPlainObject } from "@korvane/protocol";
import { errorName } from "#shared/errorName.ts";
import type { Logger } from "#shared/logging/Logger.ts";

/** Makes sure that the agent's home holds its configuration, and returns that file's path. */
export function ensureAgentConfig(korvaneHome: string, createDefaults: () => object, log: Logger): string {
  const configPath = join(korvaneHome, "korvane.json");
  const markerPath = join(korvaneHome, ".memory-defaults-v2-migrated");
  const store = (config: object) => {
    replaceFileSync(configPath, `${JSON.stringify(config, null, 2)}\n`);
    replaceFileSync(markerPath, "2\n");
  };

  if (!existsSync(configPath)) {
    store(createDefaults());
    log.info("[agent-config] wrote default config:", configPath);
  } else if (!existsSync(markerPath)) {
    resetLegacyMemoryDefaults(configPath, store, log);
  }
  return configPath;
}

/** Earlier versions turned the automatic memory consolidation on. It is turned off once; after that it's the user's. */
function resetLegacyMemoryDefaults(configPath: string, store: (config: object) => void, log: Logger): void {
  try {
    const config: unknown = JSON.parse(readFileSync(configPath, "utf8"));
    if (!isPlainObject(config)) return;
    const memory = isPlainObject(config.memory) ? config.memory : {};
    const autoDream = isPlainObject(memory.autoDream) ? memory.autoDream : {};
    store({ ...config, memory: { ...memory, autoDream: { ...autoDream, enabled: false } } });
    log.info("[agent-config] reset legacy memory defaults:", configPath);
  } catch (error) {
    log.warn("[agent-config] could not reset legacy memory defaults", { errorType: errorName(error) });
  }
}
