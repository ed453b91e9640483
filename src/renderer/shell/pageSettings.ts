import { type PageSettings, resolveServiceSettings, toPageSettings } from "@korvane/settings";

/** The service addresses that came with the page. In a page served without them, nothing is configured. */
export function pageSettings(): PageSettings {
  const block = document.getElementById("settings")?.textContent;
  if (block) return JSON.parse(block);
  return toPageSettings(resolveServiceSettings({ env: {}, stored: {}, isPackaged: true, localServicesDir: "" }));
}
