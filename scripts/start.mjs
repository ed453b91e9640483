import { spawn } from "node:child_process";
import { root } from "./project.mjs";
import { BROWSER, DESKTOP_TOOLS, installPackages, runScript } from "./setup.mjs";

installPackages(BROWSER, DESKTOP_TOOLS);
runScript("build.mjs");

if (process.platform === "linux" && !process.env.DISPLAY) {
  console.warn("There is no display (DISPLAY is not set), so Korvane runs without a visible window. Ctrl+C ends it.");
}

const application = spawn(process.execPath, [root, ...process.argv.slice(2)], { stdio: "inherit" });
application.on("exit", (code) => process.exit(code ?? 1));
// The terminal sends Ctrl+C to the application too; we stay until it has shut down.
process.on("SIGINT", () => {});
process.on("SIGTERM", () => application.kill("SIGTERM"));
