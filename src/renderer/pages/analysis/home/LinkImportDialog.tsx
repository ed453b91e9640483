/*
 * Asks for a share link and turns it into a board that can be imported. The text is parsed locally
 * first, and a link of the right form is then looked up through the install client. The state
 * moves from idle to busy and, on failure, to refused with a text; editing the link brings it back
 * to idle. Success has no state of its own, because onFound hands the board to the owner of the
 * dialog.
 */
import { useEffect, useId, useRef, useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { useLastingState } from "../../../shell/state/lastingState.tsx";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { Input } from "../../../ui-kit/controls/Input.tsx";
import { Dialog } from "../../../ui-kit/overlays/Dialog.tsx";
import { dashboardInstallClient } from "../service/dashboardClients.ts";
import { defaultImportName, parseBoardShareLink, type SharedBoard } from "./boardShareLink.ts";

interface LinkImportDialogProps {
  onFound(board: SharedBoard, defaultName: string): void;
  onClose(): void;
}

type State = { is: "idle" } | { is: "busy" } | { is: "refused"; text: string };

/** Takes the link that somebody has copied from a board's "Share". */
export function LinkImportDialog({ onFound, onClose }: LinkImportDialogProps) {
  const { t } = useTranslation("analysis");
  const errorId = useId();
  // A ref and not state, since find reads it after an await and needs the value of that moment,
  // not the one from its own render.
  const isClosed = useRef(false);
  const [link, setLink] = useLastingState("board-link", "");
  const [state, setState] = useState<State>({ is: "idle" });
  const isBusy = state.is === "busy";
  useEffect(() => {
    // Set again on mount because React's strict mode runs the cleanup and then the effect once
    // more in development. Without this line the dialog would count as closed from the start.
    isClosed.current = false;
    return () => {
      isClosed.current = true;
    };
  }, []);

  async function find() {
    // Settles the form of the link before a request is made. Text that is no board address is
    // refused at once and the dialog does not become busy.
    const board = parseBoardShareLink(link);
    if (!board) return setState({ is: "refused", text: t("importInvalidLink") });
    setState({ is: "busy" });
    try {
      const source = await dashboardInstallClient.getSourceInfo(board);
      // An answer that comes after closing is dropped, or onFound would open the next dialog for a
      // user who has left. The file name of the answer replaces the one read from the link.
      if (!isClosed.current) onFound({ ...board, fileName: source.fileName }, defaultImportName(source));
    } catch {
      setState({ is: "refused", text: t("failedToLoadTemplate") });
    }
  }

  return (
    <Dialog open title={t("importTitle")} className="max-w-130" closeable closeOnOverlayClick onOpenChange={onClose}>
      <form
        className="flex items-start gap-2 text-foreground"
        onSubmit={(event) => {
          event.preventDefault();
          void find();
        }}
      >
        <div className="min-w-0 flex-1">
          <Input
            value={link}
            readOnly={isBusy}
            error={state.is === "refused"}
            aria-label={t("importPlaceholder")}
            aria-describedby={errorId}
            placeholder={t("importPlaceholder")}
            onChange={({ target }) => {
              // The field is read-only while busy, so the link cannot change under a running
              // lookup. An edit also takes away the error about the former text.
              setLink(target.value);
              setState({ is: "idle" });
            }}
          />
          <p id={errorId} role="alert" className="not-empty:mt-2 text-destructive text-xs">
            {state.is === "refused" && state.text}
          </p>
        </div>
        <Button type="submit" loading={isBusy}>
          {t(isBusy ? "loadingPreview" : "importButton")}
        </Button>
      </form>
    </Dialog>
  );
}
