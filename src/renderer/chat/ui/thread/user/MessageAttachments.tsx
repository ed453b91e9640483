import { partition } from "es-toolkit";
import { use } from "react";
import { lookupFileType, mediaKindOf } from "../../../../files/lookupFileType.ts";
import type { UiMessage } from "../../../runtime/messages/UiMessage.ts";
import type { ChatSendPayload } from "../../../runtime/requests/ChatSendPayload.ts";
import { MediaThumbnail } from "../../attachments/MediaThumbnail.tsx";
import type { LocalFile } from "../../attachments/useMediaPreview.ts";
import { FileCard } from "../artifacts/FileCard.tsx";
import { ThreadContext } from "../ThreadContext.ts";

/** The files that were sent with a message. In a stored one, they are the references that the text doesn't name. */
export function attachmentsOf({ parts }: UiMessage, payload: ChatSendPayload | undefined): LocalFile[] {
  if (payload)
    return (payload.data.context?.files ?? []).map(({ name, path, mimeType }) => ({ fileName: name, path, mimeType }));
  return parts.flatMap((part) => {
    if (part.type !== "reference-ref" || part.referenceId) return [];
    const fileName = part.title || part.fileName;
    return fileName
      ? { fileName, mimeType: part.mimeType, path: part.locatorType === "filePath" ? part.locator : undefined }
      : [];
  });
}

/** Thumbnails above, cards below. */
export function MessageAttachments({ files }: { files: LocalFile[] }) {
  const [media, others] = partition(
    files,
    ({ fileName, mimeType }) => mediaKindOf(lookupFileType(fileName, mimeType)) !== undefined,
  );
  return (
    <>
      <AttachmentRow files={media} />
      <AttachmentRow files={others} />
    </>
  );
}

function AttachmentRow({ files }: { files: LocalFile[] }) {
  const { onOpenFile } = use(ThreadContext);
  if (files.length === 0) return null;
  return (
    <div className="flex max-w-full flex-wrap justify-end gap-2">
      {files.map(({ path, ...file }) => (
        <MediaThumbnail
          key={path ?? file.fileName}
          {...file}
          path={path}
          onOpen={path && onOpenFile ? () => onOpenFile(path) : undefined}
          fallback={<FileCard {...file} path={path} onOpenFile={onOpenFile} className="w-60" />}
        />
      ))}
    </div>
  );
}
