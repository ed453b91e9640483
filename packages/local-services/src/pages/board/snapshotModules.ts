import type { BiLabelValue, BiModuleSnapshot } from "@korvane/protocol";
import { plainText } from "./drawBlock.ts";
import type { Block, Board } from "./parseBoard.ts";

/**
 * The modules as a card carries them to the chat. A card needs one, so a board without headings counts as one. What stands
 * before the first, such as the currency, goes with that.
 */
export function snapshotModules({ modules, introduction }: Board, boardTitle: string): BiModuleSnapshot[] {
  const [first = { title: boardTitle, blocks: [] }, ...others] = modules;
  return [{ ...first, blocks: [...introduction, ...first.blocks] }, ...others].map(({ title, blocks }, index) => {
    const values = blocks.flatMap(valuesOf).filter(({ label, value }) => label.trim() && value.trim());
    const hasTable = blocks.some(({ type }) => type === "table");
    return {
      moduleId: `m${index + 1}`,
      title,
      type: hasTable ? "table" : values.length > 0 ? "metric" : "text",
      snapshot: { status: blocks.length > 0 ? "ready" : "empty", summary: blocks.flatMap(linesOf).join("\n"), values },
    };
  });
}

/** The items of the form "Label: value", and the cells of a table, each named by its row and column. */
function valuesOf(block: Block): BiLabelValue[] {
  if (block.type === "list") {
    return block.items.map(({ text }) => {
      const [, label = "", value = ""] = /^(.*?)(?:: |：)(.*)/.exec(plainText(text)) ?? [];
      return { label, value };
    });
  }
  if (block.type !== "table") return [];
  return block.rows.flatMap(([rowName, ...cells]) =>
    cells.map((cell, index) => ({
      label: plainText(`${rowName} · ${block.head[index + 1] ?? ""}`),
      value: plainText(cell),
    })),
  );
}

function linesOf(block: Block): string[] {
  if (block.type === "table") return [];
  if (block.type === "list")
    return block.items.map(({ text, number }) => (number ? `${number}. ` : "") + plainText(text));
  return [block.type === "code" ? block.text : plainText(block.text)];
}
