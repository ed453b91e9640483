/*
 * Draws one application as a card with its icon, summary and state, and opens its detail tab on a
 * click. The swatch comes from the list page and travels on to the tab, so both can use the same
 * colour.
 */
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { trackTelemetryEvent } from "../../../telemetry/trackTelemetryEvent.ts";
import { openTab } from "../../../workbench/open/openTab.ts";
import { ApplicationIcon } from "../ApplicationIcon.tsx";
import { EntryCard } from "../EntryCard.tsx";
import { StateMark } from "../StateMark.tsx";
import type { EnterpriseApplication } from "../service/applicationRecords.ts";

const STATES = {
  authorized: { key: "authorized", tone: "success" },
  pending_authorization: { key: "pendingAuth", tone: "warning" },
  comingsoon: { key: "comingSoon", tone: "neutral" },
  unactivated: { key: "notActivated", tone: "neutral" },
} as const;

/** Opens its application whatever the member's rights are: the page there says what is missing. */
export function ApplicationCard({ application, swatch }: { application: EnterpriseApplication; swatch: number }) {
  const { t } = useTranslation("appstore");
  const { appId, appCode, appName, summary, iconUrl, userAppStatus } = application;
  // There is no fallback row: a status without an entry in STATES would make this destructuring
  // throw.
  const { key, tone } = STATES[userAppStatus];

  function open() {
    trackTelemetryEvent("appstore_app_open", { app_id: appId });
    // The name and swatch go along with the code, so the tab has them without asking the service.
    // The promise isn't awaited, and nothing here waits for the tab.
    void openTab({ kind: "appstore-detail", params: { appCode, appName, categorySwatch: swatch } });
  }

  return (
    <EntryCard
      data-app={appCode}
      icon={<ApplicationIcon name={appName} iconUrl={iconUrl} swatch={swatch} />}
      title={appName}
      description={summary}
      disabled={userAppStatus === "comingsoon"}
      onOpen={open}
    >
      <StateMark tone={tone} label={t(key)} />
    </EntryCard>
  );
}
