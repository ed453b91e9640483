/*
 * Turns a session's context strip into a flat list of file items and shows them in a popover
 * behind a header button, split by kind into two tabs. The popover filters the items for each tab,
 * and a row hands its clicks back through the callbacks in the props. Whether the popover is open
 * is the owner's state; only the tab shown is kept here.
 */
import { FolderOpenIcon } from "@phosphor-icons/react/FolderOpen";
import { FolderSimpleIcon } from "@phosphor-icons/react/FolderSimple";
import { useState } from "react";
import { lookupFileType } from "../../../files/lookupFileType.ts";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { cn } from "../../../ui-kit/cn.ts";
import { IconButton } from "../../../ui-kit/controls/IconButton.tsx";
import { byKeyboard } from "../../../ui-kit/cursorInText.ts";
import { Tabs } from "../../../ui-kit/navigation/Tabs.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "../../../ui-kit/overlays/Popover.tsx";
import type { SessionContextStrip } from "../../runtime/transport/normalizeListings.ts";
import { ChatHeaderIconButton } from "./ChatHeaderIconButton.tsx";

export interface ContextFileItem {
  id: string;
  name: string;
  kind: "output" | "input";
  /**
   * Null leaves the row without its folder button, though the file can still be opened.
   */
  filePath: string | null;
}

interface ContextFilesPopoverProps {
  files: readonly ContextFileItem[];
  open: boolean;
  onOpenChange(open: boolean): void;
  onOpenFile(file: ContextFileItem): void;
  onRevealFile(path: string): void;
}

const KINDS = [
  { kind: "output", labelKey: "context.generatedFiles" },
  { kind: "input", labelKey: "context.referenceAttachments" },
] as const;

/** The header's button for the session's files: those that the agent made, and those that it was given. */
export function ContextFilesPopover({ files, open, onOpenChange, onOpenFile, onRevealFile }: ContextFilesPopoverProps) {
  const { t } = useTranslation("chat");
  // Kept outside the popover's content, so the chosen tab outlives a closing for as long as this
  // component stays mounted.
  const [shownKind, setShownKind] = useState("output");

  const tabs = KINDS.map(({ kind, labelKey }) => {
    const rows = files
      .filter((file) => file.kind === kind)
      .map((file) => (
        <ContextFileRow
          key={file.id}
          file={file}
          onReveal={onRevealFile}
          onOpen={() => {
            // Opening a file also asks for the popover to be closed. Revealing its folder doesn't.
            onOpenFile(file);
            onOpenChange(false);
          }}
        />
      ));
    // The key by kind keeps React from reusing one tab's list for the other if both are drawn in
    // the same place, which would carry over the scroll position.
    const content =
      rows.length === 0 ? (
        <p key={kind} className="py-6 text-center text-muted-foreground">
          {t("context.noFiles")}
        </p>
      ) : (
        <ul key={kind} aria-label={t(labelKey)} className="max-h-89.5 overflow-y-auto p-1">
          {rows}
        </ul>
      );
    return { value: kind, label: t(labelKey), content };
  });

  return (
    <Popover open={open} onOpenChange={(next) => onOpenChange(next)}>
      <PopoverTrigger render={<ChatHeaderIconButton label={t("context.files")} icon={FolderSimpleIcon} />} />
      <PopoverContent
        align="end"
        aria-label={t("context.files")}
        className="p-0 text-sm"
        // It also opens by itself, for a new file, while somebody may be typing.
        initialFocus={byKeyboard}
      >
        <Tabs variant="underline" items={tabs} value={shownKind} onValueChange={setShownKind} listClassName="px-3" />
      </PopoverContent>
    </Popover>
  );
}

/**
 * Outputs come first, then inputs, both in the strip's own order. Without a strip the list is
 * empty, and both tabs say that there are no files. Two artifacts and one input file give three
 * items, the last of kind "input".
 */
export function toContextFileItems(strip: SessionContextStrip | null): ContextFileItem[] {
  if (!strip) return [];
  return [
    ...strip.artifacts.map(({ artifactId: id, fileName: name, filePath }) => ({
      id,
      name,
      filePath,
      kind: "output" as const,
    })),
    ...strip.inputFiles.map(({ inputFileId: id, fileName: name, filePath }) => ({
      id,
      name,
      filePath,
      kind: "input" as const,
    })),
  ];
}

interface ContextFileRowProps {
  file: ContextFileItem;
  onOpen(): void;
  onReveal(path: string): void;
}

/**
 * The two buttons stand side by side, as a button can't hold another. The folder button is hidden
 * by opacity alone, so it stays in the tab order and shows once the focus is in the row.
 */
function ContextFileRow({ file: { name, filePath }, onOpen, onReveal }: ContextFileRowProps) {
  const { t } = useTranslation("chat");
  const { Icon, iconClassName } = lookupFileType(name);
  return (
    <li className="group/file flex items-center rounded-md pr-1 hover:bg-gray-50">
      <button
        type="button"
        className="focus-ring focus-visible:-outline-offset-3! flex h-9 min-w-0 flex-1 items-center gap-2 rounded-md px-2"
        onClick={onOpen}
      >
        <Icon aria-hidden size={18} className={cn("shrink-0", iconClassName)} />
        <span className="truncate">{name}</span>
      </button>
      {filePath && (
        <IconButton
          label={`${t("artifact.openFolder")} ${name}`}
          className="opacity-0 hover:bg-gray-100 group-focus-within/file:opacity-100 group-hover/file:opacity-100"
          onClick={() => onReveal(filePath)}
        >
          <FolderOpenIcon size={16} />
        </IconButton>
      )}
    </li>
  );
}
