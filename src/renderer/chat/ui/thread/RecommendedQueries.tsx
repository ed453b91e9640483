/*
 * Lists suggested prompts as buttons and hands the text of the clicked one to onSelect. The click
 * also records the list's serialized content, and the component then renders nothing for as long
 * as it gets a list with the same content. A list with other content shows up again without any
 * reset.
 */
import type { RecommendationIconKey, RecommendationItem } from "@korvane/protocol";
import type { Icon } from "@phosphor-icons/react";
import { ArrowRightIcon } from "@phosphor-icons/react/ArrowRight";
import { ArrowsLeftRightIcon } from "@phosphor-icons/react/ArrowsLeftRight";
import { CalendarDotsIcon } from "@phosphor-icons/react/CalendarDots";
import { ChartBarIcon } from "@phosphor-icons/react/ChartBar";
import { ChartLineUpIcon } from "@phosphor-icons/react/ChartLineUp";
import { ChatCircleDotsIcon } from "@phosphor-icons/react/ChatCircleDots";
import { CheckCircleIcon } from "@phosphor-icons/react/CheckCircle";
import { ClockClockwiseIcon } from "@phosphor-icons/react/ClockClockwise";
import { FileTextIcon } from "@phosphor-icons/react/FileText";
import { LightbulbIcon } from "@phosphor-icons/react/Lightbulb";
import { LightningIcon } from "@phosphor-icons/react/Lightning";
import { ListChecksIcon } from "@phosphor-icons/react/ListChecks";
import { MagnifyingGlassIcon } from "@phosphor-icons/react/MagnifyingGlass";
import { PencilSimpleIcon } from "@phosphor-icons/react/PencilSimple";
import { PuzzlePieceIcon } from "@phosphor-icons/react/PuzzlePiece";
import { RocketLaunchIcon } from "@phosphor-icons/react/RocketLaunch";
import { ScalesIcon } from "@phosphor-icons/react/Scales";
import { SparkleIcon } from "@phosphor-icons/react/Sparkle";
import { TrashIcon } from "@phosphor-icons/react/Trash";
import { useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";

interface RecommendedQueriesProps {
  recommendations: readonly RecommendationItem[];
  onSelect: (prompt: string) => void;
}

/**
 * Typed as a full Record, so a key added to the protocol's type fails type checking until it has
 * an icon here.
 */
const ICONS: Record<RecommendationIconKey, Icon> = {
  CheckCircle: CheckCircleIcon,
  MagnifyingGlass: MagnifyingGlassIcon,
  ArrowsLeftRight: ArrowsLeftRightIcon,
  Scales: ScalesIcon,
  ChartLineUp: ChartLineUpIcon,
  Lightbulb: LightbulbIcon,
  PencilSimple: PencilSimpleIcon,
  FileText: FileTextIcon,
  ListChecks: ListChecksIcon,
  CalendarDots: CalendarDotsIcon,
  RocketLaunch: RocketLaunchIcon,
  Lightning: LightningIcon,
  Sparkle: SparkleIcon,
  PuzzlePiece: PuzzlePieceIcon,
  ChartBar: ChartBarIcon,
  ClockClockwise: ClockClockwiseIcon,
  Trash: TrashIcon,
  ChatCircleDots: ChatCircleDotsIcon,
};

/** What the user might ask next. Once one of a list is taken, that list is gone. */
export function RecommendedQueries({ recommendations, onSelect }: RecommendedQueriesProps) {
  const { t } = useTranslation("chat");
  // Holds only the list used last, and only while the component is mounted. After list A and then
  // list B are used, A would be shown again if it came back. Undefined at first, which equals no
  // serialized list.
  const [usedList, setUsedList] = useState<string>();
  // Compares content instead of identity: a parent that passes a new array with the same items
  // doesn't bring a used list back. A changed prompt, icon or order makes a different string and
  // counts as a new list.
  const list = JSON.stringify(recommendations);
  if (recommendations.length === 0 || list === usedList) return null;

  function select(prompt: string) {
    setUsedList(list);
    onSelect(prompt);
  }

  return (
    <section aria-label={t("chat.recommendation.title")} className="animate-settle divide-y divide-border">
      {recommendations.map(({ prompt, icon_key }) => {
        // Data that arrives at run time can hold a key which this build's type doesn't know. The
        // lookup then gives undefined, which React can't render, so the chat bubble takes its
        // place.
        const PromptIcon = ICONS[icon_key] ?? ChatCircleDotsIcon;
        return (
          <button
            key={prompt}
            type="button"
            className="focus-ring flex min-h-10 w-full items-center gap-3 py-2 text-left text-sm hover:text-primary"
            onClick={() => select(prompt)}
          >
            <PromptIcon aria-hidden size={20} className="shrink-0 text-gray-500" />
            <span className="wrap-anywhere min-w-0 flex-1">{prompt}</span>
            <ArrowRightIcon aria-hidden size={14} className="shrink-0 text-gray-500" />
          </button>
        );
      })}
    </section>
  );
}
