/*
 * Draws the bar above a viewer: a breadcrumb from the root to the file, and a menu of actions on
 * the file. The resolved path is split into steps, each of which becomes a crumb with its own
 * popover. A folder's popover holds a card for that folder, while the file's popover lists the
 * folder it lies in, so that its neighbours can be opened from there.
 */
import { CaretDownIcon } from "@phosphor-icons/react/CaretDown";
import { CaretRightIcon } from "@phosphor-icons/react/CaretRight";
import { Fragment, type ReactNode } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { cn } from "../../../ui-kit/cn.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { Breadcrumb, BreadcrumbSeparator } from "../../../ui-kit/navigation/Breadcrumb.tsx";
import { Dropdown } from "../../../ui-kit/overlays/Dropdown.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "../../../ui-kit/overlays/Popover.tsx";
import { useFilePreviewActions } from "../useFilePreviewActions.ts";
import { useFilePreviewTexts } from "../useFilePreviewTexts.ts";
import type { ViewerProps } from "../ViewerProps.ts";
import { DirectoryTree } from "./DirectoryTree.tsx";
import { DirectoryTreeCard } from "./DirectoryTreeCard.tsx";
import { splitPreviewPath } from "./splitPreviewPath.ts";

/** A path that is too long keeps the file and the folders next to it in view. The others are a scroll or a Tab away. */
const SHOWS_ITS_END =
  "@container min-w-0 flex-1 overflow-x-auto [direction:rtl] [scrollbar-width:none] *:w-max *:min-w-full *:gap-0 *:[direction:ltr]";

export function FilePreviewHeader({ stat: { resolvedPath, fileName } }: ViewerProps) {
  // The last step is the file itself, which gets a crumb of its own: for "/home/r.md" the folders
  // are "/" and "/home".
  const folders = splitPreviewPath(resolvedPath).slice(0, -1);
  // The strip is set right-to-left so that its scroll position starts at the end of the path, and
  // its children are set back to left-to-right so that the crumbs keep their order. If the path
  // has no folder step, the file's tree falls back to the resolved path.
  return (
    <div
      data-slot="file-header"
      className="flex h-12.5 shrink-0 items-center gap-3 border-border border-b pr-[calc(16px+var(--launcher-room,0px))] pl-4"
    >
      <Breadcrumb className={SHOWS_ITS_END} separator={<CaretRightIcon size={12} />}>
        {folders.map(({ label, path }) => (
          <Fragment key={path}>
            <Crumb label={label}>
              <DirectoryTreeCard directoryPath={path} directoryName={label} filePath={resolvedPath} />
            </Crumb>
            <BreadcrumbSeparator />
          </Fragment>
        ))}
        <Crumb label={fileName} isFile>
          <div className="max-h-80 overflow-y-auto p-1">
            <DirectoryTree directoryPath={folders.at(-1)?.path ?? resolvedPath} filePath={resolvedPath} />
          </div>
        </Crumb>
      </Breadcrumb>
      <OpenMenu path={resolvedPath} />
    </div>
  );
}

/**
 * Folder names are cut at a fixed width, whereas the file name may take the full visible width of
 * the strip. The unit cqw measures the container that SHOWS_ITS_END sets up, so the two belong
 * together. The title gives the whole name of a label that is cut.
 */
function Crumb({ label, isFile = false, children }: { label: string; isFile?: boolean; children: ReactNode }) {
  const t = useFilePreviewTexts();
  return (
    <li className={cn("flex shrink-0", isFile ? "max-w-[100cqw]" : "max-w-40")}>
      <Popover>
        <PopoverTrigger
          title={label}
          className={cn(
            "focus-ring h-7 truncate rounded-md px-1.5 hover:bg-gray-50 data-popup-open:bg-gray-100",
            isFile && "font-medium text-foreground",
          )}
        >
          {label}
        </PopoverTrigger>
        <PopoverContent align="start" aria-label={t("directoryTree")} className="w-70 gap-0 p-0 text-sm">
          {children}
        </PopoverContent>
      </Popover>
    </li>
  );
}

/**
 * Both actions work on the file's path, although the first is labelled as opening the folder
 * around it.
 */
function OpenMenu({ path }: { path: string }) {
  const { t } = useTranslation("common");
  const { showInFolder, saveAs } = useFilePreviewActions(path);
  return (
    <Dropdown.Root>
      <Dropdown.Trigger
        render={
          <Button variant="outline" size="sm">
            {t("filePreviewOpen")}
            <CaretDownIcon aria-hidden size={12} />
          </Button>
        }
      />
      <Dropdown.Popup placement="bottomRight">
        <Dropdown.Item onClick={showInFolder}>{t("filePreviewOpenContainingFolder")}</Dropdown.Item>
        <Dropdown.Item onClick={saveAs}>{t("filePreviewSaveAs")}</Dropdown.Item>
      </Dropdown.Popup>
    </Dropdown.Root>
  );
}
