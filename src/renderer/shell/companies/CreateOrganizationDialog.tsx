/*
 * Asks for a name and creates an organization with it. The container supplies the creation and
 * then the caller's follow-up as one promise, and the dialog stays busy until that promise
 * settles. Success clears the form and closes it; failure leaves it open with the typed name and
 * the error at the field. While it is busy, Escape, outside clicks and both closing buttons are
 * out of use.
 */
import { type SyntheticEvent, useEffect, useRef, useState } from "react";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { Button } from "../../ui-kit/controls/Button.tsx";
import { Field, FieldError, FieldLabel } from "../../ui-kit/controls/Field.tsx";
import { Input } from "../../ui-kit/controls/Input.tsx";
import { toast } from "../../ui-kit/feedback/toast.ts";
import { Dialog } from "../../ui-kit/overlays/Dialog.tsx";
import { callFailureText } from "../http/callFailureText.ts";
import { useLastingState } from "../state/lastingState.tsx";
import { useCreateOrganization } from "./companyList.ts";

interface DialogState {
  open: boolean;
  onOpenChange(open: boolean): void;
}

const FIELD_ID = "create-organization-name";

export function CreateOrganizationDialogContainer({
  onCreated,
  ...dialog
}: DialogState & { onCreated(companyId: string, name: string): unknown }) {
  const { mutateAsync } = useCreateOrganization();
  // The caller gets the id and name from the answer, not the typed text. Its follow-up is awaited,
  // so a rejection there reaches the dialog just as one from the creation does.
  async function create(name: string): Promise<void> {
    const company = await mutateAsync(name);
    await onCreated(company.companyId, company.name);
  }
  return <CreateOrganizationDialog {...dialog} onCreate={create} />;
}

export function CreateOrganizationDialog({
  open,
  onOpenChange,
  onCreate,
}: DialogState & { onCreate(name: string): Promise<void> }) {
  const { t } = useTranslation("common");
  const field = useRef<HTMLInputElement>(null);
  const [name, setName] = useLastingState("organization-name", "");
  const [failure, setFailure] = useState("");
  const [isCreating, setCreating] = useState(false);
  // A name of spaces alone counts as empty. The same value guards the button and submit, so a
  // second submit during creation does nothing.
  const canCreate = name.trim() !== "" && !isCreating;

  // The field lost the focus while it was disabled, and another Enter would land on the close button.
  useEffect(() => {
    // Waits for isCreating to fall, because a disabled input can't take the focus; the failure is
    // set before that.
    if (failure && !isCreating) field.current?.focus();
  }, [failure, isCreating]);

  // Cancel, the dialog's own closing and success all come through here, so the next opening starts
  // without an old name or error. It reports false whatever the dialog passes to it.
  function close(): void {
    setName("");
    setFailure("");
    onOpenChange(false);
  }

  async function submit(event: SyntheticEvent): Promise<void> {
    // Otherwise the browser would submit the form itself and load the page anew.
    event.preventDefault();
    if (!canCreate) return;
    setFailure("");
    setCreating(true);
    try {
      // Surrounding spaces are not sent: " Acme " goes out as "Acme".
      await onCreate(name.trim());
      toast.success(t("organizationCreated"));
      close();
    } catch (error) {
      // An empty text falls back as well, hence || and not ??. The description must not be empty,
      // since the field's error state and the return of the focus both depend on it.
      const description = callFailureText(error) || t("createOrganizationFailed");
      toast.error({ title: t("createOrganizationFailed"), description });
      setFailure(description);
    } finally {
      setCreating(false);
    }
  }

  return (
    <Dialog.Root open={open} onOpenChange={close} closeOnEscape={!isCreating} disablePointerDismissal={isCreating}>
      <Dialog.Backdrop />
      <Dialog.Popup>
        {!isCreating && <Dialog.Close aria-label={t("close")} />}
        <Dialog.Header>
          <Dialog.Title>{t("createOrganization")}</Dialog.Title>
        </Dialog.Header>
        <form className="mt-4" onSubmit={submit}>
          <Field>
            <FieldLabel htmlFor={FIELD_ID}>{t("organizationName")}</FieldLabel>
            <Input
              ref={field}
              id={FIELD_ID}
              autoComplete="off"
              value={name}
              disabled={isCreating}
              error={failure !== ""}
              onChange={(event) => setName(event.target.value)}
            />
            <FieldError>{failure}</FieldError>
          </Field>
          <Dialog.Footer>
            <Button variant="outline" disabled={isCreating} onClick={close}>
              {t("cancel")}
            </Button>
            <Button type="submit" disabled={!canCreate} loading={isCreating}>
              {t(isCreating ? "creatingOrganization" : "create")}
            </Button>
          </Dialog.Footer>
        </form>
      </Dialog.Popup>
    </Dialog.Root>
  );
}
