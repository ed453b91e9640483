/*
 * Serves a board as a page that can stand in a frame of the application. The two handlers only
 * choose the Markdown: a published board, a template or a sample. drawBoard parses it once and
 * uses the result twice, as HTML for the reader and as snapshots for the chat. The snapshots
 * travel in an attribute of the page, where its script finds them.
 */
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { BI_REQUIRED_CAPABILITIES, checked, openRecord, z } from "@korvane/protocol";
import type { Answer } from "../../http/answers.ts";
import { APPLICATION_ORIGIN } from "../../http/createRequestListener.ts";
import type { MemberCall } from "../../http/routing.ts";
import { type Language, readerOf } from "../../reader.ts";
import { readBoard } from "../../routes/boards.ts";
import { html, htmlDocument, ownScript } from "../page.ts";
import type { BoardFrameSetup } from "./BoardFrameSetup.ts";
import { drawBlock, drawText, plainText } from "./drawBlock.ts";
import { parseBoard } from "./parseBoard.ts";
import { snapshotModules } from "./snapshotModules.ts";
import talkToApplication from "./talkToApplication.page.ts?script";

/**
 * The Markdown is stored as an array of lines, which the preview joins again.
 */
const template = openRecord({ markdown: z.array(z.string()) });
const BoardTemplateFile = openRecord({ texts: openRecord({ en: template, "zh-Hans": template }) });

/** With the mark that tells boards of one name apart. */
const FILE_ENDING = /(--[0-9a-f]+)?\.md$/;
const PLAYED_MANNERS = ["loading", "old", "silent"] as const;

/**
 * The items keep the form "Label: value", so that each module yields a value: "**Revenue**: 12,300
 * USD" becomes the label "Revenue" with "12,300 USD".
 */
const SAMPLE_BOARDS: Record<Language, string> = {
  en: `# Sample board
_Nothing has been published at this address in this company._
## Revenue
- **Revenue**: 12,300 USD
## Orders
- **Orders**: 410
## Returns
- **Returned**: 2.1%`,
  "zh-CN": `# 示例看板
_此公司尚未在这个地址发布内容。_
## 收入
- **收入**: 12,300 USD
## 订单
- **订单**: 410
## 退货
- **退货率**: 2.1%`,
};

/** The board that the agent has published at this address, else a sample. */
export function showBoard(call: MemberCall): Answer {
  const { world, member, wildcards } = call;
  return drawBoard(
    call,
    readBoard(world, member.company, wildcards)?.toString() ?? SAMPLE_BOARDS[readerOf(call).language],
  );
}

/** What a template's board will look like, in the reader's language. The templates lie in a folder of the agent's. */
export const templatePreview = (folder: string) => (call: MemberCall) => {
  const { language } = readerOf(call);
  // The name may hold only word characters and hyphens, so it can't lead out of the folder.
  // "sales.md" gives "sales", and the file read is "sales.json".
  const code = /^([\w-]+)\.md$/.exec(call.wildcards[0] ?? "")?.[1];
  const file = join(folder, `${code}.json`);
  // A name that doesn't fit leaves the code undefined and the path ending in "undefined.json", so
  // the code is tested before the file.
  if (!code || !existsSync(file)) return drawBoard(call, SAMPLE_BOARDS[language]);
  const { texts } = checked(BoardTemplateFile, JSON.parse(readFileSync(file, "utf8")));
  // The reader's language is "zh-CN" where the templates say "zh-Hans", so anything but English
  // takes the latter.
  return drawBoard(call, texts[language === "en" ? "en" : "zh-Hans"].markdown.join("\n"));
};

function drawBoard(call: MemberCall, markdown: string): Answer {
  const { member, company, wildcards } = call;
  const { language, say } = readerOf(call);
  const board = parseBoard(markdown);
  // The title also goes where no markup can, so its marks are removed. One that is missing or
  // blank gives way to the general name.
  const title = plainText(board.title ?? "").trim() || say("Board", "看板");
  // A board published as "old--1f.md" plays "old". Any other name, or none, is "ready".
  const manner = PLAYED_MANNERS.find((name) => name === wildcards[1]?.replace(FILE_ENDING, "")) ?? "ready";
  // "old" shows in the empty capabilities here, while "loading" and "silent" are left to the
  // page's script.
  const setup: BoardFrameSetup = {
    applicationOrigin: APPLICATION_ORIGIN,
    manner,
    title,
    capabilities: manner === "old" ? [] : BI_REQUIRED_CAPABILITIES,
    modules: snapshotModules(board, title),
  };
  const modules = board.modules.map(
    (module) => html`<section><h2>${drawText(module.title)}</h2>${module.blocks.map(drawBlock)}</section>`,
  );
  // The script looks for the main element and its setup as soon as it runs, so it has to stand
  // behind them.
  const body = html`<main data-setup="${JSON.stringify(setup)}">
  <h1>${title}</h1>
  ${board.introduction.map(drawBlock)}
  <div class="modules">${modules}</div>
</main>
<footer>${member.displayName} · ${company.name}</footer>
${ownScript(`${talkToApplication}()`)}`;
  return htmlDocument(title, body, { language, styles: BOARD_STYLES });
}

/**
 * These rules lean on what drawBlock writes: the classes "left" and "right" of table cells, and
 * the value attribute, which gives a rank its number inside a ul.
 */
const BOARD_STYLES = `
body { align-items: start }
main { width: min(1120px, 100%); overflow-wrap: anywhere }
h1, p, .left { text-align: left }
h2 { margin: 0; font-weight: 600 }
.modules { display: grid; grid-template-columns: repeat(auto-fit, minmax(min(340px, 100%), 1fr)); gap: 16px }
section { display: grid; align-content: start; gap: 12px; padding: 16px; overflow-x: auto; border: 1px solid #dde2dc;
  border-radius: 10px; background: #fff }
section p { color: inherit }
ul { display: grid; gap: 4px; padding-left: 20px }
li[value] { list-style: decimal }
b { font-weight: 600 }
table { border-collapse: collapse; font-variant-numeric: tabular-nums; overflow-wrap: normal }
th { color: #535a54; font-size: 12px; font-weight: 500 }
th, td { padding: 6px 0 }
th + th, td + td { padding-left: 16px }
td { border-top: 1px solid #dde2dc }
.right { text-align: right }
pre { padding: 12px; border-radius: 6px; background: #f5f7f4; white-space: pre-wrap }
pre, code { font-size: 12px }
`;
