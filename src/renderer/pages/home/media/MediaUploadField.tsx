/*
 * Draws the upload box of a picture field, while useMediaUpload supplies the files, the limit and
 * the actions. The box has two faces: without files it is one large button with label and limit,
 * and with files it shows thumbnails, a small button for adding more and a count. Both faces sit
 * inside the same drop target, so dropping works the same way before and after the first file.
 */
import { PlusIcon } from "@phosphor-icons/react/Plus";
import { UploadSimpleIcon } from "@phosphor-icons/react/UploadSimple";
import { XIcon } from "@phosphor-icons/react/X";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { cn } from "../../../ui-kit/cn.ts";
import { ImageWithFallback } from "../../../ui-kit/display/ImageWithFallback.tsx";
import { RequiredMark } from "../form/FieldLabel.tsx";
import type { MediaFileValue } from "../templates/catalogRecords.ts";
import { HelpIcon } from "./HelpIcon.tsx";
import type { MediaControlProps } from "./MediaControlProps.ts";
import { mediaLabel } from "./mediaLabel.ts";
import { useMediaUpload } from "./useMediaUpload.tsx";

/** Takes pictures by its button or by a drop, and shows them. */
export function MediaUploadField(props: MediaControlProps) {
  const { field } = props;
  const { t } = useTranslation("common");
  // `input` is rendered outside both faces, so it stays mounted when the first file swaps one face
  // for the other. `remove` gets the file itself and not its position in the list.
  const { files, maxFiles, input, pick, remove, isDragging, dropProps } = useMediaUpload(props);
  // The placeholder of an upload field has no input to stand in, so it serves as the help text.
  const [label, help] = [mediaLabel(field.label), mediaLabel(field.placeholder)];
  // `relative` is needed by the empty face, where the help icon is placed against the corner of
  // this frame.
  const frame = "relative grid min-h-28 rounded-md border border-input";

  // The help icon stands beside the large button and not inside it, because HTML doesn't allow a
  // button within a button. Thumbnails are keyed by path, which relies on a path occurring once in
  // the list; admitMediaFiles sees to that. The add button goes away at the limit: with maxFiles 3
  // it is there for one or two files and gone at three.
  return (
    <div
      {...dropProps}
      className={cn(frame, files.length === 0 && "border-dashed", isDragging && "border-primary bg-primary-tint")}
    >
      {input}
      {files.length === 0 ? (
        <>
          <button
            type="button"
            className="focus-ring flex flex-col items-center justify-center gap-1 rounded-md p-3 hover:bg-gray-50"
            onClick={pick}
          >
            <UploadSimpleIcon aria-hidden size={20} className="text-gray-500" />
            <span className="flex gap-1 font-medium">
              {field.required && <RequiredMark />}
              {label}
            </span>
            <span className="text-muted-foreground text-xs">
              {t(field.type === "image" ? "mediaUploadImagesLimit" : "mediaUploadLimit", { count: maxFiles })}
            </span>
          </button>
          <HelpIcon text={help} className="absolute top-2 right-2" />
        </>
      ) : (
        <div className="flex flex-col justify-between gap-2 p-3">
          <div className="flex flex-wrap gap-2">
            {files.map((file) => (
              <Thumbnail key={file.path} file={file} onRemove={() => remove(file)} />
            ))}
            {files.length < maxFiles && (
              <button
                type="button"
                aria-label={t("mediaAddImages", { field: label })}
                className="focus-ring grid size-16 place-items-center rounded-md border border-input border-dashed text-gray-500 hover:bg-gray-50"
                onClick={pick}
              >
                <PlusIcon aria-hidden size={16} />
              </button>
            )}
          </div>
          <p className="flex items-center gap-1 text-muted-foreground text-xs">
            {t("mediaUploadedImages", { field: label, uploaded: files.length, max: maxFiles })}
            <HelpIcon text={help} />
          </p>
        </div>
      )}
    </div>
  );
}

/**
 * Shows one file, with its name given as the fallback for the picture.
 */
function Thumbnail({ file: { name, previewUrl }, onRemove }: { file: MediaFileValue; onRemove(): void }) {
  const { t } = useTranslation("common");
  // The remove button is transparent until hover or focus, but it stays in the layout. That keeps
  // it in the tab order, so it can be reached from the keyboard and shows itself once focused.
  return (
    <div title={name} className="group relative size-16 rounded-md border border-border bg-gray-50">
      <ImageWithFallback
        src={previewUrl}
        alt={name}
        className="size-full rounded-[inherit] object-cover"
        fallback={<span className="wrap-anywhere m-1 line-clamp-3 text-muted-foreground text-xs">{name}</span>}
      />
      <button
        type="button"
        aria-label={t("mediaRemoveFile", { name })}
        className="focus-ring absolute -top-1.5 -right-1.5 grid size-5 place-items-center rounded-full bg-gray-700 text-white opacity-0 focus:opacity-100 group-hover:opacity-100"
        onClick={onRemove}
      >
        <XIcon aria-hidden size={10} weight="bold" />
      </button>
    </div>
  );
}
