/*
 * Offers a choice between two sources of a reference video and shows the input of the current one.
 * The mode lives in the form's entries and not here, because the check and the prompt read it too,
 * to know which source counts. A link is stored among the values and a file among the files, so
 * switching sends just the new mode. VideoUpload uses the same hook as the picture fields, and
 * ChosenVideo adds a still and a player for the picked file.
 */
import { PlayIcon } from "@phosphor-icons/react/Play";
import { XIcon } from "@phosphor-icons/react/X";
import { useState } from "react";
import { fileExtensionOf } from "../../../files/fileNames.ts";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { cn } from "../../../ui-kit/cn.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { IconButton } from "../../../ui-kit/controls/IconButton.tsx";
import { Input } from "../../../ui-kit/controls/Input.tsx";
import { Dialog } from "../../../ui-kit/overlays/Dialog.tsx";
import { Select } from "../../../ui-kit/select/Select.tsx";
import { asText } from "../form/fieldValues.ts";
import type { MediaFileValue } from "../templates/catalogRecords.ts";
import { MEGABYTE } from "./admitMediaFiles.ts";
import type { MediaControlProps } from "./MediaControlProps.ts";
import { heldValue } from "./MediaEntries.ts";
import { useMediaUpload } from "./useMediaUpload.tsx";

/** A link or a local file. Each is kept while the other is shown. */
export function ReferenceVideoField({ id, ...props }: MediaControlProps & { id: string }) {
  const { field, form, onChange } = props;
  const { t } = useTranslation("common");
  const isLink = form.referenceMode === "link";
  const modes = [
    { value: "link", label: t("mediaLinkImport") },
    { value: "upload", label: t("mediaLocalUpload") },
  ];
  // Select hands over a plain value, while the form accepts two words. Whatever isn't "upload"
  // becomes "link", which also covers an empty choice.
  return (
    <>
      <div className="grid grid-cols-[9rem_minmax(0,1fr)] items-start gap-2">
        <Select
          id={id}
          options={modes}
          value={form.referenceMode}
          onChange={(mode) => onChange({ referenceMode: mode === "upload" ? mode : "link" })}
        />
        {isLink ? (
          <Input
            aria-label={t("mediaVideoLink")}
            placeholder={t("mediaVideoLinkPlaceholder")}
            value={asText(heldValue(form, field))}
            onChange={(event) => onChange({ values: { [field.id]: event.target.value } })}
          />
        ) : (
          <VideoUpload {...props} />
        )}
      </div>
      {isLink && <p className="text-muted-foreground text-xs">{t("mediaVideoLinkHelp")}</p>}
    </>
  );
}

/**
 * The row stays a drop target while a video is shown; what then becomes of a dropped file is up to
 * useMediaUpload.
 */
function VideoUpload(props: MediaControlProps) {
  const { t } = useTranslation("common");
  const { files, input, pick, remove, isDragging, dropProps } = useMediaUpload(props);
  // Only the first file is shown and can be removed, so the field's upload rule has to allow no
  // more than one.
  const [video] = files;
  return (
    <div
      {...dropProps}
      className={cn(
        "flex items-center gap-3 rounded-md border border-input p-0.75",
        isDragging && "border-primary bg-primary-tint",
      )}
    >
      {input}
      {video ? (
        <ChosenVideo video={video} onRemove={() => remove(video)} />
      ) : (
        <>
          <span className="flex-1 truncate pl-2 text-muted-foreground">{t("mediaVideoUploadPlaceholder")}</span>
          <Button variant="outline" size="sm" onClick={pick}>
            {t("mediaUploadVideo")}
          </Button>
        </>
      )}
    </div>
  );
}

function ChosenVideo({ video: { name, size, previewUrl }, onRemove }: { video: MediaFileValue; onRemove(): void }) {
  const { t } = useTranslation("common");
  // Whether the player is open concerns nobody else, so it isn't part of the entries.
  const [isPlaying, setPlaying] = useState(false);
  // Two video elements share one preview address: the small one is muted and asks for metadata
  // only, to serve as a still, and the one in the dialog plays. The address must stay valid as
  // long as the file is listed, which is why MediaScenarioForm releases it after removal and not
  // before. The size is in units of 1024 × 1024 bytes: 1,572,864 bytes are shown as 1.5 MB.
  return (
    <>
      <button
        type="button"
        aria-label={t("mediaVideoPreview", { name })}
        className="focus-ring relative grid h-12 w-16 shrink-0 place-items-center overflow-hidden rounded-sm bg-gray-800 text-white"
        onClick={() => setPlaying(true)}
      >
        <video src={previewUrl} muted preload="metadata" className="absolute size-full object-cover opacity-70" />
        <PlayIcon aria-hidden size={16} weight="fill" className="relative" />
      </button>
      <div className="min-w-0 flex-1">
        <p className="truncate">{name}</p>
        <p className="text-muted-foreground text-xs">{`${fileExtensionOf(name)?.toUpperCase()} · ${(size / MEGABYTE).toFixed(1)} MB`}</p>
      </div>
      <IconButton label={t("mediaRemoveFile", { name })} className="mr-1" onClick={onRemove}>
        <XIcon aria-hidden size={14} />
      </IconButton>
      <Dialog
        open={isPlaying}
        onOpenChange={setPlaying}
        title={name}
        closeable
        closeOnOverlayClick
        className="max-w-180"
      >
        {/* biome-ignore lint/a11y/useMediaCaption: the user's own file, which has none */}
        <video src={previewUrl} controls autoPlay className="mt-2 max-h-[65vh] w-full rounded-md bg-gray-800" />
      </Dialog>
    </>
  );
}
