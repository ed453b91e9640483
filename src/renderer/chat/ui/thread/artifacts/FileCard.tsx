/*
 * Draws a local file as a row with two separate controls: a wide button that opens the file and,
 * beside it, one that reveals it in its folder. Both depend on `path`: without it the first is
 * disabled and the second isn't drawn. Opening is left to the caller's `onOpenFile`, while the
 * reveal button finds its own action.
 */
import { FileTypeSummary } from "../../../../files/FileTypeSummary.tsx";
import { fileExtensionOf } from "../../../../files/fileNames.ts";
import { cn } from "../../../../ui-kit/cn.ts";
import type { LocalFile } from "../../attachments/useMediaPreview.ts";
import { RevealInFolderButton } from "./RevealInFolderButton.tsx";

interface FileCardProps extends LocalFile {
  /** In place of the extension. */
  description?: string;
  /**
   * Without it the row still shows the file, and the reveal button still works as long as there is
   * a path.
   */
  onOpenFile?: (path: string) => void;
  className?: string;
}

/** A file as a white row. Without a path it can be neither opened nor shown in its folder. */
export function FileCard({ fileName, mimeType, path, description, onOpenFile, className }: FileCardProps) {
  return (
    <div
      className={cn(
        "surface-sheet flex min-w-0 max-w-full items-center rounded-lg shadow-xs in-[.surface-sheet]:ring-1 in-[.surface-sheet]:ring-border",
        className,
      )}
    >
      <button
        type="button"
        title={fileName}
        disabled={!path || !onOpenFile}
        className="focus-ring flex min-w-0 flex-1 rounded-lg p-2"
        onClick={() => path && onOpenFile?.(path)}
      >
        <FileTypeSummary
          size="regular"
          fileName={fileName}
          mimeType={mimeType}
          description={description ?? fileExtensionOf(fileName)}
        />
      </button>
      {path && <RevealInFolderButton path={path} fileName={fileName} className="mr-1.5 text-gray-500" />}
    </div>
  );
}
