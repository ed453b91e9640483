/*
 * Shows the member's avatar and replaces it with a new picture. The button opens a hidden file
 * input, choose checks the file and makes an address for it, and that address brings up the crop
 * dialog. The cropped result comes back to save, which uploads it and passes the new URL to the
 * owner. Clearing the address closes the dialog and, through the effect, releases the file.
 */
import { UploadSimpleIcon } from "@phosphor-icons/react/UploadSimple";
import { type ChangeEvent, lazy, Suspense, useEffect, useRef, useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { useObjectStorageUpload } from "../../../shell/uploads/useObjectStorageUpload.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { Avatar } from "../../../ui-kit/display/Avatar.tsx";
import { toast } from "../../../ui-kit/feedback/toast.ts";
import type { MemberProfile } from "./memberProfile.ts";

/**
 * Loaded when a picture is first shown for cropping, so the cropper doesn't weigh on the settings
 * page. lazy needs a default export, hence the wrapping.
 */
const AvatarCropDialog = lazy(async () => ({ default: (await import("./AvatarCropDialog.tsx")).AvatarCropDialog }));

/**
 * Used twice: as a filter for the file chooser, which users can get around, and for the check in
 * choose.
 */
const PICTURE_TYPES = ["image/jpeg", "image/png"];
/**
 * A file of exactly 2097152 bytes still passes.
 */
const LARGEST_PICTURE = 2 * 1024 * 1024;

interface AvatarSettingProps {
  profile: MemberProfile | undefined;
  onSave(avatarUrl: string): Promise<void>;
}

export function AvatarSetting({ profile, onSave }: AvatarSettingProps) {
  const { t } = useTranslation("settings");
  const { upload, isUploading } = useObjectStorageUpload();
  const chooser = useRef<HTMLInputElement>(null);
  /** The address of the one that is being cropped. */
  const [picture, setPicture] = useState<string>();
  // The cleanup runs when the address changes and when the component goes away, so no way of
  // closing the dialog has to release it itself.
  useEffect(() => {
    // Until then, the address keeps the file in memory.
    if (picture) return () => URL.revokeObjectURL(picture);
  }, [picture]);
  const { avatarUrl, displayName } = profile ?? {};
  // Destructuring takes the first whole character, so an emoji isn't cut in half. "anna" gives
  // "a", shown as "A"; with no name it is "?".
  const [initial = "?"] = displayName ?? "";

  function choose({ target }: ChangeEvent<HTMLInputElement>): void {
    const file = target.files?.[0];
    if (!file) return;
    // A wrong type is reported before the size, so a file that fails both gives one message.
    if (!PICTURE_TYPES.includes(file.type)) toast.error(t("onlyJpgOrPngImagesAreSupported"));
    else if (file.size > LARGEST_PICTURE) toast.error(t("imageSizeMustBe2mbOrSmaller"));
    else setPicture(URL.createObjectURL(file));
    // So that the same file can be chosen again.
    target.value = "";
  }

  // Handles its own failures, so the dialog's catch doesn't add a second toast for them.
  async function save(avatar: Blob): Promise<void> {
    try {
      const { url } = await upload(new File([avatar], "avatar.jpg", { type: "image/jpeg" }), "avatar");
      // Needs the URL from the upload, so a failed upload leaves the profile as it was.
      await onSave(url);
    } catch {
      toast.error(t("failedToUploadAvatar"));
    }
    // Closes the dialog after success and failure alike; after a failure the picture has to be
    // chosen again.
    setPicture(undefined);
  }

  return (
    <div className="flex flex-col gap-2">
      <h3 className="font-medium">{t("avatar")}</h3>
      <div className="flex items-center gap-4">
        <Avatar
          width={64}
          height={64}
          className="text-xl"
          src={avatarUrl?.startsWith("http") ? avatarUrl : null}
          fallback={initial.toUpperCase()}
        />
        <div className="flex flex-col items-start gap-1.5">
          <Button variant="outline" loading={isUploading} disabled={!profile} onClick={() => chooser.current?.click()}>
            <UploadSimpleIcon aria-hidden size={16} />
            {t("uploadImage")}
          </Button>
          <p className="text-muted-foreground text-xs">{t("jpgOrPngMax2mb")}</p>
        </div>
        <input ref={chooser} hidden type="file" accept={PICTURE_TYPES.join()} onChange={choose} />
      </div>
      {picture && (
        <Suspense>
          <AvatarCropDialog picture={picture} onCancel={() => setPicture(undefined)} onSave={save} />
        </Suspense>
      )}
    </div>
  );
}
