import { Tooltip, type TooltipProps } from "../../ui-kit/overlays/Tooltip.tsx";

/** The name of a control of the collapsed navigation, beside it. It passes a menu's or popover's trigger on. */
export function RailCaption(props: TooltipProps) {
  return <Tooltip placement="right" {...props} />;
}
