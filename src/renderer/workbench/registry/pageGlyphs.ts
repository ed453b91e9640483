/*
 * Maps icon names to the Phosphor components that draw them, so that the registries can hold plain
 * strings. One table covers the places in the sidebar and one the sorts of files; both are spread
 * into a third, which adds the icons that only pages use. Each table is a Record over a union of
 * keys, so a key without a glyph does not compile.
 */
import type { Icon } from "@phosphor-icons/react";
import { BellIcon } from "@phosphor-icons/react/Bell";
import { BrowsersIcon } from "@phosphor-icons/react/Browsers";
import { ChartBarIcon } from "@phosphor-icons/react/ChartBar";
import { ClockClockwiseIcon } from "@phosphor-icons/react/ClockClockwise";
import { FileIcon } from "@phosphor-icons/react/File";
import { FileCodeIcon } from "@phosphor-icons/react/FileCode";
import { FileImageIcon } from "@phosphor-icons/react/FileImage";
import { FilePdfIcon } from "@phosphor-icons/react/FilePdf";
import { FilePptIcon } from "@phosphor-icons/react/FilePpt";
import { FileTextIcon } from "@phosphor-icons/react/FileText";
import { FileXlsIcon } from "@phosphor-icons/react/FileXls";
import { GearSixIcon } from "@phosphor-icons/react/GearSix";
import { HouseIcon } from "@phosphor-icons/react/House";
import { ListChecksIcon } from "@phosphor-icons/react/ListChecks";
import { LockIcon } from "@phosphor-icons/react/Lock";
import { PackageIcon } from "@phosphor-icons/react/Package";
import { PresentationChartIcon } from "@phosphor-icons/react/PresentationChart";
import { PuzzlePieceIcon } from "@phosphor-icons/react/PuzzlePiece";
import { QuestionIcon } from "@phosphor-icons/react/Question";
import { SquaresFourIcon } from "@phosphor-icons/react/SquaresFour";
import { TrayIcon } from "@phosphor-icons/react/Tray";
import { WalletIcon } from "@phosphor-icons/react/Wallet";
import { WrenchIcon } from "@phosphor-icons/react/Wrench";
import type { FileIconKey } from "./fileIconKey.ts";
import type { NavigationKey } from "./workspaceNavigationRegistry.ts";
import type { PageIconKey } from "./workspacePageRegistry.ts";

/**
 * Two keys may share a drawing, as appstore and plugins do. A new place in
 * `workspaceNavigationRegistry` widens `NavigationKey`, and this table must then gain a glyph
 * before the code compiles.
 */
export const NAVIGATION_GLYPHS: Record<NavigationKey, Icon> = {
  home: HouseIcon,
  inbox: TrayIcon,
  analysis: ChartBarIcon,
  skills: PuzzlePieceIcon,
  appstore: SquaresFourIcon,
  plugins: SquaresFourIcon,
  browser: BrowsersIcon,
  "workhub/product-management": PackageIcon,
  "workhub/finance-management": WalletIcon,
  settings: GearSixIcon,
  notifications: BellIcon,
};

/**
 * Not exported: other modules reach these glyphs through `PAGE_GLYPHS`.
 */
const FILE_GLYPHS: Record<FileIconKey, Icon> = {
  "file-image": FileImageIcon,
  "file-pdf": FilePdfIcon,
  "file-code": FileCodeIcon,
  "file-text": FileTextIcon,
  "file-table": FileXlsIcon,
  "file-presentation": FilePptIcon,
  "file-fallback": FileIcon,
};

/**
 * The own entries come after the spreads, so one that repeats a name from above would silently
 * replace that glyph for pages while the sidebar kept the old one.
 */
export const PAGE_GLYPHS: Record<PageIconKey, Icon> = {
  ...NAVIGATION_GLYPHS,
  ...FILE_GLYPHS,
  schedule: ClockClockwiseIcon,
  operation: WrenchIcon,
  plan: ListChecksIcon,
  board: PresentationChartIcon,
  forbidden: LockIcon,
  help: QuestionIcon,
};
