/*
 * Shows the chosen screenshots as tiles and takes new ones by drop or through a hidden file input
 * that the add button clicks. Both ways lead to the parent's onAdd, and removal goes to onRemove,
 * so the list itself lives with the parent. The add button disappears once MAX_SCREENSHOTS are
 * there. Each tile makes its own preview address and releases it again.
 */
import { PlusIcon } from "@phosphor-icons/react/Plus";
import { UploadSimpleIcon } from "@phosphor-icons/react/UploadSimple";
import { XIcon } from "@phosphor-icons/react/X";
import { useEffect, useRef, useState } from "react";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { cn } from "../../ui-kit/cn.ts";
import { IconButton } from "../../ui-kit/controls/IconButton.tsx";
import { useFileDropZone } from "../../ui-kit/useFileDropZone.ts";
import { MAX_SCREENSHOTS, SCREENSHOT_TYPES, type Screenshot } from "./FeedbackDraft.ts";

interface ScreenshotPickerProps {
  screenshots: Screenshot[];
  /**
   * Set on the fieldset, which turns off the buttons and the input inside it, and passed to the
   * drop zone separately, as dropping isn't a form control.
   */
  disabled: boolean;
  /**
   * One call may bring more files than there are places left, since the chooser lets several be
   * picked at once.
   */
  onAdd(files: File[]): void;
  /**
   * Goes by id, so that two files of the same name stay apart.
   */
  onRemove(id: string): void;
}

export function ScreenshotPicker({ screenshots, disabled, onAdd, onRemove }: ScreenshotPickerProps) {
  const { t } = useTranslation("common");
  const chooser = useRef<HTMLInputElement>(null);
  const { isDragging, dropProps } = useFileDropZone({ enabled: !disabled, onFiles: onAdd });
  const isEmpty = screenshots.length === 0;
  return (
    <fieldset
      data-slot="screenshots"
      disabled={disabled}
      className={cn(
        "flex min-w-0 gap-2 rounded-md border border-input border-dashed disabled:opacity-50",
        !isEmpty && "p-2",
        isDragging && "border-primary bg-primary-tint",
      )}
      {...dropProps}
    >
      {screenshots.map(({ id, file }) => (
        <Tile key={id} file={file} onRemove={() => onRemove(id)} />
      ))}
      {screenshots.length < MAX_SCREENSHOTS && (
        <button
          type="button"
          aria-label={isEmpty ? undefined : t("addAnotherScreenshot")}
          className={cn(
            "focus-ring flex size-25.75 flex-col items-center justify-center gap-1 rounded-md text-muted-foreground text-xs hover:bg-gray-50",
            isEmpty ? "w-full" : "border",
          )}
          onClick={() => chooser.current?.click()}
        >
          {isEmpty ? <UploadSimpleIcon size={20} /> : <PlusIcon size={20} />}
          {isEmpty && t("upload")}
        </button>
      )}
      <input
        ref={chooser}
        hidden
        multiple
        type="file"
        accept={SCREENSHOT_TYPES.join(",")}
        onChange={({ target }) => {
          // The spread makes an array of its own, which clearing the input afterwards leaves
          // intact.
          onAdd([...(target.files ?? [])]);
          // Or picking the same file again would be no change.
          target.value = "";
        }}
      />
    </fieldset>
  );
}

function Tile({ file, onRemove }: { file: File; onRemove(): void }) {
  const { t } = useTranslation("common");
  // Undefined for the first drawing, as the effect that makes the address runs after it.
  const [url, setUrl] = useState<string>();
  useEffect(() => {
    const address = URL.createObjectURL(file);
    setUrl(address);
    // An object URL keeps its file alive until it is revoked. The closure holds the address made
    // for this very file, so a change of file releases the old one and not its successor.
    return () => URL.revokeObjectURL(address);
  }, [file]);

  // Hidden by opacity alone, so the remove button can still be reached with the keyboard, and
  // focus inside the tile then reveals it.
  const onHover = "absolute opacity-0 group-hover:opacity-100 group-focus-within:opacity-100";
  return (
    <div className="group relative size-25.75 shrink-0 overflow-clip rounded-md border">
      <img src={url} alt={t("feedbackScreenshotPreview")} draggable={false} className="size-full object-cover" />
      <IconButton
        label={t("removeScreenshot")}
        variant="outline"
        className={cn(onHover, "top-1 right-1 size-5 rounded-full")}
        onClick={onRemove}
      >
        <XIcon size={12} weight="bold" />
      </IconButton>
      <p className={cn(onHover, "inset-x-0 bottom-0 truncate bg-black/60 px-1.5 py-0.5 text-white text-xs")}>
        {file.name}
      </p>
    </div>
  );
}
