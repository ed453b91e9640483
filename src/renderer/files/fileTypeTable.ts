/*
 * Holds the data by which a file name's extension is turned into a group, a label and a look.
 * lookupFileType.ts builds a map from extension to row when it loads, then fills whatever a row
 * leaves out from FILE_GROUP_LOOKS and turns the tint's name into two class names through
 * FILE_TINTS. A file whose extension is in no row gets a group from its MIME type, or "other", and
 * with it that group's plain look. Supporting a further format therefore usually takes only a new
 * extension or row here.
 */
import type { Icon } from "@phosphor-icons/react";
import { ApertureIcon } from "@phosphor-icons/react/Aperture";
import { AppWindowIcon } from "@phosphor-icons/react/AppWindow";
import { BracketsCurlyIcon } from "@phosphor-icons/react/BracketsCurly";
import { CertificateIcon } from "@phosphor-icons/react/Certificate";
import { CubeIcon } from "@phosphor-icons/react/Cube";
import { DatabaseIcon } from "@phosphor-icons/react/Database";
import { DiscIcon } from "@phosphor-icons/react/Disc";
import { FileIcon } from "@phosphor-icons/react/File";
import { FileAudioIcon } from "@phosphor-icons/react/FileAudio";
import { FileCodeIcon } from "@phosphor-icons/react/FileCode";
import { FileCsvIcon } from "@phosphor-icons/react/FileCsv";
import { FileDocIcon } from "@phosphor-icons/react/FileDoc";
import { FileHtmlIcon } from "@phosphor-icons/react/FileHtml";
import { FileImageIcon } from "@phosphor-icons/react/FileImage";
import { FileMdIcon } from "@phosphor-icons/react/FileMd";
import { FilePdfIcon } from "@phosphor-icons/react/FilePdf";
import { FilePptIcon } from "@phosphor-icons/react/FilePpt";
import { FileSqlIcon } from "@phosphor-icons/react/FileSql";
import { FileTextIcon } from "@phosphor-icons/react/FileText";
import { FileVideoIcon } from "@phosphor-icons/react/FileVideo";
import { FileXlsIcon } from "@phosphor-icons/react/FileXls";
import { FileZipIcon } from "@phosphor-icons/react/FileZip";
import { GearSixIcon } from "@phosphor-icons/react/GearSix";
import { KeyIcon } from "@phosphor-icons/react/Key";
import { LinkIcon } from "@phosphor-icons/react/Link";
import { PackageIcon } from "@phosphor-icons/react/Package";
import { PenNibIcon } from "@phosphor-icons/react/PenNib";
import { SubtitlesIcon } from "@phosphor-icons/react/Subtitles";
import { TerminalWindowIcon } from "@phosphor-icons/react/TerminalWindow";
import { TextAaIcon } from "@phosphor-icons/react/TextAa";
import type chatTexts from "#resources/i18n/en/chat.json";

/**
 * A group's name also serves as its label key when a file is classed by MIME type alone, so each
 * name must exist among the artifact types of the chat texts too.
 */
export type FileTypeGroup =
  "image" | "video" | "audio" | "document" | "spreadsheet" | "presentation" | "code" | "archive" | "other";

/** Its text is `artifact.types.<key>` of the chat's namespace. */
export type FileTypeLabelKey = keyof (typeof chatTexts)["artifact"]["types"];

/** A row without an icon or a tint has that of its group. */
export interface FileTypeRow {
  /** In lower case, with blanks between them. */
  extensions: string;
  /**
   * Supplies the default icon and tint, and decides more than looks: a file in the "video" group
   * counts as video media whatever its other fields are.
   */
  group: FileTypeGroup;
  /**
   * Usually finer than the group: "md" is in the group "document" but is labelled "markdown".
   */
  labelKey: FileTypeLabelKey;
  /**
   * Can be left out independently of the tint. The "csv" row has its own icon but takes green from
   * "spreadsheet".
   */
  Icon?: Icon;
  /**
   * Names a key of FILE_TINTS, so a misspelt colour fails type checking.
   */
  tint?: keyof typeof FILE_TINTS;
  /**
   * Either true or absent, and absent is read as false. The "tif tiff eps" row is split from the
   * other images for this reason: it has their group and label, but mediaKindOf gives undefined
   * for it, so no thumbnail stands for such a file.
   */
  supportsInlinePreview?: true;
}

/**
 * Keep the class names whole: Tailwind generates only classes that it finds complete in the
 * source, so names put together from a colour at run time could end up without styles. The object
 * has no type annotation because `tint` takes its permitted names from these keys.
 */
export const FILE_TINTS = {
  blue: { iconClassName: "text-tag-blue-strong", iconBackgroundClassName: "bg-tag-blue" },
  orange: { iconClassName: "text-tag-orange-strong", iconBackgroundClassName: "bg-tag-orange" },
  green: { iconClassName: "text-tag-green-strong", iconBackgroundClassName: "bg-tag-green" },
  red: { iconClassName: "text-tag-red-strong", iconBackgroundClassName: "bg-tag-red" },
  purple: { iconClassName: "text-tag-purple-strong", iconBackgroundClassName: "bg-tag-purple" },
  amber: { iconClassName: "text-tag-amber-strong", iconBackgroundClassName: "bg-tag-amber" },
  pink: { iconClassName: "text-tag-pink-strong", iconBackgroundClassName: "bg-tag-pink" },
  cyan: { iconClassName: "text-tag-cyan-strong", iconBackgroundClassName: "bg-tag-cyan" },
  gray: { iconClassName: "text-gray-600", iconBackgroundClassName: "bg-muted" },
};

/**
 * The last resort for icon and tint, so both are required here, and the Record type demands an
 * entry for each group. A new group won't compile until it has one.
 */
export const FILE_GROUP_LOOKS: Record<FileTypeGroup, Required<Pick<FileTypeRow, "Icon" | "tint">>> = {
  image: { Icon: FileImageIcon, tint: "purple" },
  video: { Icon: FileVideoIcon, tint: "pink" },
  audio: { Icon: FileAudioIcon, tint: "purple" },
  document: { Icon: FileTextIcon, tint: "blue" },
  spreadsheet: { Icon: FileXlsIcon, tint: "green" },
  presentation: { Icon: FilePptIcon, tint: "orange" },
  code: { Icon: FileCodeIcon, tint: "blue" },
  archive: { Icon: FileZipIcon, tint: "amber" },
  other: { Icon: FileIcon, tint: "gray" },
};

/**
 * The order of rows doesn't matter, because an extension may stand in one row only; a duplicate
 * throws as soon as lookupFileType.ts loads. Separate extensions by exactly one blank: the text is
 * split at each blank, so a double one would register the empty extension, which is what files
 * without an extension are looked up by. Only the part after the last dot counts, so "a.tar.gz" is
 * found as "gz" and ".env" as "env". As an example of defaults, "dll" names neither icon nor tint
 * and gets the code icon in blue.
 */
export const FILE_TYPE_TABLE: readonly FileTypeRow[] = [
  { extensions: "pdf", group: "document", labelKey: "pdf", Icon: FilePdfIcon, tint: "red" },
  { extensions: "doc docx odt", group: "document", labelKey: "word", Icon: FileDocIcon, tint: "blue" },
  { extensions: "xls xlsx ods", group: "spreadsheet", labelKey: "spreadsheet" },
  { extensions: "ppt pptx odp", group: "presentation", labelKey: "presentation" },
  { extensions: "csv tsv", group: "spreadsheet", labelKey: "csv", Icon: FileCsvIcon },
  { extensions: "txt text", group: "document", labelKey: "plainText" },
  { extensions: "md markdown mdx", group: "document", labelKey: "markdown", Icon: FileMdIcon, tint: "purple" },
  { extensions: "rtf pages tex", group: "document", labelKey: "richText" },
  { extensions: "epub mobi azw azw3", group: "document", labelKey: "ebook", tint: "amber" },
  {
    extensions: "jpg jpeg png webp bmp heic avif ico gif apng svg",
    group: "image",
    labelKey: "image",
    supportsInlinePreview: true,
  },
  { extensions: "tif tiff eps", group: "image", labelKey: "image" },
  { extensions: "raw cr2 cr3 nef arw dng", group: "image", labelKey: "rawPhoto", Icon: ApertureIcon, tint: "amber" },
  {
    extensions: "fig sketch psd psb ai xd afdesign",
    group: "other",
    labelKey: "designSource",
    Icon: PenNibIcon,
    tint: "pink",
  },
  { extensions: "mp3 wav flac aac ogg m4a aiff opus mid", group: "audio", labelKey: "audio" },
  { extensions: "mp4 mov avi mkv webm wmv m4v mpeg mpg ogv", group: "video", labelKey: "video" },
  { extensions: "srt vtt ass ssa sub", group: "document", labelKey: "subtitle", Icon: SubtitlesIcon, tint: "cyan" },
  { extensions: "zip rar 7z tar gz bz2 xz tgz zst", group: "archive", labelKey: "archive" },
  { extensions: "html htm mhtml", group: "code", labelKey: "webPage", Icon: FileHtmlIcon, tint: "green" },
  { extensions: "css scss sass less", group: "code", labelKey: "stylesheet" },
  { extensions: "js ts jsx tsx py java c cpp h cs go rs swift kt php rb vue", group: "code", labelKey: "code" },
  {
    extensions: "json jsonl xml yaml yml toml",
    group: "code",
    labelKey: "structuredData",
    Icon: BracketsCurlyIcon,
    tint: "cyan",
  },
  { extensions: "sql", group: "code", labelKey: "sql", Icon: FileSqlIcon, tint: "purple" },
  {
    extensions: "db sqlite sqlite3 mdb accdb parquet",
    group: "other",
    labelKey: "database",
    Icon: DatabaseIcon,
    tint: "cyan",
  },
  {
    extensions: "ini cfg conf env properties",
    group: "code",
    labelKey: "configuration",
    Icon: GearSixIcon,
    tint: "green",
  },
  { extensions: "sh bash zsh bat cmd ps1", group: "code", labelKey: "script", Icon: TerminalWindowIcon, tint: "green" },
  { extensions: "exe com app appimage", group: "other", labelKey: "application", Icon: AppWindowIcon, tint: "blue" },
  { extensions: "msi msix pkg deb rpm apk aab", group: "other", labelKey: "package", Icon: PackageIcon, tint: "cyan" },
  { extensions: "dll so dylib o class wasm", group: "code", labelKey: "compiled" },
  { extensions: "iso img dmg vhd vhdx vmdk", group: "other", labelKey: "diskImage", Icon: DiscIcon },
  { extensions: "ttf otf woff woff2 ttc", group: "other", labelKey: "font", Icon: TextAaIcon, tint: "pink" },
  {
    extensions: "blend fbx gltf glb stl obj dwg dxf step",
    group: "other",
    labelKey: "model3d",
    Icon: CubeIcon,
    tint: "green",
  },
  { extensions: "log", group: "document", labelKey: "log" },
  { extensions: "bak backup old", group: "archive", labelKey: "backup", tint: "red" },
  { extensions: "crt cer p12 pfx", group: "other", labelKey: "certificate", Icon: CertificateIcon, tint: "purple" },
  { extensions: "key pem pub gpg pgp enc", group: "other", labelKey: "encrypted", Icon: KeyIcon, tint: "pink" },
  { extensions: "lnk url webloc", group: "other", labelKey: "shortcut", Icon: LinkIcon, tint: "orange" },
];
