/*
 * Chooses one view for the result of a browser tool, and the first match wins: a screenshot, then
 * findings, then a card for the page, then the raw text. Fields come from the structured data, and
 * for some of them from the parsed text when the data lacks them. The views for snapshots, tabs,
 * downloads and pages are shared pieces that take loose records.
 */
import { isPlainObject } from "@korvane/protocol";
import { asRecord, type LooseRecord } from "#shared/looseRecords.ts";
import { parseJson } from "../../../chat/runtime/tools/toolArguments.ts";
import { LocalPicture } from "../parts/LocalPicture.tsx";
import { Caption, CodeText, Waiting } from "../parts/texts.tsx";
import type { ResultViewProps } from "../ResultViewProps.ts";
import { asText } from "../resultValues.ts";
import { BrowserDownloadsView, BrowserTabsView, PageCard, PageSnapshotView, pageOf } from "./pageViews.tsx";

/** These get a card that says they are done, even when their data names no page. */
const BROWSER_ACTION_TOOLS = [
  "bm_navigate",
  "bm_new_tab",
  "bm_click",
  "bm_click_by_coordinates",
  "bm_type",
  "bm_scroll",
  "bm_wait",
  "bm_switch_tab",
  "bm_close_tab",
];

export function BrowserToolResultView(props: ResultViewProps & { toolName: string }) {
  const { toolName, resultContent, resultData, isRunning, summary } = props;
  if (isRunning && !resultContent) return <Waiting text="running" />;
  const [data, parsed] = [asRecord(resultData), asRecord(parseJson(resultContent))];

  const screenshotPath = asText(data.screenshotPath) ?? asText(parsed.screenshotPath);
  if (screenshotPath !== undefined) return <LocalPicture path={screenshotPath} alt="截图" className="w-full" />;

  const findings = findingsIn(data, parsed);
  if (findings) {
    return (
      <>
        <Caption>{summary}</Caption>
        {findings}
      </>
    );
  }

  const { title, host } = pageOf(data);
  // A title or host is enough for any tool. Without them an action tool still gets its card,
  // provided resultData is an object: bm_click with an empty object and no summary reads
  // "已完成浏览器操作", while bm_click without data falls through to the text.
  if (title || host || (isPlainObject(resultData) && BROWSER_ACTION_TOOLS.includes(toolName))) {
    const done = toolName === "bm_navigate" ? "已完成页面导航" : "已完成浏览器操作";
    return <PageCard title={title || summary || done} host={host} />;
  }
  return <CodeText>{resultContent}</CodeText>;
}

/**
 * Text comes before a snapshot, and both may come from either source; tabs and downloads are read
 * from the data alone. An empty list still counts as a finding, because its view has a note for
 * that case. Undefined sends the caller on to the page card.
 */
function findingsIn(data: LooseRecord, parsed: LooseRecord) {
  const text = asText(data.text) ?? asText(parsed.text);
  if (text !== undefined) return <CodeText>{text}</CodeText>;
  const snapshot = [data.snapshot, parsed.snapshot].find(isPlainObject);
  if (snapshot) return <PageSnapshotView snapshot={snapshot} />;
  if (Array.isArray(data.tabs)) return <BrowserTabsView tabs={data.tabs.map((tab) => asRecord(tab))} />;
  if (Array.isArray(data.downloads))
    return <BrowserDownloadsView downloads={data.downloads.map((it) => asRecord(it))} />;
  return undefined;
}
