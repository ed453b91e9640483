import { basename, dirname } from "node:path";
import { ReleaseFolder } from "../main/update/install/ReleaseFolder.ts";
import { VersionTrial } from "../main/update/install/VersionTrial.ts";
import { builtFiles } from "./builtFiles.ts";

// Set only in the copy that whole-application tests make of a release (tests/buildReleases.ts).
declare const __START_LIMIT_MS__: number | undefined;

const { applicationDir } = builtFiles;
const folder = new ReleaseFolder(dirname(applicationDir), basename(applicationDir));
const startLimitMs = typeof __START_LIMIT_MS__ === "undefined" ? undefined : __START_LIMIT_MS__;
process.exit(await new VersionTrial(folder, startLimitMs).run(process.argv.slice(2)));
