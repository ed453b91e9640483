import type { BoardTemplate } from "@korvane/protocol";
import { difference, union } from "es-toolkit";

export const MAX_TEMPLATE_SELECTION = 50;

const codesOf = (templates: BoardTemplate[]) => templates.map(({ templateCode }) => templateCode);

/** Adds what is shown, from the top and as far as there is room; or takes it away, and leaves what the filters hide. */
export function selectAllShown(selected: string[], shown: BoardTemplate[], isTicked: boolean): string[] {
  if (!isTicked) return difference(selected, codesOf(shown));
  return union(selected, codesOf(shown)).slice(0, Math.max(MAX_TEMPLATE_SELECTION, selected.length));
}

export function matchesTemplateSearch({ templateName, description }: BoardTemplate, searchText: string): boolean {
  const wanted = searchText.trim().toLocaleLowerCase();
  return [templateName, description ?? ""].some((text) => text.toLocaleLowerCase().includes(wanted));
}
