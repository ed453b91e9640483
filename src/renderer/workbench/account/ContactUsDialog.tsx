/*
 * Shows a picture of a code through which the user can reach a consultant. The owner controls
 * whether the dialog is open, and the picture comes from the page settings.
 */
import { HeadsetIcon } from "@phosphor-icons/react/Headset";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { pageSettings } from "../../shell/pageSettings.ts";
import { Dialog } from "../../ui-kit/overlays/Dialog.tsx";

/** Offered only where a picture of the code is configured. */
export function ContactUsDialog(dialog: { open: boolean; onOpenChange(open: boolean): void }) {
  const { t } = useTranslation("common");
  // Both props go straight to the root, so the close button, like other ways of closing, ends in
  // the owner's onOpenChange; no open state is kept here.
  return (
    <Dialog.Root {...dialog}>
      <Dialog.Backdrop />
      <Dialog.Popup className="max-w-93 p-0">
        <Dialog.Header className="mb-0 h-14 flex-row items-center gap-2 border-b px-6">
          <HeadsetIcon size={20} className="text-gray-600" />
          <Dialog.Title>{t("contactUs")}</Dialog.Title>
          <Dialog.Close className="static ml-auto" />
        </Dialog.Header>
        <Dialog.Content className="flex flex-col items-center gap-4 p-6 text-center">
          <Dialog.Description>{t("contactConsultantDescription")}</Dialog.Description>
          <ConsultantCode />
        </Dialog.Content>
      </Dialog.Popup>
    </Dialog.Root>
  );
}

/**
 * Uses the picture's address without checking that it is configured. The account menu does that
 * check before it offers its item, and any other way into this dialog needs the same condition.
 */
function ConsultantCode() {
  const { t } = useTranslation("common");
  return (
    <>
      <img
        src={pageSettings().contactQrImage.url}
        alt={t("consultantQrCode")}
        className="size-40 rounded-xl border object-contain"
      />
      <div className="flex flex-col gap-1">
        <p className="font-semibold text-foreground">{t("addConsultantOnWechat")}</p>
        <p>{t("oneToOneService")}</p>
      </div>
    </>
  );
}
