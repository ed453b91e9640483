/** What "korvane.json" in the agent's home holds at first. */
export function createDefaultSetupConfig() {
  return { version: 1, memory: { autoDream: { enabled: false } } };
}
