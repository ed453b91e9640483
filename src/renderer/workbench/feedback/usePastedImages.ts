import { useEffect } from "react";
import { copiedFiles } from "../../ui-kit/copiedFiles.ts";
import { useLatest } from "../../ui-kit/useLatest.ts";

/** Takes the images of every paste in the window, before the focused field can. Any other paste goes its usual way. */
export function usePastedImages(onImages: (images: File[]) => void): void {
  const latestOnImages = useLatest(onImages);
  useEffect(() => {
    function onPaste(event: ClipboardEvent): void {
      const files = copiedFiles(event.clipboardData);
      const images = files.filter(({ type }) => type.startsWith("image/"));
      if (images.length === 0) return;
      event.preventDefault();
      event.stopPropagation();
      latestOnImages.current(images);
    }
    addEventListener("paste", onPaste, true);
    return () => removeEventListener("paste", onPaste, true);
  }, [latestOnImages]);
}
