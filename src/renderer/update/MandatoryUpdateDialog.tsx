/*
 * Draws the dialog for a mandatory update from its phase: nothing when idle, else one dialog whose
 * title, look, buttons and text follow the phase's tag and, for an error, its reason. `needsQuit`
 * is asked both for the buttons and for the text, so the two agree on whether a retry is on offer.
 * An error boundary lies around it all and puts a plain dialog with a quit button in its place if
 * drawing throws.
 */
import { lazy, Suspense } from "react";
import { useTranslation } from "../i18n/useTranslation.ts";
import { ErrorBoundary } from "../shell/errors/ErrorBoundary.tsx";
import { Loading } from "../ui-kit/feedback/Loading.tsx";
import type { Status } from "../ui-kit/feedback/status.ts";
import { Dialog, type DialogProps } from "../ui-kit/overlays/Dialog.tsx";
import { RecoveryHelp } from "./RecoveryHelp.tsx";
import { RestartNotes } from "./RestartNotes.tsx";
import { dialogActions, quitApplication } from "./updateActions.ts";
import { getUpdateErrorMessage } from "./updateTexts.ts";
import type { MandatoryUpdatePhase } from "./updateView.ts";

/**
 * Leaves out `idle`, which draws nothing, so that `VARIANTS` needs entries for just the phases
 * with a dialog.
 */
type Shown = Exclude<MandatoryUpdatePhase, { tag: "idle" }>;

// Drawing Markdown takes more code than all the rest, and few updates are mandatory.
const ChatMarkdown = lazy(async () => ({ default: (await import("../markdown/ChatMarkdown.tsx")).ChatMarkdown }));

/** Holds up all work until the update is installed. Nothing but its buttons closes it. */
export function MandatoryUpdateDialog({ phase }: { phase: MandatoryUpdatePhase }) {
  return (
    <ErrorBoundary context={{ scope: "mandatory-update" }} fallback={({ error }) => <BrokenDialog error={error} />}>
      {phase.tag !== "idle" && <OpenDialog phase={phase} />}
    </ErrorBoundary>
  );
}

function OpenDialog({ phase }: { phase: Shown }) {
  const { t } = useTranslation("common");
  // A pending handoff comes as an error but is shown as information, with a title of its own. An
  // error with reason `restart-required`, say, keeps the error look and the title
  // `updateRequired`.
  const isTakingLonger = phase.tag === "error" && phase.reason === "handoff-pending";
  const title = phase.tag === "installing" ? "installingUpdate" : "updateRequired";
  return (
    <Dialog
      open
      variant={isTakingLonger ? "info" : VARIANTS[phase.tag]}
      title={t(isTakingLonger ? "updateInstallTakingLonger" : title)}
      closeOnEscape={false}
      {...useButtons(phase)}
    >
      <Content phase={phase} />
    </Dialog>
  );
}

const VARIANTS: Record<Shown["tag"], Status> = { downloaded: "warning", installing: "info", error: "error" };

/** When the installation goes on without us, a second one would only get in its way. */
function needsQuit(phase: Shown): boolean {
  return phase.tag === "error" && (phase.reason === "restart-required" || phase.reason === "handoff-pending");
}

/**
 * The translation hook runs before the first return, so the order of hooks stays the same as the
 * phase changes. While installing there are no button props at all; an error gets retry and quit,
 * or quit alone if `needsQuit` holds.
 */
function useButtons(phase: Shown): Partial<DialogProps> {
  const { t } = useTranslation("common");
  if (phase.tag === "installing") return {};
  if (phase.tag === "downloaded") return { confirmText: t("updateNow"), onConfirm: dialogActions.install };
  if (needsQuit(phase)) return { confirmText: t("quitApp"), onConfirm: quitApplication };
  const retry = { confirmText: t("retry"), onConfirm: dialogActions.retry };
  return { ...retry, cancelText: t("quitApp"), onCancel: quitApplication };
}

function Content({ phase }: { phase: Shown }) {
  const { t } = useTranslation("common");
  switch (phase.tag) {
    case "downloaded":
      // Suspense lies around the release notes alone, so the text and the button are there while
      // the Markdown code still loads. Empty notes leave out the whole box.
      return (
        <>
          <p>{t("mandatoryUpdateAvailableDescription", { version: phase.version })}</p>
          <RestartNotes />
          {phase.releaseNotes && (
            <div className="mt-4 rounded-md border border-border p-3">
              <h3 className="font-semibold text-foreground">{t("whatsNew")}</h3>
              <div className="mt-2 max-h-[40vh] overflow-y-auto">
                <Suspense>
                  <ChatMarkdown>{phase.releaseNotes}</ChatMarkdown>
                </Suspense>
              </div>
            </div>
          )}
        </>
      );
    case "installing":
      return (
        <div className="py-4">
          <Loading loading type="container" loadingText={t("installingUpdateProgress", { version: phase.version })} />
          <p className="mt-3 text-center">{t("installingUpdateWarning")}</p>
        </div>
      );
    case "error":
      return (
        <>
          {!needsQuit(phase) && <p className="mb-3">{t("mandatoryUpdateRetryDescription")}</p>}
          <p className="whitespace-pre-line rounded-md bg-gray-50 p-3 text-foreground">
            {getUpdateErrorMessage(t, phase)}
          </p>
          <RecoveryHelp trouble={phase} />
        </>
      );
  }
}

/** Whatever keeps the dialog from being drawn, the user can still leave. */
function BrokenDialog({ error }: { error: Error }) {
  // Draws none of the phase's content, which may be what threw.
  const { t } = useTranslation("common");
  return (
    <Dialog
      open
      variant="error"
      title={t("dialogError")}
      closeOnEscape={false}
      confirmText={t("quitApp")}
      onConfirm={quitApplication}
    >
      <p className="whitespace-pre-line">{error.message}</p>
    </Dialog>
  );
}
