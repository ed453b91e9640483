/*
 * Draws the entries of one folder as rows and nests another tree under each folder row that is
 * expanded, so folders are listed only as the user goes down into them. The depth grows by one per
 * level and sets the indentation. A click on a file row opens that file's preview.
 */
import { useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { openFilePreview } from "../../../workbench/open/openFilePreview.ts";
import { runPreviewAction } from "../runPreviewAction.ts";
import { useAnswer } from "../useAnswer.ts";
import { indentOf, TreeRow } from "./TreeRow.tsx";

interface DirectoryTreeProps {
  directoryPath: string;
  /** The file that the tab shows. */
  filePath: string;
  depth?: number;
}

/**
 * Kept outside the component so that useAnswer gets the same function in each render.
 */
const listDirectory = (path: string) => window.filePreviewAPI.listDirectory(path);

/** Lists its folder when it is shown, and each folder in it when that is expanded. */
export function DirectoryTree({ directoryPath, filePath, depth = 0 }: DirectoryTreeProps) {
  const { t } = useTranslation("common");
  const listing = useAnswer(listDirectory, directoryPath);
  // Indented like the rows of this level, so that the text stands where the entries would be.
  const note = (text: string, role?: "alert") => (
    <p role={role} style={indentOf(depth)} className="py-1.5 text-muted-foreground text-xs">
      {text}
    </p>
  );
  if (listing.state === "waiting") return note(t("loading"));
  if (listing.state === "failed") return note(t("filePreviewDirectoryLoadFailed"), "alert");

  // When truncated is set, the note below the list gives the number of entries that are shown, not
  // the folder's total.
  const { entries, truncated } = listing.value;
  return (
    <>
      <ul>
        {entries.map(({ kind, name, path }) => (
          <li key={path}>
            {kind === "directory" ? (
              <Folder name={name} directoryPath={path} filePath={filePath} depth={depth} />
            ) : (
              <TreeRow
                name={name}
                depth={depth}
                isCurrent={path === filePath}
                onClick={() => runPreviewAction(() => openFilePreview({ path, openedBy: "direct-local" }))}
              />
            )}
          </li>
        ))}
      </ul>
      {truncated && note(t("filePreviewDirectoryTruncated", { count: entries.length }))}
    </>
  );
}

/**
 * Takes the depth out of the rest props to pass it on raised by one. Collapsing unmounts the
 * subtree, so folders expanded inside it are closed when it is opened again.
 */
function Folder({ name, depth, ...paths }: Required<DirectoryTreeProps> & { name: string }) {
  const [isExpanded, setIsExpanded] = useState(false);
  return (
    <>
      <TreeRow name={name} depth={depth} isExpanded={isExpanded} onClick={() => setIsExpanded(!isExpanded)} />
      {isExpanded && <DirectoryTree {...paths} depth={depth + 1} />}
    </>
  );
}
