/*
 * Shows one attachment as a thumbnail, with a card as its fallback, and a remove button on the
 * corner. Both callbacks get the path, and the name is only for display.
 */
import { XIcon } from "@phosphor-icons/react/X";
import { FileTypeSummary } from "../../../../files/FileTypeSummary.tsx";
import { fileExtensionOf } from "../../../../files/fileNames.ts";
import { chatControlTexts } from "../../../../i18n/chatControlTexts.ts";
import { useTexts } from "../../../../i18n/useTranslation.ts";
import { MediaThumbnail } from "../../attachments/MediaThumbnail.tsx";
import type { ComposerAttachment } from "./AttachmentList.ts";

/**
 * Two files may share a name, as `/a/x.png` and `/b/x.png` do, so the path tells the host which
 * one is meant.
 */
export interface ComposerAttachmentChipProps {
  attachment: ComposerAttachment;
  onRemove(path: string): void;
  onOpen?(path: string): void;
}

export function ComposerAttachmentChip({ attachment: { name, path }, onRemove, onOpen }: ComposerAttachmentChipProps) {
  const texts = useTexts(chatControlTexts);
  // Used by card and thumbnail alike; without `onOpen` it does nothing.
  const open = () => onOpen?.(path);
  const card = (
    <button
      type="button"
      title={name}
      onClick={open}
      className="focus-ring flex h-13 w-52.5 items-center rounded-md border px-2 hover:bg-gray-50"
    >
      <span className="sr-only">{name}</span>
      <span aria-hidden className="contents">
        <FileTypeSummary fileName={name} description={fileExtensionOf(name)} />
      </span>
    </button>
  );
  // The remove button is a sibling of the card, since buttons can't be nested. It is transparent,
  // not hidden, so Tab still reaches it and focus brings it into view.
  return (
    <div className="group relative shrink-0">
      <MediaThumbnail fileName={name} path={path} onOpen={open} fallback={card} />
      <button
        type="button"
        aria-label={texts("removeAttachment", { name })}
        onClick={() => onRemove(path)}
        className="focus-ring absolute -top-1.5 -right-1.5 grid size-4.5 place-items-center rounded-full bg-gray-600 text-white opacity-0 hover:bg-gray-800 group-focus-within:opacity-100 group-hover:opacity-100"
      >
        <XIcon aria-hidden size={10} weight="bold" />
      </button>
    </div>
  );
}
