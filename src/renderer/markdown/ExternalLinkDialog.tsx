/*
 * Asks the user before a link is opened. The address is brought into its parsed form once, and
 * that one string is shown, copied and opened, so the user decides about exactly what
 * `openLinkUrl` gets. An address that can't be parsed is used as it was given. A failed opening
 * leaves the dialog up, where the user can try again or copy the address instead.
 */
import { ArrowSquareOutIcon } from "@phosphor-icons/react/ArrowSquareOut";
import { CheckIcon } from "@phosphor-icons/react/Check";
import { CopyIcon } from "@phosphor-icons/react/Copy";
import { useState } from "react";
import { parseUrl } from "#shared/parseUrl.ts";
import { useTranslation } from "../i18n/useTranslation.ts";
import { useCopy } from "../shell/useCopy.ts";
import { Button } from "../ui-kit/controls/Button.tsx";
import { Dialog } from "../ui-kit/overlays/Dialog.tsx";
import { openLinkUrl } from "./openLinkUrl.ts";

/** Shows where a link really leads before anything is opened. */
export function ExternalLinkDialog({ url: given, onClose }: { url: string; onClose: () => void }) {
  // A name in letters that merely look like another's would be taken for that one.
  const url = parseUrl(given)?.href ?? given;
  const { t } = useTranslation("chat");
  const { isCopied, copy } = useCopy(2000);
  const [hasFailed, setHasFailed] = useState(false);

  function open() {
    // Takes away the alert of an earlier try while the new one runs.
    setHasFailed(false);
    // With both handlers in one `then`, an error thrown by `onClose` isn't reported as a failed
    // opening.
    openLinkUrl(url).then(onClose, () => setHasFailed(true));
  }

  // `open` is constant, so the dialog goes away only when the caller stops rendering it after
  // `onClose`.
  return (
    <Dialog.Root open onOpenChange={onClose}>
      <Dialog.Backdrop />
      <Dialog.Popup>
        <Dialog.Close />
        <Dialog.Header className="flex-row items-center gap-2">
          <ArrowSquareOutIcon aria-hidden size={20} />
          <Dialog.Title>{t("chat.linkSafety.title")}</Dialog.Title>
        </Dialog.Header>
        <Dialog.Description className="mt-4 select-text break-all rounded-md bg-gray-50 px-3 py-2">
          {url}
        </Dialog.Description>
        {hasFailed && (
          <p role="alert" className="mt-2 text-destructive text-sm">
            {t("chat.linkSafety.openError")}
          </p>
        )}
        <Dialog.Footer>
          <Button size="sm" variant="secondary" onClick={() => copy(url)}>
            {isCopied ? <CheckIcon aria-hidden size={16} /> : <CopyIcon aria-hidden size={16} />}
            {t(isCopied ? "chat.linkSafety.copied" : "chat.linkSafety.copy")}
          </Button>
          <Button size="sm" onClick={open}>
            <ArrowSquareOutIcon aria-hidden size={16} />
            {t("chat.linkSafety.open")}
          </Button>
        </Dialog.Footer>
      </Dialog.Popup>
    </Dialog.Root>
  );
}
