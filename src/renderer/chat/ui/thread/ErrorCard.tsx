import { ArrowClockwiseIcon } from "@phosphor-icons/react/ArrowClockwise";
import { FlagIcon } from "@phosphor-icons/react/Flag";
import { InfoIcon } from "@phosphor-icons/react/Info";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { IconButton } from "../../../ui-kit/controls/IconButton.tsx";
import { StatusIcon } from "../../../ui-kit/feedback/StatusIcon.tsx";
import { Tooltip } from "../../../ui-kit/overlays/Tooltip.tsx";
import type { ChatRunError } from "../../runtime/state/ChatRuntimeState.ts";

const ERROR_CODES_WITHOUT_RETRY = new Set<string | undefined>(["USER_TENANT_MODEL_UNAVAILABLE"]);
const DETAIL_FIELDS = ["errorType", "errorCode", "suggestion"] as const;
const BUTTON = "text-destructive hover:bg-destructive/10 active:bg-destructive/15";

/** A run that failed, in one line. Its codes are behind the info button. */
export function ErrorCard({
  error,
  onRetry,
  onReport,
}: {
  error: ChatRunError;
  onRetry?: () => void;
  onReport?: () => void;
}) {
  const { t } = useTranslation("chat");
  const details = DETAIL_FIELDS.filter((field) => error[field]).map((field) => (
    <p key={field}>{`${t(`error.${field}`)} ${error[field]}`}</p>
  ));
  return (
    <div className="flex min-h-10 items-center rounded-md bg-destructive-tint py-1.5 pr-1.5 pl-3 text-destructive text-sm">
      <StatusIcon status="error" size={16} />
      <p role="alert" className="wrap-anywhere min-w-0 flex-1 select-text px-2">
        {error.message}
      </p>
      {details.length > 0 && (
        <Tooltip content={details} closeOnClick={false}>
          <Button aria-label={t("error.details")} size="icon" variant="ghost" className={BUTTON}>
            <InfoIcon aria-hidden size={16} />
          </Button>
        </Tooltip>
      )}
      {onRetry && !ERROR_CODES_WITHOUT_RETRY.has(error.errorCode) && (
        <IconButton label={t("error.retry")} className={BUTTON} onClick={() => onRetry()}>
          <ArrowClockwiseIcon aria-hidden size={16} />
        </IconButton>
      )}
      {onReport && (
        <IconButton label={t("error.report")} className={BUTTON} onClick={() => onReport()}>
          <FlagIcon aria-hidden size={16} />
        </IconButton>
      )}
    </div>
  );
}
