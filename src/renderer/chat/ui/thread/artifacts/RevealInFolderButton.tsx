/*
 * An icon button that hands a file's path to the chat runtime's reveal action. Its accessible name
 * adds the file name to the label, so that a screen reader can tell the buttons of several cards
 * apart.
 */
import { FolderOpenIcon } from "@phosphor-icons/react/FolderOpen";
import { useTranslation } from "../../../../i18n/useTranslation.ts";
import { IconButton } from "../../../../ui-kit/controls/IconButton.tsx";
import { useRevealLocalFile } from "../../../runtime/ChatProvider.tsx";

export function RevealInFolderButton({
  path,
  fileName,
  className,
}: {
  path: string;
  fileName: string;
  className?: string;
}) {
  const { t } = useTranslation("chat");
  const reveal = useRevealLocalFile();
  const label = t("artifact.openFolder");
  return (
    <IconButton label={label} aria-label={`${label} ${fileName}`} className={className} onClick={() => reveal(path)}>
      <FolderOpenIcon aria-hidden size={16} />
    </IconButton>
  );
}
