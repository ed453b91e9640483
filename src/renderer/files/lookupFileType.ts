import type { Icon } from "@phosphor-icons/react";
import { fileExtensionOf } from "./fileNames.ts";
import {
  FILE_GROUP_LOOKS,
  FILE_TINTS,
  FILE_TYPE_TABLE,
  type FileTypeGroup,
  type FileTypeLabelKey,
  type FileTypeRow,
} from "./fileTypeTable.ts";

export interface FileTypeDescriptor {
  group: FileTypeGroup;
  labelKey: FileTypeLabelKey;
  Icon: Icon;
  iconClassName: string;
  iconBackgroundClassName: string;
  /** Whether a picture element can show it. */
  supportsInlinePreview: boolean;
}

const INLINE_IMAGE_MIME_TYPES = /^image\/(png|jpeg|gif|webp|avif|bmp|x-ms-bmp|svg\+xml)$/;

/** The first that fits holds: a workbook's type contains "xml" too. */
const GROUPS_BY_MIME_TYPE: [RegExp, FileTypeGroup][] = [
  [/^image\//, "image"],
  [/^video\//, "video"],
  [/^audio\//, "audio"],
  [/spreadsheet|excel|^text\/csv$/, "spreadsheet"],
  [/presentation|powerpoint/, "presentation"],
  [/^application\/pdf$|word|^text\//, "document"],
  [/zip|archive|compressed/, "archive"],
  [/javascript|json|xml/, "code"],
];

const ROWS_BY_EXTENSION = buildFileExtensionRegistry(FILE_TYPE_TABLE);

/** What kind of file this is, for the chat and the file tabs alike. The extension decides, failing that the MIME type. */
export function lookupFileType(fileName: string, mimeType?: string | null): FileTypeDescriptor {
  const mime = mimeType?.toLowerCase() ?? "";
  const extension = fileExtensionOf(fileName) ?? "";
  if (extension === "key" && mime.includes("keynote")) return describe({ group: "presentation" });

  const row = ROWS_BY_EXTENSION.get(extension);
  if (row) return describe(row);
  const group = GROUPS_BY_MIME_TYPE.find(([pattern]) => pattern.test(mime))?.[1] ?? "other";
  return { ...describe({ group }), supportsInlinePreview: INLINE_IMAGE_MIME_TYPES.test(mime) };
}

/** Whether a thumbnail can stand for the file, and of which kind. */
export function mediaKindOf({ group, supportsInlinePreview }: FileTypeDescriptor): "image" | "video" | undefined {
  if (group === "video") return "video";
  return supportsInlinePreview ? "image" : undefined;
}

export function buildFileExtensionRegistry(rows: readonly FileTypeRow[]): Map<string, FileTypeRow> {
  const registry = new Map<string, FileTypeRow>();
  for (const row of rows) {
    for (const extension of row.extensions.toLowerCase().split(" ")) {
      if (registry.has(extension)) throw new Error(`Duplicate file extension registration: "${extension}"`);
      registry.set(extension, row);
    }
  }
  return registry;
}

function describe({ group, ...row }: Partial<FileTypeRow> & { group: FileTypeGroup }): FileTypeDescriptor {
  const look = FILE_GROUP_LOOKS[group];
  return {
    group,
    labelKey: row.labelKey ?? group,
    Icon: row.Icon ?? look.Icon,
    ...FILE_TINTS[row.tint ?? look.tint],
    supportsInlinePreview: row.supportsInlinePreview ?? false,
  };
}
