/*
 * Shows a picture, or the preview image of a video, as a button that opens the file.
 * `useMediaPreview` supplies the image address, the failure state and the icon for a tile without
 * a picture, and the image reports its loading errors back to it. Hover or focus brings up a strip
 * with the name and a button for the folder.
 */
import { useTranslation } from "../../../../i18n/useTranslation.ts";
import { cn } from "../../../../ui-kit/cn.ts";
import { PlayMark } from "../../attachments/PlayMark.tsx";
import { type LocalFile, useMediaPreview } from "../../attachments/useMediaPreview.ts";
import { RevealInFolderButton } from "./RevealInFolderButton.tsx";

interface ArtifactMediaTileProps extends LocalFile {
  kind: "image" | "video";
  path: string;
  /**
   * Without it the tile is disabled, but the strip and its folder button stay usable.
   */
  onOpenFile?: (path: string) => void;
}

/** Its size is fixed, so nothing moves when the picture comes. One that doesn't come leaves a tile that still opens. */
export function ArtifactMediaTile({ kind, onOpenFile, ...file }: ArtifactMediaTileProps) {
  const { t } = useTranslation("chat");
  const { fileName, path } = file;
  const { presentation, previewUrl, previewFailed, onPreviewError } = useMediaPreview(file);
  // An address alone isn't enough: after a failure the icon and a text take the picture's place.
  // That text's key is put together from the kind and the outcome, such as
  // `artifact.videoLoadFailed`, so a new kind needs both of its texts.
  const hasPicture = previewUrl !== undefined && !previewFailed;
  const isVideo = kind === "video";
  // The strip lies beside the main button, not in it, because buttons can't be nested. It lets the
  // pointer through, so a click on the name still opens the file; the folder button takes its own
  // clicks back with `pointer-events-auto`. The image has an empty `alt`, as the button's label
  // already names the file.
  return (
    <div
      className={cn(
        "group/tile surface-sheet relative rounded-lg shadow-xs",
        isVideo ? "aspect-video w-full max-w-88" : "size-27",
      )}
    >
      <button
        type="button"
        aria-label={isVideo && hasPicture ? t("artifact.playVideo", { fileName }) : fileName}
        disabled={!onOpenFile}
        className="focus-ring absolute inset-0 size-full overflow-hidden rounded-lg"
        onClick={() => onOpenFile?.(path)}
      >
        {hasPicture ? (
          <>
            <img
              src={previewUrl}
              alt=""
              draggable={false}
              className="size-full object-cover transition-transform group-focus-within/tile:scale-105 group-hover/tile:scale-105 motion-reduce:transition-none"
              onError={onPreviewError}
            />
            {isVideo && <PlayMark size={40} />}
          </>
        ) : (
          <span className="flex flex-col items-center gap-1 p-2 text-muted-foreground text-xs">
            <presentation.Icon aria-hidden size={28} className="text-gray-500" />
            {t(`artifact.${kind}${previewFailed ? "LoadFailed" : "Unsupported"}`)}
          </span>
        )}
      </button>
      <div className="pointer-events-none absolute inset-x-0 bottom-0 flex items-center rounded-b-lg bg-gray-900/75 pl-2 text-white text-xs opacity-0 group-focus-within/tile:opacity-100 group-hover/tile:opacity-100">
        <span className="min-w-0 flex-1 truncate">{fileName}</span>
        <RevealInFolderButton
          path={path}
          fileName={fileName}
          className="pointer-events-auto text-white hover:bg-white/20 active:bg-white/30"
        />
      </div>
    </div>
  );
}
