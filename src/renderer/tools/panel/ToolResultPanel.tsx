/*
 * Chooses the view for the result of one call and sets the call's artifacts below it. The choice
 * goes down an ordered chain: how the call ended, then the tool's name, in places together with
 * the shape of its data, then the kind of presentation, and a fallback at the end. Order matters
 * there, since a call can fit several lines. The text, the data and whether the call still runs
 * travel as one bundle to the views that read the result themselves.
 */
import { isPlainObject } from "@korvane/protocol";
import { ProhibitIcon } from "@phosphor-icons/react/Prohibit";
import { memo, type ReactNode } from "react";
import en from "#resources/i18n/more/en/replay.json";
import zhCN from "#resources/i18n/more/zh-CN/replay.json";
import { asRecord } from "#shared/looseRecords.ts";
import { parseJson } from "../../chat/runtime/tools/toolArguments.ts";
import { WAITING_TOOL } from "../../chat/runtime/tools/toolNames.ts";
import { wasCutOff } from "../../chat/runtime/tools/toolStatus.ts";
import { useTexts, useTranslation } from "../../i18n/useTranslation.ts";
import { StatusPanel } from "../../ui-kit/feedback/StatusPanel.tsx";
import { BrowserToolResultView } from "../results/browser/BrowserToolResultView.tsx";
import { ClarificationResultView } from "../results/ClarificationResultView.tsx";
import { ToolActionResultView } from "../results/catalog/ToolActionResultView.tsx";
import { ToolContractsView } from "../results/catalog/ToolContractsView.tsx";
import { ToolSearchResultView } from "../results/catalog/ToolSearchResultView.tsx";
import { DataServiceResultView, isDataServiceTool } from "../results/data/DataServiceResultView.tsx";
import { ExecResultView } from "../results/ExecResultView.tsx";
import { FallbackResultView } from "../results/FallbackResultView.tsx";
import { FileResultView } from "../results/files/FileResultView.tsx";
import { SkillPackageView } from "../results/files/SkillPackageView.tsx";
import { ToolArtifactsSection } from "../results/files/ToolArtifactsSection.tsx";
import { StructuredResultView } from "../results/structured/StructuredResultView.tsx";
import { WebFetchResultView } from "../results/WebFetchResultView.tsx";
import { WebSearchResultView } from "../results/WebSearchResultView.tsx";
import type { ToolPanelCall } from "./ToolPanelCall.ts";

const replayTexts = { en, "zh-CN": zhCN };

/**
 * These names lead to the file view only with key-value data; with other data the later checks
 * decide.
 */
const FILE_TOOLS = ["read", "write", "edit"];
/**
 * The kinds that go to the structured view when no line for a tool has taken the call before.
 */
const STRUCTURED_KINDS = ["table", "list", "key-value", "receipt"];

/** What came back, in the view that fits the tool. Drawn again only when the call has changed, so the views parse freely. */
export const ToolResultPanel = memo(function ToolResultPanel({ call }: { call: ToolPanelCall }) {
  const { t } = useTranslation("chat");
  const say = useTexts(replayTexts);
  // A cancelled call shows no artifacts, even when its result lists some.
  const artifacts = call.status === "cancelled" ? undefined : call.result?.artifacts;
  return (
    <section
      data-slot="replay-result"
      aria-label={t("tool.result")}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls must be within reach of the keyboard
      tabIndex={0}
      className="focus-ring flex min-h-0 flex-1 select-text flex-col gap-3 overflow-auto rounded-t-lg border border-border border-b-0 p-4 *:shrink-0"
    >
      {call.status === "cancelled" && wasCutOff(call.result?.raw) ? (
        <StatusPanel className="flex-1" icon={<ProhibitIcon />} title={say("cutOff")} />
      ) : (
        viewOf(call)
      )}
      {artifacts && <ToolArtifactsSection artifacts={artifacts} />}
    </section>
  );
});

/** The first line that fits decides. */
function viewOf({ toolName, argsRaw, resultContent, result, status }: ToolPanelCall): ReactNode {
  // Without a result, or without a presentation in it, kind is "" and resultData is undefined. The
  // checks on them below then fail, and the tool's name or the fallback decides.
  const { kind = "", data: resultData } = result?.presentation ?? {};
  const summary = result?.summary;
  const shown = { resultContent, resultData, isRunning: status === "running" };

  // A rejected or stopped call has a result that isn't ok, yet nothing has failed.
  if (status === "cancelled") return <StatusPanel className="flex-1" icon={<ProhibitIcon />} title="工具调用已取消" />;
  // Before the tools' own views, so a failed exec shows its error here and never reaches
  // ExecResultView.
  if (result?.status === "error") return <StructuredResultView result={result} />;
  if (toolName === "tool_search" || toolName === "tool_list") return <ToolSearchResultView {...shown} />;
  // argsRaw goes along because it holds the toolNames that were asked for, which the answer alone
  // doesn't tell.
  if (toolName === "tool_get") return <ToolContractsView {...shown} argsRaw={argsRaw} />;
  if (toolName === "tool_action") return <ToolActionResultView {...shown} />;
  if (toolName === "web_search") return <WebSearchResultView {...shown} />;
  if (toolName === "web_fetch") return <WebFetchResultView {...shown} />;
  if (toolName === "exec") return <ExecResultView {...shown} />;
  if (FILE_TOOLS.includes(toolName) && kind === "key-value")
    return <FileResultView {...shown} toolName={toolName} summary={summary} />;
  if (toolName === "skill") {
    // A skill's answer has two shapes, and without presented data it is read from the text. One
    // with filename and content is shown as a file, even if it also has a name and a fileTree;
    // otherwise name, description and fileTree make a package. When neither fits, the checks below
    // go on.
    const { filename, content, name, description, fileTree } = asRecord(resultData ?? parseJson(resultContent));
    if (typeof filename === "string" && typeof content === "string")
      return <FileResultView {...shown} toolName={toolName} />;
    if (typeof name === "string" && typeof description === "string" && Array.isArray(fileTree))
      return <SkillPackageView name={name} description={description} fileTree={fileTree} />;
  }
  if (toolName === WAITING_TOOL) return <ClarificationResultView {...shown} />;
  // A prefix and not a list, so a new bm_ name comes here without a change.
  if (toolName.startsWith("bm_")) return <BrowserToolResultView {...shown} toolName={toolName} summary={summary} />;
  // This view gets the record and no text, so it needs an object. Before a result has come,
  // resultData is undefined and the call falls through to the fallback.
  if (isPlainObject(resultData) && isDataServiceTool(toolName))
    return <DataServiceResultView toolName={toolName} resultData={resultData} summary={summary} />;
  // A listed kind can only come from a result; the check on result is what lets TypeScript accept
  // it as a prop.
  if (result && STRUCTURED_KINDS.includes(kind)) return <StructuredResultView result={result} />;
  // Also reached by a running call without a view by name, such as read before its result:
  // resultContent is null then, and isRunning is true.
  return <FallbackResultView {...shown} />;
}
