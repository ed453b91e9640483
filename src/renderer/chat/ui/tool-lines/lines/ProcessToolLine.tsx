/*
 * Renders one process call, or a bare piece of work, as an icon with a text. `describeProcessLine`
 * supplies both, along with the status that colours them.
 */
import type { ToolPresentationSnapshot } from "@korvane/protocol";
import { useTranslation } from "../../../../i18n/useTranslation.ts";
import { useToolPresentationSnapshot } from "../../../runtime/ToolPresentationContext.ts";
import { describeProcessLine, type ProcessLinePart } from "../describeProcessLine.ts";
import { StepText } from "./StepText.tsx";
import { stepButton, stepIcon, stepRow } from "./stepStyles.ts";

interface ProcessToolLineProps {
  part: ProcessLinePart;
  onClick?: () => void;
  /** In place of the chat's own. */
  snapshot?: ToolPresentationSnapshot;
}

export function ProcessToolLine({ part, onClick, snapshot }: ProcessToolLineProps) {
  const { t } = useTranslation("chat");
  // Read even when `snapshot` is given, since a hook must run on each render; the prop then takes
  // precedence.
  const chatSnapshot = useToolPresentationSnapshot();
  const { icon: LineIcon, text, status } = describeProcessLine(part, snapshot ?? chatSnapshot, t);
  const line = (
    <>
      <LineIcon {...stepIcon(status)} />
      <StepText status={status}>{text}</StepText>
    </>
  );
  // Without a handler the line is a plain row, not a disabled button, so it is no stop for the
  // keyboard.
  if (!onClick) return <div className={stepRow}>{line}</div>;
  return (
    <button type="button" className={stepButton} onClick={() => onClick()}>
      {line}
    </button>
  );
}
