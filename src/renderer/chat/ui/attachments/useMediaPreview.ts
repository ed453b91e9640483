/*
 * Works out what kind of media a file is, builds a picture address for it, and remembers whether
 * that picture failed to load.
 */
import { useState } from "react";
import { lookupFileType, mediaKindOf } from "../../../files/lookupFileType.ts";
import { useOwnAddress } from "../../../files/useOwnAddress.ts";
import { useBuildLocalFileUrl, useBuildLocalVideoThumbnailUrl } from "../../runtime/ChatProvider.tsx";

export interface LocalFile {
  fileName: string;
  mimeType?: string | null;
  path?: string | null;
}

/** The address of a picture that stands for a local image or video; none for other files. */
export function useMediaPreview({ fileName, mimeType, path }: LocalFile) {
  // Both hooks run on every render, as hooks must; the media kind only picks between their
  // results.
  const builders = { image: useBuildLocalFileUrl(), video: useBuildLocalVideoThumbnailUrl() };
  const [failedUrl, setFailedUrl] = useState<string>();
  const presentation = lookupFileType(fileName, mimeType);
  const mediaKind = mediaKindOf(presentation);
  const previewUrl = useOwnAddress(path && mediaKind ? builders[mediaKind]?.(path) : undefined);
  return {
    presentation,
    mediaKind,
    previewUrl,
    previewFailed: previewUrl !== undefined && previewUrl === failedUrl,
    // Remembers the address and not a mere flag, so a file with a new address gets a fresh try
    // without a reset.
    onPreviewError: () => setFailedUrl(previewUrl),
  };
}
