import { isWatchdogRole } from "../companion/watchdogLaunch.ts";

// One executable plays both roles, and each loads only its own code.
if (isWatchdogRole(process.argv, process.env)) {
  const { startWatchdogProcess } = await import("./startWatchdogProcess.ts");
  await startWatchdogProcess();
} else {
  const { startMainProcess } = await import("./startMainProcess.ts");
  await startMainProcess();
}
