import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { systemPaths } from "./systemPaths.ts";

test("the user's own folder names hold over the usual ones", () => {
  const config = mkdtempSync(join(tmpdir(), "shell-paths-"));
  onTestFinished(() => rmSync(config, { recursive: true }));
  writeFileSync(join(config, "user-dirs.dirs"), '# XDG_DOCUMENTS_DIR="/old"\nXDG_DOWNLOAD_DIR="$HOME/下载"\n');
  expect(systemPaths({ HOME: "/home/li", XDG_CONFIG_HOME: config }, "/opt/app", "Probe")).toMatchObject({
    userData: join(config, "Probe"),
    downloads: "/home/li/下载",
    documents: "/home/li/Documents",
  });
});
