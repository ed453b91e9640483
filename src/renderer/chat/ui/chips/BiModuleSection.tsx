import type { BiModuleSnapshot } from "@korvane/protocol";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { Badge } from "../../../ui-kit/display/Badge.tsx";
import { LabelValueList } from "./LabelValueList.tsx";

const STATUS_BADGES = { ready: "success", empty: "neutral", error: "error" } as const;

/** What one module of a board showed. */
export function BiModuleSection({ module }: { module: BiModuleSnapshot }) {
  const { t } = useTranslation("chat");
  const { status, summary, values, timeRange, selectionRange, unit, currency } = module.snapshot;
  return (
    <section aria-label={module.title} className="flex flex-col gap-2 rounded-md border border-border p-3">
      <div className="flex items-start justify-between gap-2">
        <h4 className="font-medium text-sm">{module.title}</h4>
        <Badge variant={STATUS_BADGES[status]}>{t(`biReference.status.${status}`)}</Badge>
      </div>
      {summary && <p className="whitespace-pre-wrap">{summary}</p>}
      <LabelValueList pairs={values.map((entry) => ({ label: entry.label, value: <MeasuredValue {...entry} /> }))} />
      {status === "ready" && values.length === 0 && (
        <p className="text-muted-foreground">{t("biReference.noValues")}</p>
      )}
      <LabelValueList
        pairs={[
          { label: t("biReference.timeRange"), value: timeRange && `${timeRange.start} → ${timeRange.end}` },
          { label: t("biReference.selectionRange"), value: selectionRange },
          { label: t("biReference.unit"), value: unit },
          { label: t("biReference.currency"), value: currency },
        ]}
      />
      <p className="text-gray-500">{`${t("biReference.moduleId")}: ${module.moduleId} · ${t("biReference.moduleType")}: ${module.type}`}</p>
    </section>
  );
}

function MeasuredValue({ value, unit, currency }: BiModuleSnapshot["snapshot"]["values"][number]) {
  const { t } = useTranslation("chat");
  const measures = [
    unit && `${t("biReference.unit")}: ${unit}`,
    currency && `${t("biReference.currency")}: ${currency}`,
  ]
    .filter(Boolean)
    .join(" · ");
  return (
    <>
      {value}
      {measures && <span className="block text-gray-500">{measures}</span>}
    </>
  );
}
