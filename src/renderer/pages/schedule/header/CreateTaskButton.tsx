import { CaretDownIcon } from "@phosphor-icons/react/CaretDown";
import { PlusIcon } from "@phosphor-icons/react/Plus";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from "../../../ui-kit/overlays/DropdownMenu.tsx";
import { createViaChat } from "./createViaChat.ts";

export function CreateTaskButton({ onCreateManually }: { onCreateManually(): void }) {
  const { t } = useTranslation("schedule");
  const create = () => createViaChat(t("createScheduledTaskPrompt"));
  return (
    <div className="flex">
      <Button className="rounded-r-none" onClick={create}>
        <PlusIcon aria-hidden size={16} weight="bold" />
        {t("createViaChat")}
      </Button>
      <DropdownMenu>
        <DropdownMenuTrigger
          render={<Button aria-label={t("moreActions")} className="ml-px w-8 rounded-l-none px-0" />}
        >
          <CaretDownIcon aria-hidden size={16} weight="bold" />
        </DropdownMenuTrigger>
        <DropdownMenuContent align="end" className="w-max min-w-40">
          <DropdownMenuItem onClick={create}>{t("createViaChat")}</DropdownMenuItem>
          <DropdownMenuItem onClick={onCreateManually}>{t("createManually")}</DropdownMenuItem>
        </DropdownMenuContent>
      </DropdownMenu>
    </div>
  );
}
