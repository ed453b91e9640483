/*
 * Picks a card by the tag of the banner state: an offer, a download with its progress, a finished
 * download or a failure. They all go through `Card`, which sets the place, the heading and the row
 * of buttons, and the clicks call the actions of `updateActions.ts`. The components keep no state
 * of their own, so a click changes the card only once a new `state` comes in.
 */
import { ArrowCircleUpIcon } from "@phosphor-icons/react/ArrowCircleUp";
import { DownloadSimpleIcon } from "@phosphor-icons/react/DownloadSimple";
import { type ReactNode, useId } from "react";
import type { UpdateDownloadProgress } from "#shared/update/updateRecords.ts";
import { useTranslation } from "../i18n/useTranslation.ts";
import { Button } from "../ui-kit/controls/Button.tsx";
import { StatusIcon } from "../ui-kit/feedback/StatusIcon.tsx";
import { RecoveryHelp } from "./RecoveryHelp.tsx";
import { RestartNotes } from "./RestartNotes.tsx";
import { bannerActions, quitApplication } from "./updateActions.ts";
import { getUpdateErrorMessage } from "./updateTexts.ts";
import type { UpdateBannerState, UpdateTrouble } from "./updateView.ts";

/** A card in the lower left corner, over the page but under everything that opens. */
export function UpdateBanner({ state }: { state: UpdateBannerState }) {
  const { t } = useTranslation("common");
  const version = t("updateVersion", { version: state.version });
  switch (state.tag) {
    case "available":
      return (
        <Card
          icon={<ArrowCircleUpIcon size={20} className="text-primary" />}
          title={t("newUpdateAvailable")}
          text={version}
        >
          <LaterButton />
          <Button size="sm" onClick={bannerActions.download}>
            {t("downloadUpdate")}
          </Button>
        </Card>
      );
    case "downloading":
      // A mandatory update is downloaded without a card, so its progress isn't seen here.
      return state.mandatory ? null : (
        <Card
          icon={<DownloadSimpleIcon size={20} className="text-primary" />}
          title={t("updateDownloading")}
          text={version}
        >
          <Progress progress={state.progress} />
        </Card>
      );
    case "downloaded":
      return (
        <Card icon={<StatusIcon status="success" />} title={t("updateReady")} text={version} help={<RestartNotes />}>
          <LaterButton />
          <Button size="sm" onClick={bannerActions.install}>
            {t("restartNow")}
          </Button>
        </Card>
      );
    case "installing":
      // No card while installing, so nothing here can be pressed a second time.
      return null;
    case "failed":
      return <FailedUpdate trouble={state} />;
  }
}

/**
 * The stage decides the title first: any stage but `install` reads as a failed download, whatever
 * the reason. The reason then picks the buttons in the last row: `restart-required` leaves only
 * quit, `handoff-pending` only ignore, and anything else gives ignore and retry.
 */
function FailedUpdate({ trouble }: { trouble: UpdateTrouble }) {
  const { t } = useTranslation("common");
  const { reason, stage } = trouble;
  const installTitle = reason === "handoff-pending" ? "updateInstallTakingLonger" : "updateInstallFailed";
  return (
    <Card
      icon={<StatusIcon status="error" />}
      title={t(stage === "install" ? installTitle : "updateDownloadFailed")}
      text={getUpdateErrorMessage(t, trouble)}
      help={<RecoveryHelp trouble={trouble} />}
    >
      {reason === "restart-required" ? (
        <Button size="sm" onClick={quitApplication}>
          {t("quitApp")}
        </Button>
      ) : (
        <Button size="sm" variant="outline" onClick={bannerActions.dismiss}>
          {t("ignore")}
        </Button>
      )}
      {reason !== "restart-required" && reason !== "handoff-pending" && (
        <Button size="sm" onClick={bannerActions.retry}>
          {t("retry")}
        </Button>
      )}
    </Card>
  );
}

function LaterButton() {
  const { t } = useTranslation("common");
  return (
    <Button size="sm" variant="outline" onClick={bannerActions.dismiss}>
      {t("later")}
    </Button>
  );
}

interface CardProps {
  icon: ReactNode;
  title: string;
  text: string;
  /**
   * Stands between the text and the buttons, outside the status region.
   */
  help?: ReactNode;
  children: ReactNode;
}

function Card({ icon, title, text, help, children }: CardProps) {
  // Names the section by its title; a fixed id could clash with another element's.
  const headingId = useId();
  // Only icon, title and text lie in the `status` region, which screen readers announce when it
  // changes. The progress bar and the buttons stay outside it, so a download isn't read out at
  // every step.
  return (
    <section
      aria-labelledby={headingId}
      className="surface-sheet fixed bottom-24 left-4 z-30 w-80 max-w-[calc(100vw-2rem)] animate-popup rounded-lg p-4 text-sm shadow-xl motion-reduce:animate-none"
    >
      <div role="status" className="flex gap-2.5">
        <span aria-hidden className="shrink-0">
          {icon}
        </span>
        <div className="min-w-0">
          <h2 id={headingId} className="font-semibold">
            {title}
          </h2>
          <p className="wrap-anywhere mt-0.5 text-muted-foreground">{text}</p>
        </div>
      </div>
      {help}
      <div className="mt-3 flex justify-end gap-2">{children}</div>
    </section>
  );
}

function Progress({ progress }: { progress: UpdateDownloadProgress | null }) {
  const { t } = useTranslation("common");
  // Without progress yet the bar stands at 0. The rounded number serves both the value for
  // assistive technology and the width: 41.6 gives 42 and `42%`.
  const percent = Math.round(progress?.percent ?? 0);
  return (
    <div
      role="progressbar"
      aria-label={t("updateDownloadProgress")}
      aria-valuenow={percent}
      aria-valuemin={0}
      aria-valuemax={100}
      className="h-1 w-full overflow-hidden rounded-full bg-gray-200"
    >
      <div className="h-full rounded-full bg-primary" style={{ width: `${percent}%` }} />
    </div>
  );
}
