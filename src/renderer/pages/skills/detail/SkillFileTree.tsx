/*
 * Lists what can be opened in a skill: the overview, SKILL.md, then the files under folders that
 * open and close. The selection belongs to the parent, which gets the key of a clicked row through
 * onSelect and hands it back as selectedKey. Only the folding is kept here.
 */
import type { Icon } from "@phosphor-icons/react";
import { CaretDownIcon } from "@phosphor-icons/react/CaretDown";
import { FolderIcon } from "@phosphor-icons/react/Folder";
import { PuzzlePieceIcon } from "@phosphor-icons/react/PuzzlePiece";
import { uniq, xor } from "es-toolkit";
import { useState } from "react";
import { lookupFileType } from "../../../files/lookupFileType.ts";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { cn } from "../../../ui-kit/cn.ts";
import type { SkillDetailItem } from "./SkillDetailItem.ts";

/** Every other key is a file's path. */
export const OVERVIEW_KEY = "__overview__";
export const SKILL_MD_KEY = "__skill_md__";

interface SkillFileTreeProps {
  skill: SkillDetailItem;
  selectedKey: string;
  onSelect(key: string): void;
}

const ROW = "focus-ring flex h-9 w-full items-center gap-2 rounded-md px-2 text-left hover:bg-gray-50";

export function SkillFileTree({ skill, selectedKey, onSelect }: SkillFileTreeProps) {
  const { t } = useTranslation("skills");
  // Holds the closed folders, not the open ones, so each folder starts open, also one that first
  // turns up in a later read. The toggle's xor adds a name that is missing and removes one that is
  // there.
  const [collapsed, setCollapsed] = useState<string[]>([]);
  // Files are keyed by path because labels can repeat: "scripts/a/run.sh" and "scripts/b/run.sh"
  // are both "run.sh" under "scripts". Where no icon is given, the label decides it.
  const row = (key: string, label: string, RowIcon: Icon = lookupFileType(label).Icon) => (
    <button
      key={key}
      type="button"
      title={label}
      aria-current={key === selectedKey}
      onClick={() => onSelect(key)}
      className={cn(ROW, "aria-[current=true]:bg-gray-100 aria-[current=true]:font-medium")}
    >
      <RowIcon size={16} className="shrink-0 text-gray-500" />
      <span className="truncate">{label}</span>
    </button>
  );
  return (
    <nav
      aria-label={skill.name}
      className="@2xl:w-60 w-1/3 shrink-0 space-y-0.5 overflow-y-auto border-border border-r px-2 py-4"
    >
      {row(OVERVIEW_KEY, skill.name, PuzzlePieceIcon)}
      {row(SKILL_MD_KEY, t("skillMd"))}
      {uniq(skill.fileTree.map(({ group }) => group)).map((group) => {
        // Folders come in the order of their first file, and files that were scattered in the list
        // are gathered under their folder in the order they had.
        const files = skill.fileTree.filter((file) => file.group === group);
        const isOpen = !collapsed.includes(group);
        return (
          <div key={group}>
            <button
              type="button"
              aria-label={t("toggleFolder", { group })}
              aria-expanded={isOpen}
              onClick={() => setCollapsed(xor(collapsed, [group]))}
              className={ROW}
            >
              <FolderIcon size={16} className="shrink-0 text-gray-500" />
              <span className="flex-1 truncate">{group}</span>
              <CaretDownIcon size={12} weight="bold" className={cn("text-gray-500", !isOpen && "-rotate-90")} />
            </button>
            {isOpen && <div className="pl-4">{files.map(({ absolutePath, label }) => row(absolutePath, label))}</div>}
          </div>
        );
      })}
    </nav>
  );
}
