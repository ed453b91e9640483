/*
 * Carries out what the user chooses in the update banner, the mandatory-update dialog and the
 * recovery buttons. Banner and dialog live in the shared update store, and an action reads its
 * part there before it acts. Downloads and installations go through one helper that sends the
 * command to the main process and gives back a refusal, if there is one. A refusal becomes a
 * failure state with a code, a diagnostic id and a download link. Progress and later results
 * arrive through the store's subscriptions, not from here.
 */
import type {
  ManualUpdateCheckResult,
  UpdateCommandResult,
  UpdateErrorCode,
  UpdateInstallReason,
} from "#shared/update/updateRecords.ts";
import { translate } from "../i18n/i18n.ts";
import { copyTextToClipboard } from "../shell/copyTextToClipboard.ts";
import { openExternalLink } from "../shell/openExternalLink.ts";
import { pageSettings } from "../shell/pageSettings.ts";
import { pageReporter } from "../telemetry/pageReporter.ts";
import { reportUpdateUiFailure } from "../telemetry/reportUpdateUiFailure.ts";
import { trackTelemetryEvent } from "../telemetry/trackTelemetryEvent.ts";
import { toast } from "../ui-kit/feedback/toast.ts";
import type { MandatoryUpdatePhase, UpdateBannerState, UpdateTrouble } from "./updateView.ts";
import { useUpdateStore } from "./useUpdateStore.ts";

interface Offer {
  version: string;
  updateSessionId?: string;
}
type BannerAction = "download" | "install" | "dismiss" | "retry";

/**
 * The store merges a partial state, so setting the banner leaves the dialog and the snapshot
 * revision alone.
 */
const showBanner = (banner: UpdateBannerState | null) => useUpdateStore.setState({ banner });
const showDialog = (dialog: MandatoryUpdatePhase) => useUpdateStore.setState({ dialog });

/** Each acts on what its banner shows at that moment. */
export const bannerActions = {
  download: () => onBanner("available", "download", startDownload),
  install: () =>
    onBanner("downloaded", "install", (offer) => {
      // macOS prepares the installation while the window stays open.
      showBanner(window.desktopAPI.platform === "darwin" ? { tag: "installing", ...offer } : null);
      return installForBanner(offer);
    }),
  // An offer holds only version and session, so the banner is read again for its code and stage.
  // An unreadable manifest or a missing session leads to a new check, a failed installation is
  // tried again as such, and the remaining failures start the download over.
  retry: () =>
    onBanner("failed", "retry", (offer) => {
      const { banner } = useUpdateStore.getState();
      if (banner?.tag !== "failed") return startDownload(offer);
      // Nobody could read what there is to download.
      if (banner.code === "manifest-invalid" || !offer.updateSessionId) return lookAgain(banner);
      if (banner.stage !== "install") return startDownload(offer);
      showBanner({ tag: "installing", ...offer });
      return installForBanner(offer);
    }),
  dismiss() {
    const { banner } = useUpdateStore.getState();
    if (banner) trackBannerAction("dismiss", banner);
    showBanner(null);
  },
};

export const dialogActions = {
  // A second click finds the phase "installing" and does nothing, because installForDialog changes
  // the dialog before it first waits.
  install() {
    const { dialog } = useUpdateStore.getState();
    if (dialog.tag !== "downloaded") return;
    trackDialogAction("install");
    return installForDialog(offerOf(dialog));
  },
  // The dialog is captured before the check, so the version and session of a new error come from
  // what the user was looking at. Only an installation error with a known version skips the check
  // and installs again.
  async retry() {
    const { dialog } = useUpdateStore.getState();
    trackDialogAction("retry");
    if (dialog.tag === "error" && dialog.stage === "install" && dialog.version)
      return installForDialog(offerOf(dialog));
    const result = await askFeed();
    const offer = dialog.tag === "idle" ? { version: "" } : offerOf(dialog);
    if (result.status === "busy") showDialog({ tag: "error", ...troubleWith(offer, "unknown", "busy") });
    else if (result.status === "error") showDialog({ tag: "error", ...troubleWith(offer, "network") });
    // Found again, it is downloaded by itself, and comes back when it is ready.
    else showDialog({ tag: "idle" });
  },
};

/** Closing the window instead might only hide it, with the update still in the way. */
export function quitApplication(): void {
  trackDialogAction("quit");
  void window.updateAPI.quit();
}

/**
 * Falls back step by step: if the browser can't be opened, the link goes to the clipboard, and if
 * that fails too, the user gets a different message. Both failures are reported separately.
 */
export async function openDownload(link: string): Promise<void> {
  try {
    await openExternalLink(link);
  } catch (error) {
    reportLinkFailure("open", error);
    await copyTextToClipboard(link).then(
      () => toast.error(translate("updateDownloadOpenFailedCopied")),
      (failure) => {
        reportLinkFailure("copy", failure);
        toast.error(translate("updateDownloadOpenFailed"));
      },
    );
  }
}

export async function copyDiagnosticId(id: string): Promise<void> {
  try {
    await copyTextToClipboard(id);
    toast.success(translate("updateDiagnosticCopied"));
  } catch {
    reportUpdateUiFailure("support_reference_copy", "UPDATE_SUPPORT_REFERENCE_COPY_FAILED");
    toast.error(translate("updateDiagnosticCopyFailed"));
  }
}

export async function exportDiagnostics(): Promise<void> {
  try {
    const result = await window.updateAPI.exportDiagnostics();
    // Canceling is the user's choice, so it brings neither a message nor a report.
    if (result.status === "canceled") return;
    toast.success(translate("updateDiagnosticsExported"));
    await window.desktopAPI.shell.showItemInFolder(result.filePath);
  } catch {
    reportUpdateUiFailure("diagnostics_export", "UPDATE_DIAGNOSTICS_EXPORT_FAILED");
    toast.error(translate("updateDiagnosticsExportFailed"));
  }
}

/**
 * Runs an action only if the banner still has the expected tag. Otherwise nothing is tracked or
 * sent, as with a second click on "download" when the banner already says "downloading".
 */
function onBanner<Tag extends UpdateBannerState["tag"]>(
  tag: Tag,
  action: BannerAction,
  act: (offer: Offer) => Promise<void>,
): Promise<void> | undefined {
  const { banner } = useUpdateStore.getState();
  if (banner?.tag !== tag) return undefined;
  trackBannerAction(action, banner);
  return act(offerOf(banner));
}

/** What the feed offers now arrives as a notice, and so does that it still can't be read. */
async function lookAgain({ version, diagnosticId }: UpdateTrouble): Promise<void> {
  // The old banner goes first, so that a banner found after the check must have come from a
  // notice, and is then left in place.
  showBanner(null);
  const { status } = await askFeed();
  if ((status !== "busy" && status !== "error") || useUpdateStore.getState().banner) return;
  const trouble = status === "busy" ? troubleWith({ version }, "unknown", status) : troubleWith({ version }, "network");
  // The new failure has no session, so another retry looks again too. The earlier diagnostic id is
  // put in last, since troubleWith has no session to take one from.
  showBanner({ tag: "failed", ...trouble, diagnosticId });
}

function askFeed(): Promise<Pick<ManualUpdateCheckResult, "status">> {
  // A rejected call turns into the status "error", so callers handle one kind of failure.
  return window.updateAPI.check().catch(() => {
    reportUpdateUiFailure("check_command", "UPDATE_CHECK_COMMAND_FAILED");
    return { status: "error" };
  });
}

async function startDownload(offer: Offer): Promise<void> {
  // Shown before the command is sent, for an immediate response. After a refusal the banner
  // becomes "failed" only if it still says "downloading", so a newer state isn't overwritten.
  showBanner({ tag: "downloading", progress: null, mandatory: false, ...offer });
  const refusal = await ask("download", offer);
  if (!refusal || useUpdateStore.getState().banner?.tag !== "downloading") return;
  showBanner({ tag: "failed", ...troubleWith(offer, "download", refusal === "busy" ? refusal : undefined) });
}

async function installForBanner(offer: Offer): Promise<void> {
  // The stage "install" is what makes the banner's retry install again instead of downloading.
  if (await ask("install", offer)) showBanner({ tag: "failed", stage: "install", ...troubleWith(offer, "unknown") });
}

async function installForDialog(offer: Offer): Promise<void> {
  showDialog({ tag: "installing", ...offer });
  if (await ask("install", offer)) showDialog({ tag: "error", ...troubleWith(offer, "unknown") });
}

/** Gives nothing once the main process has taken it on, else why not. */
async function ask(command: "download" | "install", offer: Offer): Promise<string | undefined> {
  // For "download" this gives UPDATE_DOWNLOAD_COMMAND, which is reported with _FAILED when the
  // call rejects and with _INVALID_STATE when the answer is "unavailable". Other refusals, such as
  // "busy", are returned without a report.
  const code = `UPDATE_${command.toUpperCase()}_COMMAND`;
  let result: UpdateCommandResult;
  try {
    result = await window.updateAPI[command](offer.updateSessionId ?? "");
  } catch {
    reportUpdateUiFailure(`${command}_command`, `${code}_FAILED`);
    return "failed";
  }
  if (result.status === "accepted") return undefined;
  if (result.status === "unavailable") reportUpdateUiFailure(`${command}_command`, `${code}_INVALID_STATE`);
  return result.status;
}

/**
 * The session doubles as the diagnostic id. The website is the one link offered here, and without
 * a configured website there are no links.
 */
function troubleWith(offer: Offer, code: UpdateErrorCode, reason?: UpdateInstallReason): UpdateTrouble {
  const { website } = pageSettings();
  return {
    ...offer,
    code,
    reason,
    diagnosticId: offer.updateSessionId,
    downloadLinks: website.configured ? { website: `${website.url}/en/download/` } : {},
  };
}

/**
 * Strips a state down to its offer. Callers spread the offer after a new tag, so an old tag left
 * in it would win over the new one.
 */
function offerOf({ version, updateSessionId }: Offer): Offer {
  return { version, updateSessionId };
}

function trackBannerAction(action: BannerAction, { version, updateSessionId }: Offer): void {
  trackTelemetryEvent("update_banner_action", { action, version: version || "unknown", updateSessionId });
}

function trackDialogAction(action: "install" | "retry" | "quit"): void {
  // Reads the dialog itself, so it has to be called before an action changes the phase; an idle
  // dialog has no session to report.
  const { dialog } = useUpdateStore.getState();
  const updateSessionId = dialog.tag === "idle" ? undefined : dialog.updateSessionId;
  trackTelemetryEvent("update_dialog_action", { action, updateSessionId });
}

function reportLinkFailure(stage: "open" | "copy", error: unknown): void {
  console.error(`[update] recovery link ${stage} failed`);
  pageReporter.report(error, {
    component: "update",
    operation: "recover_download_link",
    stage,
    code: `UPDATE_RECOVERY_LINK_${stage.toUpperCase()}_FAILED`,
  });
}
