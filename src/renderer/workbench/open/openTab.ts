import type { TabSource } from "../tabs/tabAnalytics.ts";
import { buildTabInput, type PageRequest } from "./buildTabInput.ts";
import { openFilePreview } from "./openFilePreview.ts";
import { openTabInput } from "./openTabInput.ts";

/** Shows a page as a tab of the AI group. Only a file has to be waited for, and can fail. */
export async function openTab(request: PageRequest, source: TabSource = "system"): Promise<void> {
  if (request.kind === "file-preview") await openFilePreview({ path: request.params.path });
  else openTabInput(buildTabInput(request), source);
}
