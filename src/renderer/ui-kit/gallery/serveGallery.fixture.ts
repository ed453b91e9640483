import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { findChromium } from "@korvane/shell/testing";
import { chromium } from "playwright-core";
import { build, preview } from "vite";
import { galleryConfig } from "../../../../scripts/kitGalleryConfig.mjs";

/** The kit's page as it is built for a release, and a browser to open it in. */
export async function serveGallery(...moreFlags: string[]) {
  const outDir = mkdtempSync(join(tmpdir(), "korvane-kit-"));
  const config = { ...galleryConfig(), logLevel: "error", preview: { host: "127.0.0.1", port: 0 } } as const;
  await build({ ...config, build: { ...config.build, outDir, emptyOutDir: true } });
  const server = await preview({ ...config, build: { outDir } });
  const browser = await chromium.launch({
    executablePath: findChromium(process.env),
    args: moreFlags,
    ignoreDefaultArgs: ["--hide-scrollbars"],
  });
  // One for all pages: each would compile the scripts again.
  const context = await browser.newContext({ viewport: { width: 1440, height: 900 } });
  return {
    url: server.resolvedUrls?.local[0] ?? "",
    newPage: () => context.newPage(),
    async close() {
      await browser.close();
      await server.close();
      rmSync(outDir, { recursive: true, force: true });
    },
  };
}
