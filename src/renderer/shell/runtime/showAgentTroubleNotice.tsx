import { useTransition } from "react";
import en from "#resources/i18n/more/en/agentTrouble.json";
import zhCN from "#resources/i18n/more/zh-CN/agentTrouble.json";
import type { AgentTrouble } from "#shared/agent/agentStates.ts";
import { useTexts, useTranslation } from "../../i18n/useTranslation.ts";
import { Button } from "../../ui-kit/controls/Button.tsx";
import { toast } from "../../ui-kit/feedback/toast.ts";

const TEXTS = { en, "zh-CN": zhCN };

/** In the window's title row, where it lies over nothing that one would press. */
const FOLDED = "fixed top-1 left-1/2 -translate-x-1/2 gap-1.5 px-2 py-1 text-xs [&_svg]:size-4 [app-region:no-drag]";

/**
 * Stays until the returned function is called. The user can fold it out of the way and open it again, for Retry. It
 * follows the language, which may be set only after it is shown.
 */
export function showAgentTroubleNotice(trouble: AgentTrouble, retry: () => Promise<void>): () => void {
  let dismiss = () => {};
  function open(): void {
    dismiss();
    const description = <Reason trouble={trouble} retry={retry} onClose={fold} />;
    dismiss = toast.error({ title: <Title />, description, duration: 0 });
  }
  function fold(): void {
    dismiss();
    const title = (
      <button type="button" aria-expanded={false} className="focus-ring rounded-sm" onClick={open}>
        <Title />
      </button>
    );
    dismiss = toast.error({ title, className: FOLDED, duration: 0 });
  }
  open();
  return () => dismiss();
}

function Title() {
  return useTexts(TEXTS)("title");
}

interface ReasonProps {
  trouble: AgentTrouble;
  retry: () => Promise<void>;
  onClose: () => void;
}

function Reason({ trouble: { kind, detail }, retry, onClose }: ReasonProps) {
  const reasonOf = useTexts(TEXTS);
  const { t } = useTranslation("common");
  const [isRetrying, startRetry] = useTransition();
  // Whether it helped is told by this notice, which goes or stays.
  const onRetry = () => startRetry(() => retry().catch(() => {}));
  return (
    <>
      <p>{kind === "degraded" ? t("agentFailedRepeatedlyRestartApp") : reasonOf(kind)}</p>
      {detail && <p className="mt-1 select-text font-mono text-xs">{detail}</p>}
      <div className="mt-2 flex gap-2">
        <Button variant="outline" size="sm" loading={isRetrying} onClick={onRetry}>
          {t("retry")}
        </Button>
        <Button variant="ghost" size="sm" onClick={onClose}>
          {t("close")}
        </Button>
      </div>
    </>
  );
}
