import { spawn } from "node:child_process";
import { root } from "./project.mjs";
import { BROWSER, DESKTOP_TOOLS, installPackages, installSystemPackages, runScript } from "./setup.mjs";

installPackages();
installSystemPackages(BROWSER, { required: true });
installSystemPackages(DESKTOP_TOOLS, { required: false });
runScript("build.mjs");

const application = spawn(process.execPath, [root, ...process.argv.slice(2)], { stdio: "inherit" });
application.on("exit", (code) => process.exit(code ?? 1));
// The terminal sends Ctrl+C to the application too; we stay until it has shut down.
process.on("SIGINT", () => {});
process.on("SIGTERM", () => application.kill("SIGTERM"));
