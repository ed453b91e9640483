import { once } from "es-toolkit";
import { runDetachedWatchdog } from "../companion/runDetachedWatchdog.ts";

export async function startWatchdogProcess(): Promise<void> {
  const getTools = once(async () => {
    const { createRecoveryTools } = await import("./createRecoveryTools.ts");
    return createRecoveryTools();
  });
  await runDetachedWatchdog(getTools);
}
