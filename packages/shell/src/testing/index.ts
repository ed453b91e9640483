export type { Control, Point, TestPage } from "../api/control.ts";
export { startDisplay } from "../chromium/checks/display.fixture.ts";
export { findChromium } from "../chromium/findChromium.ts";
export { createTestShell, type TestShell, type TestShellOptions } from "./createTestShell.ts";
export { killAll, type LaunchedApp, type LaunchOptions, launchApp } from "./launchApp.ts";
export { TestShellExit } from "./memory/MemoryApp.ts";
export { processFamily } from "./real/processFamily.ts";
