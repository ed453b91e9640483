import { CaretDownIcon } from "@phosphor-icons/react/CaretDown";
import { CaretUpIcon } from "@phosphor-icons/react/CaretUp";

export function FoldCaret({ expanded }: { expanded: boolean }) {
  const Caret = expanded ? CaretUpIcon : CaretDownIcon;
  return <Caret aria-hidden size={12} weight="bold" className="shrink-0 text-gray-500" />;
}
