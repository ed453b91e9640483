import type { ToolPresentationIconKey } from "@korvane/protocol";
import type { Icon } from "@phosphor-icons/react";
import { ArrowSquareOutIcon } from "@phosphor-icons/react/ArrowSquareOut";
import { ArrowsDownUpIcon } from "@phosphor-icons/react/ArrowsDownUp";
import { CameraIcon } from "@phosphor-icons/react/Camera";
import { ChartBarIcon } from "@phosphor-icons/react/ChartBar";
import { ChartLineUpIcon } from "@phosphor-icons/react/ChartLineUp";
import { ChatCircleDotsIcon } from "@phosphor-icons/react/ChatCircleDots";
import { ChatsCircleIcon } from "@phosphor-icons/react/ChatsCircle";
import { ChatTextIcon } from "@phosphor-icons/react/ChatText";
import { CheckCircleIcon } from "@phosphor-icons/react/CheckCircle";
import { ClockClockwiseIcon } from "@phosphor-icons/react/ClockClockwise";
import { CodeIcon } from "@phosphor-icons/react/Code";
import { CompassIcon } from "@phosphor-icons/react/Compass";
import { CrosshairIcon } from "@phosphor-icons/react/Crosshair";
import { CursorClickIcon } from "@phosphor-icons/react/CursorClick";
import { DatabaseIcon } from "@phosphor-icons/react/Database";
import { DownloadSimpleIcon } from "@phosphor-icons/react/DownloadSimple";
import { FilePlusIcon } from "@phosphor-icons/react/FilePlus";
import { FileTextIcon } from "@phosphor-icons/react/FileText";
import { GlobeIcon } from "@phosphor-icons/react/Globe";
import { HourglassIcon } from "@phosphor-icons/react/Hourglass";
import { ListBulletsIcon } from "@phosphor-icons/react/ListBullets";
import { ListChecksIcon } from "@phosphor-icons/react/ListChecks";
import { MagnifyingGlassIcon } from "@phosphor-icons/react/MagnifyingGlass";
import { PackageIcon } from "@phosphor-icons/react/Package";
import { PencilSimpleIcon } from "@phosphor-icons/react/PencilSimple";
import { PlugsConnectedIcon } from "@phosphor-icons/react/PlugsConnected";
import { PresentationChartIcon } from "@phosphor-icons/react/PresentationChart";
import { PuzzlePieceIcon } from "@phosphor-icons/react/PuzzlePiece";
import { SlidersHorizontalIcon } from "@phosphor-icons/react/SlidersHorizontal";
import { SquaresFourIcon } from "@phosphor-icons/react/SquaresFour";
import { StackIcon } from "@phosphor-icons/react/Stack";
import { StorefrontIcon } from "@phosphor-icons/react/Storefront";
import { TableIcon } from "@phosphor-icons/react/Table";
import { TabsIcon } from "@phosphor-icons/react/Tabs";
import { TerminalIcon } from "@phosphor-icons/react/Terminal";
import { TextAlignLeftIcon } from "@phosphor-icons/react/TextAlignLeft";
import { TextTIcon } from "@phosphor-icons/react/TextT";
import { UploadSimpleIcon } from "@phosphor-icons/react/UploadSimple";
import { UsersThreeIcon } from "@phosphor-icons/react/UsersThree";
import { XIcon } from "@phosphor-icons/react/X";

/** The icons that the agent may name. The built-in catalogs take theirs from here too. */
export const toolPresentationIcons: Record<ToolPresentationIconKey, Icon> = {
  ArrowsDownUpIcon,
  ArrowSquareOutIcon,
  CameraIcon,
  ChartBarIcon,
  ChartLineUpIcon,
  ChatCircleDotsIcon,
  ChatTextIcon,
  ChatsCircleIcon,
  CheckCircleIcon,
  ClockClockwiseIcon,
  CodeIcon,
  CompassIcon,
  CrosshairIcon,
  CursorClickIcon,
  DatabaseIcon,
  DownloadSimpleIcon,
  FilePlusIcon,
  FileTextIcon,
  GlobeIcon,
  HourglassIcon,
  ListBulletsIcon,
  ListChecksIcon,
  MagnifyingGlassIcon,
  PackageIcon,
  PencilSimpleIcon,
  PlugsConnectedIcon,
  PresentationChartIcon,
  PuzzlePieceIcon,
  SlidersHorizontalIcon,
  SquaresFourIcon,
  StackIcon,
  StorefrontIcon,
  TableIcon,
  TabsIcon,
  TerminalIcon,
  TextAlignLeftIcon,
  TextTIcon,
  UploadSimpleIcon,
  UsersThreeIcon,
  XIcon,
};
