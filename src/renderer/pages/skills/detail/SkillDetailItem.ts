/*
 * Turns the answer to a detail request into the item that the detail page draws: the common fields
 * come from toSkillItem, then the title is chosen again and the file list gets absolute paths and
 * folders.
 */
import type { SkillDetailResponse } from "@korvane/protocol";
import { builtInSkillTexts } from "../../../i18n/builtInSkillTexts.ts";
import { type SkillItem, toSkillItem } from "../model/SkillItem.ts";
import type { SkillSync } from "../model/SkillSyncRuntimeState.ts";
import type { SkillSourceTab } from "../model/skillSources.ts";

export interface SkillFileEntry {
  absolutePath: string;
  /** The file's name. */
  label: string;
  /** The folder under which the tree lists it. */
  group: string;
}

export interface SkillDetailItem extends SkillItem {
  /** The whole SKILL.md. */
  content: string;
  fileTree: SkillFileEntry[];
}

/**
 * Matches only at the very start of the text and ends at the first closing line of dashes. Without
 * a closing line nothing matches, and the text stays whole.
 */
const FRONT_MATTER = /^---[ \t]*\r?\n(?:[\s\S]*?\n)??---[ \t]*(?:\r?\n|$)/;

export function toSkillDetailItem(
  detail: SkillDetailResponse,
  sources: SkillSourceTab[],
  sync: SkillSync,
): SkillDetailItem {
  const { content, skillPath } = detail;
  const item = toSkillItem(detail, sources, sync);
  const separator = skillPath.includes("\\") ? "\\" : "/";
  // "/a/review/SKILL.md" gives "/a/review". A bare "SKILL.md" gives "", and the files' paths then
  // stay relative.
  const folder = skillPath.replace(/[\\/]*[^\\/]*[\\/]*$/, "");
  const fileTree = detail.fileTree.flatMap(({ relativePath, kind }) => {
    const pieces = relativePath.split(/[\\/]/).filter(Boolean);
    const [top, ...below] = pieces;
    // Nothing outside the skill's folder is read.
    if (!top || pieces.includes("..")) return [];
    const absolutePath = (folder ? [folder, ...pieces] : pieces).join(separator);
    // "scripts/lib/run.sh" is listed as "run.sh" under "scripts"; "notes.txt", which has no
    // folder, goes under its kind.
    return { absolutePath, label: below.at(-1) ?? top, group: below.length > 0 ? top : kind };
  });
  const title = builtInSkillTexts(item.name, item.source)?.title ?? skillTitleFromMarkdown(content) ?? item.title;
  return { ...item, title, content, fileTree };
}

export function withoutFrontMatter(markdown: string): string {
  return markdown.replace(FRONT_MATTER, "");
}

function skillTitleFromMarkdown(markdown: string): string | undefined {
  const lines = withoutFrontMatter(markdown).split("\n");
  // Lines are trimmed first, so a "#" with no words after it is passed over and the title is never
  // empty.
  const heading = lines.map((line) => line.trim()).find((line) => line.startsWith("# "));
  return heading?.slice(2).trim();
}
