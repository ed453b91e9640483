/*
 * Draws the page where a signed-out user signs in, restores a backup or opens the legal pages. The
 * sign-in itself runs in the flow module: the buttons start it, and its store's `kind` comes back
 * to choose the button text, the spinner and the help below. While the kind is idle, the page may
 * instead say that a session expired or a backup was imported. Settings decide whether signing in
 * is possible and whether the footer shows.
 */
import { lazy, type MouseEvent, Suspense, useEffect, useState } from "react";
import { translate } from "../../i18n/i18n.ts";
import { useTexts, useTranslation } from "../../i18n/useTranslation.ts";
import { Mark } from "../../ui-kit/brand/Mark.tsx";
import { Button } from "../../ui-kit/controls/Button.tsx";
import { toast } from "../../ui-kit/feedback/toast.ts";
import { appShellTexts } from "../appShellTexts.ts";
import { copyTextToClipboard } from "../copyTextToClipboard.ts";
import { openExternalLink } from "../openExternalLink.ts";
import { pageSettings } from "../pageSettings.ts";
import { AppFrame } from "../startup/AppFrame.tsx";
import { useImportedBackup } from "../startup/pendingRendererPreferences.ts";
import { desktopLoginUrl } from "./openDesktopLogin.ts";
import { startSignIn, useSignInStore } from "./signInFlow.ts";

/**
 * Loaded when the dialog is first drawn, which the "unused" state puts off until the user asks for
 * it.
 */
const RestoreBackupDialog = lazy(async () => ({
  default: (await import("../backup/RestoreBackupDialog.tsx")).RestoreBackupDialog,
}));

const BUTTON_KEYS = { idle: "signIn", pending: "signingIn", failed: "signInAgain" } as const;
/**
 * Has no idle entry, so `SignInHelp` can be drawn only after idle is ruled out.
 */
const HELP_KEYS = {
  pending: ["didntTheBrowserOpenAutomatically", "copyTheLoginLinkAndOpenItManuallyInYourBrowserToSignIn"],
  failed: ["loginFailedPleaseSignInAgain", "copyTheLoginLinkOrRetrySigninAboveAndFinishAuthorizationInYourBrowser"],
} as const;

export function SignInPage() {
  const { t } = useTranslation("common");
  const texts = useTexts(appShellTexts);
  const kind = useSignInStore((state) => state.kind);
  const hasExpired = useHasExpired();
  const isImported = useHasImported();
  // "closed" differs from "unused": once opened, the dialog stays mounted and just gets `open` as
  // false, so it isn't torn down at the moment of closing.
  const [restoreDialog, setRestoreDialog] = useState<"unused" | "open" | "closed">("unused");
  const { business, webAdmin, website, lacksLocalServices } = pageSettings();
  // Both services are needed. With only one configured, the main button is disabled and a text
  // below gives the reason.
  const canSignIn = business.configured && webAdmin.configured;
  const isPending = kind === "pending";

  return (
    <AppFrame className="grid-rows-[1fr_auto] pb-6">
      <div className="flex w-80 flex-col items-center pb-4">
        <Mark size={56} />
        <h1 className="mt-4 mb-10 pl-[0.22em] font-semibold text-xl tracking-[0.22em]">KORVANE</h1>
        <Button fullWidth loading={isPending} disabled={isPending || !canSignIn} onClick={signIn}>
          {t(BUTTON_KEYS[kind])}
        </Button>
        <Button fullWidth variant="outline" className="mt-2" onClick={() => setRestoreDialog("open")}>
          {t("restoreFromBackup")}
        </Button>
        {kind !== "idle" && <SignInHelp kind={kind} />}
        {kind === "idle" && (isImported || hasExpired) && (
          <p role="status" className="mt-6 text-center text-muted-foreground">
            {texts(isImported ? "backupImported" : "signInExpired")}
          </p>
        )}
        {!canSignIn && (
          <p className="mt-6 text-center text-muted-foreground">
            {texts(lacksLocalServices ? "localServicesMissing" : "noServiceConfigured")}
          </p>
        )}
      </div>
      {website.configured && (
        <footer className="flex gap-5 text-gray-600 text-xs">
          <WebsiteLink url={`${website.url}/en/privacy/`} text={t("privacyPolicy")} />
          <WebsiteLink url={`${website.url}/en/terms/`} text={t("termsOfService")} />
        </footer>
      )}
      {restoreDialog !== "unused" && (
        <Suspense>
          <RestoreBackupDialog open={restoreDialog === "open"} onClose={() => setRestoreDialog("closed")} />
        </Suspense>
      )}
    </AppFrame>
  );
}

/** Nobody has signed out: the service has ended the session. */
function useHasExpired(): boolean {
  // Starts as false, so no notice shows until the snapshot arrives. If the read fails, the page
  // works on without the notice and only a warning is logged.
  const [hasExpired, setHasExpired] = useState(false);
  useEffect(() => {
    window.authAPI.getSnapshot().then(
      ({ status }) => setHasExpired(status === "expired"),
      (error) => console.warn("[SignInPage] why nobody is signed in could not be read", error),
    );
  }, []);
  return hasExpired;
}

/** An import ends here, since no backup holds a sign-in. It is told until somebody has signed in. */
function useHasImported(): boolean {
  // The flag is cleared when the page unmounts and not when it is read, or the text would vanish
  // with the next render.
  useEffect(() => () => useImportedBackup.setState({ isNew: false }), []);
  return useImportedBackup(({ isNew }) => isNew);
}

function SignInHelp({ kind }: { kind: keyof typeof HELP_KEYS }) {
  const { t } = useTranslation("common");
  // The first key is the heading and the second the text, so the order in `HELP_KEYS` matters.
  const [heading, text] = HELP_KEYS[kind];
  return (
    <section role={kind === "failed" ? "alert" : "status"} className="mt-6 w-full border-t pt-5">
      <h2 className="font-medium">{t(heading)}</h2>
      <p className="mt-1 text-muted-foreground">{t(text)}</p>
      <div className="mt-2 -ml-2.5 flex">
        <Button variant="ghost" size="sm" className="text-primary" onClick={copyLoginLink}>
          {t("copyLoginLink")}
        </Button>
        {kind === "pending" && (
          <Button variant="ghost" size="sm" className="text-primary" onClick={signIn}>
            {t("startSigninAgain")}
          </Button>
        )}
      </div>
    </section>
  );
}

function WebsiteLink({ url, text }: { url: string; text: string }) {
  function open(event: MouseEvent): void {
    // Stops the page itself from navigating to the website; the address goes to `openExternalLink`
    // instead, and a toast tells if that fails.
    event.preventDefault();
    openExternalLink(url).catch(() => toast.error(translate("loginBrowserLaunchFailed")));
  }
  return (
    <a href={url} className="focus-ring rounded-sm hover:text-foreground" onClick={open}>
      {text}
    </a>
  );
}

/** A click that a key made counts no presses of a mouse button. */
function signIn({ detail }: MouseEvent): void {
  // Pressing Enter on the button gives a `detail` of 0, so "keyboard"; a single mouse click gives
  // 1, so "pointer". The promise isn't awaited, since the page follows progress through the store.
  void startSignIn(detail === 0 ? "keyboard" : "pointer");
}

function copyLoginLink(): void {
  // The link is built anew at each press. Both outcomes end in a toast, so a refused clipboard
  // doesn't go unnoticed.
  copyTextToClipboard(desktopLoginUrl()).then(
    () => toast.success(translate("loginLinkCopied")),
    () => toast.error(translate("copyFailedPleaseTryAgain")),
  );
}
