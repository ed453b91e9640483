/*
 * Lets the user move and zoom a picture under a round mask and hands the chosen square on as a
 * finished avatar. The cropper reports the chosen area, save has cropAvatarImage cut it out, and
 * the owner's onSave takes the result. The stylesheet is imported here because the cropper is told
 * not to inject its own. Closing is left to the owner throughout.
 */
import "react-easy-crop/react-easy-crop.css";
import { MinusIcon } from "@phosphor-icons/react/Minus";
import { PlusIcon } from "@phosphor-icons/react/Plus";
import { clamp, round } from "es-toolkit";
import { useState } from "react";
import Cropper from "react-easy-crop";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { IconButton } from "../../../ui-kit/controls/IconButton.tsx";
import { toast } from "../../../ui-kit/feedback/toast.ts";
import { Dialog } from "../../../ui-kit/overlays/Dialog.tsx";
import { type CropArea, cropAvatarImage } from "./cropAvatarImage.ts";

const AVATAR_SIZE = 256;
/**
 * Shared by the cropper, the buttons and the slider, which takes the three values as its
 * attributes of the same names.
 */
const ZOOM = { min: 1, max: 3, step: 0.1 };

interface AvatarCropDialogProps {
  /** The address of the picture. */
  picture: string;
  onCancel(): void;
  /** Gets the finished avatar. The dialog is closed by its owner. */
  onSave(avatar: Blob): Promise<void>;
}

export function AvatarCropDialog({ picture, onCancel, onSave }: AvatarCropDialogProps) {
  const { t } = useTranslation("settings");
  const [position, setPosition] = useState({ x: 0, y: 0 });
  const [zoom, setZoom] = useState(ZOOM.min);
  // In pixels of the picture, which is the cropper's second argument; the first is in percent. It
  // is undefined until the first report, and saving is disabled for as long.
  const [area, setArea] = useState<CropArea>();
  // Also keeps the dialog from being closed while the avatar is on its way.
  const [isSaving, setSaving] = useState(false);
  // Rounding removes the error of binary fractions: 1.1 + 0.1 gives 1.2000000000000002 and becomes
  // 1.2. Clamping keeps a step from 3 at 3.
  const zoomBy = (step: number) => setZoom(clamp(round(zoom + step, 2), ZOOM.min, ZOOM.max));

  async function save(): Promise<void> {
    if (!area) return;
    setSaving(true);
    try {
      // Cutting and saving share one try, so a picture that can't be cut is reported like a failed
      // save.
      await onSave(await cropAvatarImage(picture, area, AVATAR_SIZE));
    } catch {
      toast.error(t("failedToUploadAvatar"));
    }
    // Reached after a failure too, so the user can try again or cancel.
    setSaving(false);
  }

  // Called when the picture can't be loaded, such as a file that has the right type but broken
  // content. There is nothing to crop then, so the dialog goes away.
  function refusePicture(): void {
    toast.error(t("failedToUploadAvatar"));
    onCancel();
  }

  return (
    <Dialog.Root open onOpenChange={() => isSaving || onCancel()} disablePointerDismissal>
      <Dialog.Backdrop />
      <Dialog.Popup>
        <Dialog.Close />
        <Dialog.Header>
          <Dialog.Title>{t("uploadAvatar")}</Dialog.Title>
        </Dialog.Header>
        <div className="relative mt-4 h-75 overflow-hidden rounded-md bg-gray-100">
          <Cropper
            disableAutomaticStylesInjection
            image={picture}
            aspect={1}
            cropShape="round"
            crop={position}
            zoom={zoom}
            minZoom={ZOOM.min}
            maxZoom={ZOOM.max}
            onCropChange={setPosition}
            onZoomChange={setZoom}
            onCropComplete={(_, pixels) => setArea(pixels)}
            mediaProps={{ onError: refusePicture }}
          />
        </div>
        <div className="mt-4 flex items-center gap-2">
          <IconButton label={t("zoomOut")} onClick={() => zoomBy(-ZOOM.step)}>
            <MinusIcon size={16} />
          </IconButton>
          <input
            type="range"
            aria-label={t("zoom")}
            className="focus-ring h-5 flex-1 rounded-sm accent-primary"
            {...ZOOM}
            value={zoom}
            onChange={({ target }) => setZoom(target.valueAsNumber)}
          />
          <IconButton label={t("zoomIn")} onClick={() => zoomBy(ZOOM.step)}>
            <PlusIcon size={16} />
          </IconButton>
        </div>
        <Dialog.Footer>
          <Button variant="outline" disabled={isSaving} onClick={onCancel}>
            {t("cancel")}
          </Button>
          <Button disabled={!area} loading={isSaving} onClick={save}>
            {t("saveChanges")}
          </Button>
        </Dialog.Footer>
      </Dialog.Popup>
    </Dialog.Root>
  );
}
