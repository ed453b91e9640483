/*
 * Draws a dropdown with the two authorization preferences and reports the chosen one through
 * `onChange`. It holds no choice of its own: the trigger and the check mark both follow `value`,
 * so a choice shows only when the parent passes it back. Trigger and options take their icon and
 * texts from one shared table.
 */
import type { AuthorizationPreference } from "@korvane/protocol";
import { CheckIcon } from "@phosphor-icons/react/Check";
import { HandPalmIcon } from "@phosphor-icons/react/HandPalm";
import { InfoIcon } from "@phosphor-icons/react/Info";
import { LightningIcon } from "@phosphor-icons/react/Lightning";
import { useTranslation } from "../../../../i18n/useTranslation.ts";
import { cn } from "../../../../ui-kit/cn.ts";
import { Button } from "../../../../ui-kit/controls/Button.tsx";
import { Dropdown } from "../../../../ui-kit/overlays/Dropdown.tsx";
import { Tooltip } from "../../../../ui-kit/overlays/Tooltip.tsx";

export interface AuthorizationPreferencePickerProps {
  value: AuthorizationPreference;
  onChange(value: AuthorizationPreference): void;
  disabled?: boolean;
  /** A change is being saved. */
  pending?: boolean;
}

/**
 * Label and description are translation keys of the "chat" namespace. A further preference needs
 * an entry here, because both lookups take the entry apart without a fallback, and also its own
 * Option in the popup.
 */
const OPTIONS = {
  request_approval: {
    Icon: HandPalmIcon,
    label: "authorization.requestApproval",
    description: "authorization.askDescription",
  },
  auto_execute: {
    Icon: LightningIcon,
    label: "authorization.autoExecute",
    description: "authorization.autoDescription",
  },
} as const;

export function AuthorizationPreferencePicker({
  value,
  onChange,
  disabled,
  pending,
}: AuthorizationPreferencePickerProps) {
  const { t } = useTranslation("chat");
  const { Icon, label } = OPTIONS[value];
  // The accessible name is the fixed hidden text, whatever is chosen, while the current choice is
  // given as the description. The visible label is hidden from assistive technology so that it
  // doesn't join the name, and a narrow composer drops it and keeps the icon.
  const trigger = (
    <Button
      variant="ghost"
      size="sm"
      loading={pending}
      aria-description={t(label)}
      title={t(label)}
      className={cn(
        "relative gap-1 px-1.5 text-xs data-popup-open:bg-gray-100",
        value === "auto_execute" ? "text-warning" : "text-gray-600",
      )}
    >
      <Icon aria-hidden size={16} />
      <span className="sr-only">{t("authorization.preference")}</span>
      <span aria-hidden className="@max-[532px]/composer:hidden">
        {t(label)}
      </span>
    </Button>
  );
  // A running save disables the trigger too, so no second choice can be made before the first has
  // ended.
  return (
    <Dropdown.Root>
      <Dropdown.Trigger render={trigger} disabled={disabled || pending} />
      <Dropdown.Popup placement="topLeft" className="w-61">
        <Option preference="request_approval" {...{ value, onChange }} />
        <Option preference="auto_execute" {...{ value, onChange }} />
      </Dropdown.Popup>
    </Dropdown.Root>
  );
}

/**
 * Choosing the option that is already checked still calls `onChange`; ignoring that is left to the
 * receiver.
 */
function Option({
  preference,
  value,
  onChange,
}: AuthorizationPreferencePickerProps & { preference: AuthorizationPreference }) {
  const { t } = useTranslation("chat");
  const { Icon, label, description } = OPTIONS[preference];
  const isAutomatic = preference === "auto_execute";
  // The info button sits inside the menu item, so it stops its click from bubbling; otherwise
  // asking about the scope would also choose automatic execution. The item carries the same scope
  // text as its description, which makes it available without opening the tooltip.
  return (
    <Dropdown.Item
      onClick={() => onChange(preference)}
      aria-description={isAutomatic ? t("authorization.scope") : undefined}
      className="items-start py-1.5"
    >
      <Icon aria-hidden size={16} className={cn("mt-0.5 shrink-0", isAutomatic ? "text-warning" : "text-gray-600")} />
      <span className="min-w-0 flex-1">
        <span className={cn("block", isAutomatic && "text-warning")}>{t(label)}</span>
        <span className="block text-muted-foreground text-xs">
          {t(description)}
          {isAutomatic && (
            <Tooltip content={t("authorization.scope")} closeOnClick={false}>
              <button
                type="button"
                aria-label={t("authorization.scopeLabel")}
                onClick={(event) => event.stopPropagation()}
                className="focus-ring ml-1 inline-block rounded-full align-text-bottom"
              >
                <InfoIcon aria-hidden size={14} />
              </button>
            </Tooltip>
          )}
        </span>
      </span>
      {preference === value && (
        <CheckIcon
          role="img"
          aria-label={t("authorization.selected")}
          size={14}
          weight="bold"
          className="mt-0.75 shrink-0 text-primary"
        />
      )}
    </Dropdown.Item>
  );
}
