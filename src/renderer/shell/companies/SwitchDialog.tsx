/*
 * Renders the question before an account or company switch, with texts chosen by kind. It is open
 * for as long as it is mounted: closing it merely calls onCancel, and the caller has to take it
 * away. The text is cut before its last sentence, so that the note about store browsers stands
 * between the consequences and the question.
 */
import { useTranslation } from "../../i18n/useTranslation.ts";
import { Button } from "../../ui-kit/controls/Button.tsx";
import { Dialog } from "../../ui-kit/overlays/Dialog.tsx";
import { StoresCloseNote } from "./StoresCloseNote.tsx";

interface SwitchDialogProps {
  kind: "account" | "company";
  /**
   * Without a name, the general text of the kind is shown.
   */
  companyName?: string | null;
  /** The switch runs: the dialog can't be closed. */
  isSwitching: boolean;
  onConfirm(): void;
  /**
   * Also called by the close button, Escape and a click outside, not just by the cancel button.
   */
  onCancel(): void;
}

const TEXT_KEYS = {
  account: {
    title: "confirmSwitchAccount",
    body: "switchAccountConfirmation",
    confirm: "confirmSwitch",
    busy: "switchingAccount",
  },
  company: {
    title: "confirmSwitchCompany",
    body: "switchCompanyConfirmation",
    confirm: "continueSwitchCompany",
    busy: "switching",
  },
} as const;

/** Asks before a switch that ends running work. */
export function SwitchDialog({ kind, companyName, isSwitching, onConfirm, onCancel }: SwitchDialogProps) {
  const { t, language } = useTranslation("common");
  const { title, body, confirm, busy } = TEXT_KEYS[kind];
  // A name selects the company text whatever the kind is, so an account switch must not pass one.
  // The text is then split by sentence: "Work will end. Continue?" has its last sentence at index
  // 15, so "Work will end." comes before the note and "Continue?" after it. A single sentence
  // starts at 0 and stands wholly after the note.
  const text = companyName ? t("switchCompanyConfirmationWithName", { companyName }) : t(body);
  // Its last sentence is the question, which comes after all that will happen.
  const question = [...new Intl.Segmenter(language, { granularity: "sentence" }).segment(text)].at(-1)?.index ?? 0;
  return (
    <Dialog.Root open onOpenChange={onCancel} closeOnEscape={!isSwitching} disablePointerDismissal={isSwitching}>
      <Dialog.Backdrop />
      <Dialog.Popup variant="warning">
        {!isSwitching && <Dialog.Close aria-label={t("close")} />}
        <Dialog.Header>
          <Dialog.Title>{t(title)}</Dialog.Title>
        </Dialog.Header>
        <Dialog.Description className="wrap-anywhere whitespace-pre-line">
          {text.slice(0, question).trimEnd()}
          <StoresCloseNote />
          <span className="mt-3 block">{text.slice(question)}</span>
        </Dialog.Description>
        <Dialog.Footer>
          <Button variant="outline" disabled={isSwitching} onClick={onCancel}>
            {t("cancel")}
          </Button>
          <Button loading={isSwitching} disabled={isSwitching} onClick={onConfirm}>
            {t(isSwitching ? busy : confirm)}
          </Button>
        </Dialog.Footer>
      </Dialog.Popup>
    </Dialog.Root>
  );
}
