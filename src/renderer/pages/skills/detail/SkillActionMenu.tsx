/*
 * Shows the menu of actions for one skill, chosen by its kind and state. Copying is offered for
 * each skill, while editing, opening the folder and deleting are kept for personal ones. Some
 * actions run at once; copy and delete only set which dialog is shown. The dialogs are drawn
 * beside the menu, not inside it, so they don't go away when it closes.
 */
import type { Icon } from "@phosphor-icons/react";
import { ChatCircleIcon } from "@phosphor-icons/react/ChatCircle";
import { CopyIcon } from "@phosphor-icons/react/Copy";
import { DotsThreeIcon } from "@phosphor-icons/react/DotsThree";
import { FolderOpenIcon } from "@phosphor-icons/react/FolderOpen";
import { PencilSimpleIcon } from "@phosphor-icons/react/PencilSimple";
import { TrashIcon } from "@phosphor-icons/react/Trash";
import { useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { IconButton } from "../../../ui-kit/controls/IconButton.tsx";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  type DropdownMenuItemProps,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from "../../../ui-kit/overlays/DropdownMenu.tsx";
import { addSkillToChat, buildEditSkillRequest, openSkillChatRequest } from "../service/skillActions.ts";
import { CopySkillDialog } from "./CopySkillDialog.tsx";
import { DeleteSkillDialog } from "./DeleteSkillDialog.tsx";
import type { SkillDetailItem } from "./SkillDetailItem.ts";
import { showInFolder } from "./skillFiles.ts";

export function SkillActionMenu({ skill }: { skill: SkillDetailItem }) {
  const { t } = useTranslation("skills");
  // One value serves both dialogs, so they can't be open together; undefined means that neither
  // is.
  const [dialog, setDialog] = useState<"copy" | "delete">();
  const isPersonal = skill.kind === "personal";
  // A personal skill that is switched off can still be copied, shown in its folder and deleted,
  // but not edited in chat.
  const canEdit = isPersonal && skill.enabled;
  // Closing takes the dialog out of the tree, and its state with it: a name typed into the copy
  // dialog is gone when that is opened again.
  const close = () => setDialog(undefined);
  return (
    <>
      <DropdownMenu>
        <DropdownMenuTrigger render={<IconButton label={t("openSkillActions", { title: skill.title })} />}>
          <DotsThreeIcon size={18} weight="bold" />
        </DropdownMenuTrigger>
        <DropdownMenuContent align="end" className="w-auto min-w-47">
          {skill.canUseInChat && item(ChatCircleIcon, t("useMenuAction"), () => addSkillToChat(skill))}
          {canEdit && item(PencilSimpleIcon, t("editInChat"), () => openSkillChatRequest(buildEditSkillRequest(skill)))}
          {canEdit && <DropdownMenuSeparator />}
          {item(CopyIcon, t(isPersonal ? "copy" : "copyAsPersonalSkill"), () => setDialog("copy"))}
          {isPersonal && (
            <>
              {item(FolderOpenIcon, t("openMenuAction"), () => showInFolder(skill.skillPath))}
              <DropdownMenuSeparator />
              {item(TrashIcon, t("deleteMenuAction"), () => setDialog("delete"), "destructive")}
            </>
          )}
        </DropdownMenuContent>
      </DropdownMenu>
      {dialog === "copy" && <CopySkillDialog skill={skill} onClose={close} />}
      {dialog === "delete" && <DeleteSkillDialog name={skill.name} onClose={close} />}
    </>
  );
}

/**
 * Called as a function, not used as a component, so the menu gets the DropdownMenuItem itself as
 * its child. Without a variant, the item keeps its default look.
 */
function item(ItemIcon: Icon, text: string, act: () => void, variant?: DropdownMenuItemProps["variant"]) {
  return (
    <DropdownMenuItem variant={variant} onClick={act}>
      <ItemIcon size={14} />
      {text}
    </DropdownMenuItem>
  );
}
