import { spawnSync } from "node:child_process";
import { join } from "node:path";
import { root } from "./project.mjs";
import { installPackages, requireWritable, runScript } from "./setup.mjs";

installPackages();
runScript("build.mjs");
requireWritable(join(root, ".local-services/state.json"));

const server = join(root, "dist/local-services/start.js");
const { status } = spawnSync(process.execPath, [server, ...process.argv.slice(2)], { cwd: root, stdio: "inherit" });
process.exit(status ?? 1);
