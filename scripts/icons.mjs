// Renders the drawings of resources/icons into the pictures beside them. Run it after changing one, and commit both.
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { findChromium } from "@korvane/shell/testing";
import { chromium } from "playwright-core";
import { root } from "./project.mjs";

const ICONS = [
  { drawing: "app.svg", picture: "korvane-icon.png", size: 1024 },
  { drawing: "app.svg", picture: "korvane-notification.png", size: 48 },
  { drawing: "tray-windows.svg", picture: "korvane-icon-win.png", size: 64 },
  { drawing: "tray-template.svg", picture: "korvane-trayTemplate.png", size: 64 },
  { drawing: "inbox-summary.svg", picture: "inbox-summaryTemplate.png", size: 64 },
];

const folder = join(root, "resources/icons");
const browser = await chromium.launch({ executablePath: findChromium(process.env) });
try {
  const page = await browser.newPage();
  for (const { drawing, picture, size } of ICONS) {
    // The screenshot covers just the viewport, so this sets the picture's size: 48 gives 48 × 48
    // pixels.
    await page.setViewportSize({ width: size, height: size });
    // The drawing is put into the page as markup. Without the zero margin the body's default one
    // would shift it, and the grid avoids the gap that an inline image leaves below itself.
    await page.setContent(`<body style="margin: 0; display: grid">${readFileSync(join(folder, drawing), "utf8")}`);
    // Keeps the transparent parts transparent; the page would otherwise paint them white.
    await page.screenshot({ path: join(folder, picture), omitBackground: true });
    console.log(`${picture}: ${size} × ${size}`);
  }
} finally {
  // Runs after a failed drawing too, so that no browser process stays behind.
  await browser.close();
}
