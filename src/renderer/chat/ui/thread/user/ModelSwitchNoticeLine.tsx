import type { ModelSwitchNotice } from "@korvane/protocol";
import { CubeIcon } from "@phosphor-icons/react/Cube";
import { InfoIcon } from "@phosphor-icons/react/Info";
import { useTranslation } from "../../../../i18n/useTranslation.ts";
import { Tooltip } from "../../../../ui-kit/overlays/Tooltip.tsx";

export function ModelSwitchNoticeLine({ notice }: { notice: ModelSwitchNotice }) {
  const { t } = useTranslation("chat");
  const models = { from: notice.fromDisplayName || notice.fromModelRef, to: notice.toDisplayName || notice.toModelRef };
  return (
    <div className="mb-2 flex items-center gap-2 text-muted-foreground text-xs">
      <span className="h-px flex-1 bg-border" />
      <CubeIcon aria-hidden size={14} className="shrink-0" />
      <span className="wrap-anywhere min-w-0 text-center">{t("modelSwitch.notice", models)}</span>
      <Tooltip content={t("modelSwitch.info")} closeOnClick={false}>
        <button type="button" aria-label={t("modelSwitch.info")} className="focus-ring rounded-full">
          <InfoIcon aria-hidden size={14} />
        </button>
      </Tooltip>
      <span className="h-px flex-1 bg-border" />
    </div>
  );
}
