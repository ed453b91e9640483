/*
 * Draws one row of a directory tree as a button, for files and folders alike. Whether isExpanded
 * is given decides the kind: undefined draws the icon of the file type, true or false draws a
 * caret that is turned when open.
 */
import { CaretRightIcon } from "@phosphor-icons/react/CaretRight";
import { lookupFileType } from "../../../files/lookupFileType.ts";
import { cn } from "../../../ui-kit/cn.ts";

interface TreeRowProps {
  name: string;
  depth?: number;
  /** Given for a folder only. */
  isExpanded?: boolean;
  isCurrent?: boolean;
  onClick(): void;
}

export function indentOf(depth: number) {
  // In pixels: 16 for each level plus 4 at the edge, so depth 2 gives 36.
  return { paddingLeft: depth * 16 + 4 };
}

export function TreeRow({ name, depth = 0, isExpanded, isCurrent = false, onClick }: TreeRowProps) {
  const { Icon, iconClassName } = lookupFileType(name);
  // For a file aria-expanded is undefined, so React leaves the attribute out and the button isn't
  // announced as collapsible.
  return (
    <button
      type="button"
      title={name}
      aria-expanded={isExpanded}
      aria-current={isCurrent || undefined}
      style={indentOf(depth)}
      className={cn(
        "focus-ring -outline-offset-2! flex h-7 w-full items-center gap-1.5 rounded-md pr-2 text-left [&_svg]:shrink-0",
        isCurrent ? "bg-gray-100 font-medium" : "hover:bg-gray-50",
      )}
      onClick={onClick}
    >
      {isExpanded === undefined ? (
        <Icon aria-hidden size={16} className={iconClassName} />
      ) : (
        <CaretRightIcon aria-hidden size={12} className={cn("mx-0.5 text-gray-500", isExpanded && "rotate-90")} />
      )}
      <span className="truncate">{name}</span>
    </button>
  );
}
