// biome-ignore-all lint/a11y/noNoninteractiveTabindex: what scrolls must be within reach of the keyboard
import { CaretDownIcon } from "@phosphor-icons/react/CaretDown";
import { useMemo, useState } from "react";
import { useToolPresentationSnapshot } from "../../chat/runtime/ToolPresentationContext.ts";
import { humanizeToolName } from "../../chat/runtime/tools/toolNames.ts";
import { summarizeArgumentsText } from "../../chat/ui/tool-lines/arguments/summarizeArgumentsText.ts";
import { getToolIcon } from "../../chat/ui/tool-lines/catalog/getToolIcon.ts";
import { describeToolHeader } from "../../chat/ui/tool-lines/describeToolHeader.ts";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { cn } from "../../ui-kit/cn.ts";
import { IconButton } from "../../ui-kit/controls/IconButton.tsx";
import { Disclosure } from "../results/parts/Disclosure.tsx";
import { CodeText } from "../results/parts/texts.tsx";
import type { ToolPanelCall } from "./ToolPanelCall.ts";
import { parseToolActionArguments, summarizeMaskedArguments } from "./toolActionArguments.ts";

/** Which tool was called, and what it was asked. */
export function ToolCallHeader({ call }: { call: ToolPanelCall }) {
  const { t } = useTranslation("chat");
  const { toolName, argsRaw } = call;
  const snapshot = useToolPresentationSnapshot();
  // Starts open. When there is no line the toggle isn't drawn, so the details of an action then
  // simply stay open.
  const [isExpanded, setExpanded] = useState(true);
  // A tool_action call wraps the call of another tool. It gets its own argument parsing, a capped
  // height that scrolls, and the ActionDetails block.
  const isAction = toolName === "tool_action";
  // Memoized so that expanding or collapsing doesn't parse the arguments again; a new name,
  // argument text or snapshot does.
  const { icon, displayName, action, line } = useMemo(() => {
    const action = isAction ? parseToolActionArguments(argsRaw) : undefined;
    // An action shows the name of the tool it calls, and the summary stands in when parsing gives
    // none. For an action that must be the masked summary, as the general one would be given the
    // raw text without masking. An empty line hides both the toggle and the paragraph.
    const line = action?.toolName ?? (isAction ? summarizeMaskedArguments : summarizeArgumentsText)(argsRaw);
    // The spread comes first, so action and line win over fields of the same name in the described
    // header.
    return { ...describeToolHeader(toolName, argsRaw, snapshot), action, line };
  }, [toolName, isAction, argsRaw, snapshot]);
  // Not every described header brings an icon, so the catalog's icon for the tool name fills in.
  const Icon = icon ?? getToolIcon(toolName);
  return (
    <div
      data-slot="replay-header"
      className={cn(
        "mb-3 shrink-0 select-text space-y-1 rounded-lg border border-border px-4 py-2.5",
        isAction && "max-h-1/2 overflow-y-auto",
      )}
    >
      <div className="flex h-7 items-center gap-2">
        <Icon aria-hidden size={18} className="shrink-0 text-gray-600" />
        <h2 className="min-w-0 flex-1 truncate font-medium">{displayName ?? humanizeToolName(toolName)}</h2>
        {line && (
          <IconButton
            label={t(isExpanded ? "context.collapse" : "context.expand")}
            aria-expanded={isExpanded}
            className="-mr-2"
            onClick={() => setExpanded(!isExpanded)}
          >
            <CaretDownIcon aria-hidden size={14} weight="bold" className={cn(isExpanded && "rotate-180")} />
          </IconButton>
        )}
      </div>
      {isExpanded && line && (
        <p className="wrap-anywhere max-h-20 overflow-y-auto pl-6.5 text-muted-foreground">{line}</p>
      )}
      {isExpanded && isAction && <ActionDetails call={call} maskedArguments={action?.arguments} />}
    </div>
  );
}

/**
 * Shows what a tool_action did: the side-effect warning, status, times, arguments, error text and
 * number of artifacts. The arguments come in as a separate prop because call.argsRaw is the
 * unprocessed text; anything displayed here should come from maskedArguments. When that is
 * undefined, the whole arguments section is left out.
 */
function ActionDetails({ call, maskedArguments }: { call: ToolPanelCall; maskedArguments: unknown }) {
  const { t } = useTranslation("chat");
  // The duration is compared with undefined, so 0 still shows as 0.0s, and 1540 shows as 1.5s. The
  // two times are printed as they come and left out when absent. The result may be missing too,
  // while an empty artifacts list still shows its count of 0.
  const { status, durationMs, startedAt, endedAt, result } = call;
  return (
    <div className="space-y-2 py-1.5 pl-6.5">
      <p className="rounded-md bg-warning-tint px-3 py-1.5 text-warning">{t("tool.sideEffectWarning")}</p>
      <p className="flex flex-wrap gap-x-3 text-muted-foreground text-xs">
        <span>{t(`tool.status.${status}`)}</span>
        {durationMs !== undefined && <span>{(durationMs / 1000).toFixed(1)}s</span>}
        {startedAt && <time dateTime={startedAt}>{startedAt}</time>}
        {endedAt && <time dateTime={endedAt}>{endedAt}</time>}
      </p>
      {maskedArguments !== undefined && (
        <Disclosure title={t("tool.arguments")} startsOpen>
          <section
            aria-label={t("tool.arguments")}
            tabIndex={0}
            className="focus-ring max-h-64 overflow-auto rounded-md bg-gray-50 p-3"
          >
            <CodeText>{JSON.stringify(maskedArguments, null, 2)}</CodeText>
          </section>
        </Disclosure>
      )}
      <CodeText className="text-destructive">{result?.errorText}</CodeText>
      {result?.artifacts && (
        <p className="text-muted-foreground text-xs">{t("tool.artifacts", { count: result.artifacts.length })}</p>
      )}
    </div>
  );
}
