/*
 * Turns a status into a coloured badge with translated text. An absent status draws nothing, and
 * one that isn't known here, such as "queued", is shown as it came. With a group the completed and
 * partial texts speak of a whole operation; the other texts are the same for an operation and for
 * one object.
 */
import { useTranslation } from "../../i18n/useTranslation.ts";
import { Badge } from "../../ui-kit/display/Badge.tsx";
import type { ActionTarget } from "./readActionRecords.ts";

interface ActionStatusPillProps {
  status: string | undefined;
  /** Given for the status of a whole operation: its targets. */
  group?: ActionTarget[];
}

export function ActionStatusPill({ status, group }: ActionStatusPillProps) {
  const { t } = useTranslation("chat");

  // Targets with the statuses completed, completed and failed give 2/3. An empty group has nothing
  // to count, so it gets a text without numbers instead of 0/0.
  function partialText() {
    if (!group) return t("actions.statusPartial");
    if (group.length === 0) return t("actions.groupPartial");
    const completed = group.filter((target) => target.status === "completed").length;
    return t("actions.groupPartialCount", { completed, total: group.length });
  }

  switch (status) {
    case undefined:
      return null;
    case "completed":
      return <Badge variant="success">{t(group ? "actions.groupCompleted" : "actions.statusCompleted")}</Badge>;
    case "failed":
      return <Badge variant="error">{t("actions.statusFailed")}</Badge>;
    case "partial_completed":
      return <Badge variant="warning">{partialText()}</Badge>;
    case "processing":
      return <Badge variant="info">{t("actions.statusProcessing")}</Badge>;
    case "stopped":
      return <Badge>{t("actions.statusStopped")}</Badge>;
    default:
      return <Badge>{status}</Badge>;
  }
}
