/*
 * Shows the current project on a small button and opens a menu whose one action asks the caller
 * for a new project. The selection belongs to the caller: nothing is stored here, and the label
 * follows the selectedProject prop.
 */
import { FolderSimpleIcon } from "@phosphor-icons/react/FolderSimple";
import { PlusIcon } from "@phosphor-icons/react/Plus";
import { useTranslation } from "../../../../i18n/useTranslation.ts";
import { Dropdown } from "../../../../ui-kit/overlays/Dropdown.tsx";
import type { SelectedProject } from "../withProjectBinding.ts";

export interface ProjectPickerMenuProps {
  /**
   * While undefined, the button shows a general prompt and the menu has no heading.
   */
  selectedProject: SelectedProject | undefined;
  onPickNew(): void;
}

/** The folder in which the agent works, and the way to choose one. */
export function ProjectPickerMenu({ selectedProject, onPickNew }: ProjectPickerMenuProps) {
  const { t } = useTranslation("chat");
  // The button may shrink below the width of its text (min-w-0), which is what lets a long project
  // name be cut off with an ellipsis.
  const trigger = (
    <button
      type="button"
      className="focus-ring flex h-6 min-w-0 items-center gap-1.5 rounded-sm px-1.5 hover:bg-gray-50 data-popup-open:bg-gray-100"
    >
      <FolderSimpleIcon aria-hidden size={14} className="shrink-0" />
      <span className="truncate">{selectedProject?.name ?? t("editor.workInProject")}</span>
    </button>
  );
  // The heading is a plain div and not a menu item, so it can't be pressed or reached with the
  // arrow keys. Its title gives the full path, since only the name is written out.
  return (
    <Dropdown.Root modal={false}>
      <Dropdown.Trigger render={trigger} />
      <Dropdown.Popup placement="topLeft" className="w-60">
        {selectedProject && (
          <div
            title={selectedProject.path}
            className="-mx-1 mb-1 flex h-9 items-center gap-2 border-b px-3 pb-1 font-medium"
          >
            <FolderSimpleIcon aria-hidden size={16} className="shrink-0 text-gray-600" />
            <span className="truncate">{selectedProject.name}</span>
          </div>
        )}
        <Dropdown.Item onClick={onPickNew}>
          <PlusIcon aria-hidden size={16} className="text-gray-600" />
          {t("project.newProject")}
        </Dropdown.Item>
      </Dropdown.Popup>
    </Dropdown.Root>
  );
}
