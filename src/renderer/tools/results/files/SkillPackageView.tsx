/*
 * Draws a skill package: its name, its description and its files grouped by folder. The loosely
 * typed file tree is first folded into a map from folder to file names, and the markup then walks
 * that map, one block of tree rows per folder. With no usable entry the map stays empty, and
 * neither the files caption nor a folder is drawn.
 */
import { FileIcon } from "@phosphor-icons/react/File";
import { FolderIcon } from "@phosphor-icons/react/Folder";
import { PackageIcon } from "@phosphor-icons/react/Package";
import { recordsIn } from "#shared/looseRecords.ts";
import { Rows } from "../parts/Rows.tsx";
import { Caption } from "../parts/texts.tsx";

interface SkillPackageViewProps {
  name: string;
  description: string;
  fileTree: unknown[];
}

export function SkillPackageView({ name, description, fileTree }: SkillPackageViewProps) {
  const folders = new Map<string, string[]>();
  for (const { relativePath, subdir, filename } of recordsIn(fileTree)) {
    // All three must be strings or the entry is skipped, though relativePath isn't used any
    // further. Folders keep the order in which they first appear: a/x, b/y, a/z give a with x and
    // z, then b with y.
    if (typeof relativePath === "string" && typeof subdir === "string" && typeof filename === "string")
      folders.set(subdir, [...(folders.get(subdir) ?? []), filename]);
  }
  return (
    <div className="wrap-anywhere space-y-2">
      <h3 className="flex items-center gap-2 font-semibold">
        <PackageIcon aria-hidden size={18} className="shrink-0 text-gray-500" />
        {name}
      </h3>
      <p className="text-muted-foreground">{description}</p>
      {folders.size > 0 && <Caption className="pt-2">文件</Caption>}
      {[...folders].map(([folder, files]) => (
        <div key={folder} className="space-y-1">
          <p className="flex items-center gap-2 font-medium">
            <FolderIcon aria-hidden size={16} className="shrink-0 text-gray-500" />
            {folder || "根目录"}
          </p>
          <Rows items={files} look="tree">
            {(file) => (
              <span className="flex items-center gap-2">
                <FileIcon aria-hidden size={16} className="shrink-0 text-gray-500" />
                <span className="truncate">{file}</span>
              </span>
            )}
          </Rows>
        </div>
      ))}
    </div>
  );
}
