/*
 * A laptop button that opens a popover with the places where a chat can run. The rows are built
 * from one constant list and have no press handlers, so the popover informs and changes nothing.
 * Which row counts as selected is fixed by its name, "local".
 */
import { CheckIcon } from "@phosphor-icons/react/Check";
import { CloudIcon } from "@phosphor-icons/react/Cloud";
import { LaptopIcon } from "@phosphor-icons/react/Laptop";
import { useTranslation } from "../../../../i18n/useTranslation.ts";
import { IconButton } from "../../../../ui-kit/controls/IconButton.tsx";
import { Popover, PopoverContent, PopoverTitle, PopoverTrigger } from "../../../../ui-kit/overlays/Popover.tsx";

/**
 * The names are also parts of translation keys: "cloud" reads editor.runLocation.cloud and
 * editor.runLocation.cloudDescription. A new entry therefore needs both texts, and "as const"
 * keeps the names literal so that the keys can be checked by type.
 */
const LOCATIONS = [
  { name: "local", Icon: LaptopIcon },
  { name: "cloud", Icon: CloudIcon },
] as const;

/** Says where a chat runs. There is nothing to choose yet: it is always the user's computer. */
export function RunLocationMenu() {
  const { t } = useTranslation("chat");
  const trigger = (
    <IconButton label={t("editor.runLocation.trigger")} className="size-6 rounded-sm data-popup-open:bg-gray-100">
      <LaptopIcon aria-hidden size={14} />
    </IconButton>
  );
  // The comparison with "local" decides four things for a row: whether Tab reaches it, whether it
  // is announced as selected, whether it is dimmed as disabled, and whether it has the check mark.
  // They have to change together.
  return (
    <Popover>
      <PopoverTrigger render={trigger} />
      <PopoverContent side="top" align="end" sideOffset={8} className="w-77.5 gap-0 p-1">
        <PopoverTitle className="px-2 py-1.5 text-gray-600 text-xs">{t("editor.runLocation.title")}</PopoverTitle>
        <div role="listbox" aria-label={t("editor.runLocation.title")}>
          {LOCATIONS.map(({ name, Icon }) => (
            <div
              key={name}
              role="option"
              tabIndex={name === "local" ? 0 : -1}
              aria-selected={name === "local"}
              aria-disabled={name !== "local"}
              className="focus-ring flex items-center gap-2 rounded-md px-2 py-1.5 aria-disabled:opacity-50"
            >
              <Icon aria-hidden size={16} className="mt-0.5 shrink-0 self-start text-gray-600" />
              <span className="min-w-0 flex-1">
                <span className="block text-sm">{t(`editor.runLocation.${name}`)}</span>
                <span className="block text-muted-foreground">{t(`editor.runLocation.${name}Description`)}</span>
              </span>
              {name === "local" && <CheckIcon aria-hidden size={14} weight="bold" className="text-primary" />}
            </div>
          ))}
        </div>
      </PopoverContent>
    </Popover>
  );
}
