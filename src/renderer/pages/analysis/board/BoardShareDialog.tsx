/*
 * Shows a board's full web address in a read-only field with a button that copies it. The address
 * is built from the given link, shown decoded for reading and copied in its undecoded form.
 */
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { useCopy } from "../../../shell/useCopy.ts";
import { buildWebAdminPath, webAdminOrigin } from "../../../shell/web-admin/webAdminHandoff.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { Input } from "../../../ui-kit/controls/Input.tsx";
import { Dialog } from "../../../ui-kit/overlays/Dialog.tsx";

const COPIED_MS = 2000;

interface BoardShareDialogProps {
  /** As the tree has it, often without an origin. */
  link: string;
  onCopied(): void;
  onClose(): void;
}

export function BoardShareDialog({ link, onCopied, onClose }: BoardShareDialogProps) {
  const { t } = useTranslation("analysis");
  const { isCopied, copy } = useCopy(COPIED_MS, onCopied);
  const address = webAdminOrigin() + buildWebAdminPath(link);
  return (
    <Dialog open title={t("shareTitle")} closeable closeOnOverlayClick onOpenChange={onClose}>
      <div className="flex items-center gap-2 text-foreground">
        <Input readOnly aria-label={t("shareTitle")} value={decodeLinkForDisplay(address)} />
        <Button aria-disabled={isCopied} className="aria-disabled:opacity-50" onClick={() => isCopied || copy(address)}>
          {t(isCopied ? "copied" : "copyLink")}
        </Button>
      </div>
    </Dialog>
  );
}

/**
 * Makes percent escapes readable: /a%20b shows as /a b, while %2F stays, as decodeURI keeps
 * escapes of reserved characters.
 */
function decodeLinkForDisplay(link: string): string {
  // decodeURI throws on a malformed escape such as %E0%A, which would break the render; the link
  // is then shown as it is.
  try {
    return decodeURI(link);
  } catch {
    return link;
  }
}
