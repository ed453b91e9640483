/*
 * Draws what a failed update offers besides a retry: the diagnostic id with a copy button, a
 * button for each download link, and one that exports diagnostics. The id and the links come from
 * the trouble and are left out where it has none, while the export button shows in any case.
 * Clicks go straight to the functions of `updateActions.ts`.
 */
import { CopyIcon } from "@phosphor-icons/react/Copy";
import { useTranslation } from "../i18n/useTranslation.ts";
import { IconButton } from "../ui-kit/controls/IconButton.tsx";
import { copyDiagnosticId, exportDiagnostics, openDownload } from "./updateActions.ts";
import { DOWNLOAD_LINK_KEYS } from "./updateTexts.ts";
import type { UpdateTrouble } from "./updateView.ts";

const LINK = "focus-ring rounded-sm text-primary hover:underline";

/** The ways out when trying again doesn't help: an installer by hand, and what support wants to know. */
export function RecoveryHelp({ trouble }: { trouble: UpdateTrouble }) {
  const { t } = useTranslation("common");
  const { diagnosticId, downloadLinks = {} } = trouble;
  return (
    <div className="mt-3 text-xs">
      {diagnosticId && (
        <p className="flex items-center gap-1 text-muted-foreground">
          <span className="wrap-anywhere min-w-0 select-text">{t("updateDiagnosticId", { id: diagnosticId })}</span>
          <IconButton label={t("copyUpdateDiagnosticId")} onClick={() => copyDiagnosticId(diagnosticId)}>
            <CopyIcon size={14} />
          </IconButton>
        </p>
      )}
      <div className="mt-1 flex flex-wrap gap-x-4 gap-y-1">
        {DOWNLOAD_LINK_KEYS.map(([kind, key]) => {
          // The order and the wording come from `DOWNLOAD_LINK_KEYS`, not from the trouble. With
          // only `website` given, one link button is drawn and other kinds give nothing.
          const link = downloadLinks[kind];
          return (
            link && (
              <button key={kind} type="button" className={LINK} onClick={() => openDownload(link)}>
                {t(key)}
              </button>
            )
          );
        })}
        <button type="button" className={LINK} onClick={exportDiagnostics}>
          {t("exportUpdateDiagnostics")}
        </button>
      </div>
    </div>
  );
}
