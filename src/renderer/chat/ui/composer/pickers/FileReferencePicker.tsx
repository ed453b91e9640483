/*
 * Draws one list of files as two tabs while the highlight keeps counting through the whole list.
 * The store supplies items and highlight; the shown tab is local state that is corrected during
 * render whenever the current file changes. Picking a tab by hand moves the highlight into it, so
 * both stay in step.
 */
import { FileTextIcon } from "@phosphor-icons/react/FileText";
import { ImageIcon } from "@phosphor-icons/react/Image";
import { useState } from "react";
import { useStore } from "zustand";
import { useTranslation } from "../../../../i18n/useTranslation.ts";
import { Tabs, TabsContent, TabsList, TabsTrigger } from "../../../../ui-kit/navigation/Tabs.tsx";
import type { FileChoice } from "./FileChoice.ts";
import { type FileReferenceItem, isImageReference } from "./fileReferences.ts";
import { PickerNotice, PickerRow, scrollIntoList } from "./PickerPopup.tsx";

export interface FileReferencePickerProps {
  choice: FileChoice;
  onSelect(item: FileReferenceItem): void;
}

const tabOf = ({ kind }: FileReferenceItem) => (kind === "artifact" ? "generated" : "reference");

/** The files that "@" can name, on two tabs. The tab follows the highlight, which runs through both. */
export function FileReferencePicker({ choice, onSelect }: FileReferencePickerProps) {
  const { t } = useTranslation("chat");
  const { items, highlightedIndex } = useStore(choice.state);
  // Without a highlight the first item decides the tab. In an empty list this is undefined.
  const current = items[Math.max(highlightedIndex, 0)];
  const [shown, setShown] = useState({ current, tab: current ? tabOf(current) : "generated" });
  // Setting state during render makes React render again before it shows the old tab. Storing the
  // current file along with the tab ends the loop, as the condition is then false.
  if (current && current !== shown.current) setShown({ current, tab: tabOf(current) });

  function showTab(tab: string) {
    // The current file is kept here so that the correction above doesn't undo the choice: a tab
    // without files can then stay open, although the highlight remains on the other one.
    setShown({ current, tab });
    const first = items.findIndex((item) => tabOf(item) === tab);
    if (first >= 0) choice.highlight(first);
  }

  // The index must be the one in the full list, since the highlight counts there. Filtering first
  // would renumber the rows of the second tab.
  const rows = items.flatMap((item, index) => {
    if (tabOf(item) !== shown.tab) return [];
    const Icon = isImageReference(item) ? ImageIcon : FileTextIcon;
    const highlighted = index === highlightedIndex;
    return (
      <PickerRow
        key={item.locator}
        ref={highlighted ? scrollIntoList : undefined}
        highlighted={highlighted}
        // Two folders of a project may hold files of one name.
        title={item.locatorType === "filePath" ? item.locator : undefined}
        onClick={() => onSelect(item)}
      >
        <Icon aria-hidden size={16} />
        <span className="truncate">{item.title}</span>
      </PickerRow>
    );
  });

  // The key on the content gives each tab a new element, so one tab doesn't take over the scroll
  // position of the other.
  return (
    <Tabs variant="underline" value={shown.tab} onValueChange={showTab}>
      <TabsList className="gap-4 px-3">
        <TabsTrigger value="generated" className="h-9 text-xs">
          {t("fileRef.generatedFiles")}
        </TabsTrigger>
        <TabsTrigger value="reference" className="h-9 text-xs">
          {t("fileRef.referenceAttachments")}
        </TabsTrigger>
      </TabsList>
      <TabsContent key={shown.tab} value={shown.tab} className="max-h-66 scroll-py-1 overflow-y-auto p-1">
        {rows.length > 0 ? rows : <PickerNotice>{t("fileRef.noFiles")}</PickerNotice>}
      </TabsContent>
    </Tabs>
  );
}
