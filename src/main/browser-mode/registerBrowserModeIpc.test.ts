import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { createRegistryWithPage } from "../app/registryWithPage.fixture.ts";
import { temporaryFolder } from "../app/temporaryFolder.fixture.ts";
import { type BrowserModeParts, createBrowserMode } from "./browserMode.ts";

test("a downloaded report opens, a program is only shown, and a request that names no browser is refused", async () => {
  const { shell, registry, ask } = await createRegistryWithPage();
  const unset = { url: "http://unset.invalid", configured: false };
  const parts = {
    shell,
    settings: { business: unset, shellWeb: unset, kernelStore: unset, extraCaPath: "" },
    env: {},
    getAppContext: () => null,
    logBrowserMode() {},
  };
  createBrowserMode(parts as typeof parts & BrowserModeParts).registerBrowserModeIpc(registry, () => "en");
  const openPath = vi.spyOn(shell.desktop, "openPath");
  const [report, program] = [join(temporaryFolder(), "report.csv"), join(temporaryFolder(), "setup.desktop")];
  for (const path of [report, program]) writeFileSync(path, "#!/bin/sh");

  expect(await ask("browser-mode:open-path", report)).toBe("");
  expect(await ask("browser-mode:open-path", program)).toContain("setup.desktop");
  expect(openPath.mock.calls).toEqual([[report]]);
  await expect(ask("browser-mode:env:clear-profile", "")).rejects.toThrow();
  await expect(ask("browser-mode:runtime:open", { kind: "store" })).rejects.toThrow();
  await ask("browser-mode:cookie:decision", "unknown", "cancel");
  await ask("browser-mode:runtime:focus", "unknown");
  expect(await ask("browser-mode:snapshot")).toEqual({ runtimes: [], pluginRuns: [] });
});
