import type { ReactNode } from "react";
import { PlayMark } from "./PlayMark.tsx";
import { type LocalFile, useMediaPreview } from "./useMediaPreview.ts";

export interface MediaThumbnailProps extends LocalFile {
  onOpen?: () => void;
  /** Drawn instead for a file that has no picture, or whose picture doesn't load. */
  fallback: ReactNode;
}

/** An attached image or video as a small square. */
export function MediaThumbnail({ onOpen, fallback, ...file }: MediaThumbnailProps) {
  const { mediaKind, previewUrl, previewFailed, onPreviewError } = useMediaPreview(file);
  if (!previewUrl || previewFailed) return fallback;
  return (
    <button
      type="button"
      aria-label={file.fileName}
      title={file.fileName}
      disabled={!onOpen}
      className="group/thumbnail focus-ring relative block size-13 shrink-0 overflow-hidden rounded-md border border-border"
      onClick={() => onOpen?.()}
    >
      <img src={previewUrl} alt="" draggable={false} className="size-full object-cover" onError={onPreviewError} />
      {mediaKind === "video" && <PlayMark size={20} />}
      <span className="absolute inset-0 group-hover/thumbnail:bg-black/10 group-focus-visible/thumbnail:bg-black/10" />
    </button>
  );
}
