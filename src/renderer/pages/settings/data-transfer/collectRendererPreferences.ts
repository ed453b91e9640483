import { check } from "@korvane/protocol";
import { RendererPreferences } from "#shared/dataTransfer/RendererPreferences.ts";

/** What a backup may carry of the local storage. A stray entry stays behind, or it would fail the whole export. */
export function collectRendererPreferences(storage: Storage = localStorage): RendererPreferences {
  const found: RendererPreferences = { language: {}, workbenchLayout: {} };
  for (const [key, value] of Object.entries(storage)) {
    const language = check(RendererPreferences.shape.language, { [key]: value });
    if (language.ok) Object.assign(found.language, language.value);
    const layout = check(RendererPreferences.shape.workbenchLayout, { [key]: parseJson(value) });
    if (layout.ok) Object.assign(found.workbenchLayout, layout.value);
  }
  return found;
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
