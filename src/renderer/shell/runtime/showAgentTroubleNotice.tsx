import { useTransition } from "react";
import en from "#resources/i18n/more/en/agentTrouble.json";
import zhCN from "#resources/i18n/more/zh-CN/agentTrouble.json";
import type { AgentTrouble } from "#shared/agent/agentStates.ts";
import { useTexts, useTranslation } from "../../i18n/useTranslation.ts";
import { Button } from "../../ui-kit/controls/Button.tsx";
import { toast } from "../../ui-kit/feedback/toast.ts";

const TEXTS = { en, "zh-CN": zhCN };

/** Stays until the returned function is called. It follows the language, which may be set only after it is shown. */
export function showAgentTroubleNotice(trouble: AgentTrouble, retry: () => Promise<void>): () => void {
  return toast.error({ title: <Title />, description: <Reason trouble={trouble} retry={retry} />, duration: 0 });
}

function Title() {
  return useTexts(TEXTS)("title");
}

function Reason({ trouble: { kind, detail }, retry }: { trouble: AgentTrouble; retry: () => Promise<void> }) {
  const reasonOf = useTexts(TEXTS);
  const { t } = useTranslation("common");
  const [isRetrying, startRetry] = useTransition();
  // Whether it helped is told by this notice, which goes or stays.
  const onRetry = () => startRetry(() => retry().catch(() => {}));
  return (
    <>
      <p>{kind === "degraded" ? t("agentFailedRepeatedlyRestartApp") : reasonOf(kind)}</p>
      {detail && <p className="mt-1 select-text font-mono text-xs">{detail}</p>}
      <Button variant="outline" size="sm" className="mt-2" loading={isRetrying} onClick={onRetry}>
        {t("retry")}
      </Button>
    </>
  );
}
