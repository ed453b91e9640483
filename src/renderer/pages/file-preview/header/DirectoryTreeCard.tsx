/*
 * Shows a folder as the top row of a tree, with a button below that opens the folder outside the
 * preview. The top row only toggles the tree under it, and the entries come from DirectoryTree,
 * which marks the row of the file in the tab.
 */
import { FolderOpenIcon } from "@phosphor-icons/react/FolderOpen";
import { useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { useFilePreviewActions } from "../useFilePreviewActions.ts";
import { DirectoryTree } from "./DirectoryTree.tsx";
import { TreeRow } from "./TreeRow.tsx";

interface DirectoryTreeCardProps {
  directoryPath: string;
  directoryName: string;
  filePath: string;
}

export function DirectoryTreeCard({ directoryPath, directoryName, filePath }: DirectoryTreeCardProps) {
  const { t } = useTranslation("common");
  // Starts open, unlike the folders inside the tree, so the entries are asked for as soon as the
  // card is drawn.
  const [isExpanded, setIsExpanded] = useState(true);
  // Bound to the folder's path, not the file's.
  const { openExternally } = useFilePreviewActions(directoryPath);
  return (
    <>
      <div className="p-1">
        <TreeRow name={directoryName} isExpanded={isExpanded} onClick={() => setIsExpanded(!isExpanded)} />
        {isExpanded && (
          <div className="ml-3 max-h-72 overflow-y-auto border-border border-l pl-1">
            <DirectoryTree directoryPath={directoryPath} filePath={filePath} />
          </div>
        )}
      </div>
      <div className="border-border border-t p-1">
        <Button variant="ghost" size="sm" fullWidth className="justify-start px-1 font-normal" onClick={openExternally}>
          <FolderOpenIcon aria-hidden size={16} />
          {t("filePreviewOpenContainingFolder")}
        </Button>
      </div>
    </>
  );
}
