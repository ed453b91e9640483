/*
 * Asks before a skill is deleted, then closes the dialog and the tabs that show the skill. The
 * tabs are closed only after the deletion has succeeded; a failure goes to showSkillError and
 * leaves both the dialog and the tabs open.
 */
import { PERSONAL_SOURCE } from "@korvane/protocol";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { Dialog } from "../../../ui-kit/overlays/Dialog.tsx";
import { workspacePageRegistry } from "../../../workbench/registry/workspacePageRegistry.ts";
import { workspaceTabs } from "../../../workbench/tabs/useWorkspaceTabsStore.ts";
import { showSkillError } from "../service/skillActions.ts";
import { useDeleteSkill } from "../service/skillQueries.ts";

export function DeleteSkillDialog({ name, onClose }: { name: string; onClose(): void }) {
  const { t } = useTranslation("skills");
  const deletion = useDeleteSkill();

  function confirm() {
    // A second confirmation during the deletion would send the same name again.
    if (deletion.isPending) return;
    deletion.mutateAsync(name).then(() => {
      onClose();
      closeTabsOf(name);
    }, showSkillError);
  }

  return (
    <Dialog
      open
      title={t("confirmDeleteSkillTitle", { title: name })}
      onOpenChange={onClose}
      cancelText={t("cancel")}
      onCancel={onClose}
      confirmText={t("confirmDelete")}
      confirmButtonVariant="destructive"
      onConfirm={confirm}
    />
  );
}

/** There may be two: the library opens one with the source, and a copy its own without. */
function closeTabsOf(skillName: string): void {
  const { resourceKey } = workspacePageRegistry["skill-detail"];
  // Both keys come from the page's own resourceKey, so they match the open tabs however that
  // builds them. Tabs of the same skill name under another source stay open.
  const keys = [resourceKey({ skillName }), resourceKey({ skillName, skillSource: PERSONAL_SOURCE })];
  const { tabs, closeTab } = workspaceTabs();
  for (const tab of tabs) if (keys.some((key) => key === tab.resourceKey)) closeTab(tab.id);
}
