// biome-ignore-all lint/suspicious/noArrayIndexKey: results have no ids, and their parts no state
import { CaretRightIcon } from "@phosphor-icons/react/CaretRight";
import { DetailsTable } from "../../chat/ui/thread/approvals/DetailsTable.tsx";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { ActionStatusPill } from "./ActionStatusPill.tsx";
import type { ActionRecord, ActionTarget, ObjectName } from "./readActionRecords.ts";
import type { ResultField } from "./resultFields.ts";

/** One operation, which folds, with each of its objects. */
export function ActionRecordSection({ record }: { record: ActionRecord }) {
  const { t } = useTranslation("chat");
  // `targets` has three cases here. Absent, it shows no count; empty, it shows "0 objects";
  // filled, it shows the count and one section for each target.
  const { name, status, failureReason, targets } = record;
  // The pill is given a group even when `targets` is absent, because the presence of a group is
  // what selects the wording for a whole operation. An empty group then gives the partial text
  // without a count.
  return (
    <details open className="group text-sm">
      <summary className="focus-ring flex list-none items-center gap-2 bg-gray-50 px-4 py-2.5 -outline-offset-2">
        <CaretRightIcon aria-hidden size={12} weight="bold" className="shrink-0 text-gray-500 group-open:rotate-90" />
        {name && <h2 className="wrap-anywhere min-w-0 font-semibold">{name}</h2>}
        <span className="ml-auto shrink-0 text-muted-foreground text-xs">
          {targets && t("actions.objectCount", { count: targets.length })}
        </span>
        <ActionStatusPill status={status} group={targets ?? []} />
      </summary>
      <div className="wrap-anywhere *:border-border *:border-t *:py-2.5 *:pr-4 *:pl-9">
        <FailureReason text={failureReason} />
        {targets?.map((target, index) => (
          <TargetSection key={index} target={target} />
        ))}
      </div>
    </details>
  );
}

/**
 * The target's pill gets no group, so it uses the wording for a single object. In the list of
 * objects, the rest `object` holds just the name and key. A target's only object comes without
 * them, since readTarget has moved them up to the target, and its inner heading then draws
 * nothing.
 */
function TargetSection({ target }: { target: ActionTarget }) {
  const { name, objectKey, status, failureReason, objects } = target;
  return (
    <section aria-label={name ?? objectKey} className="flex items-start gap-3">
      <div className="min-w-0 flex-1 space-y-1">
        <ObjectHeading name={name} objectKey={objectKey} />
        <FailureReason text={failureReason} />
        {objects.map(({ fields, ...object }, index) => (
          <div key={index} className="space-y-1">
            <ObjectHeading {...object} />
            {fields.map((field, place) => (
              <Field key={place} field={field} />
            ))}
          </div>
        ))}
      </div>
      <ActionStatusPill status={status} />
    </section>
  );
}

/**
 * A key that equals the name is shown once: name "A" with key "A" gives "A", while "Flask" with
 * "F1" gives both.
 */
function ObjectHeading({ name, objectKey }: ObjectName) {
  if (!name && !objectKey) return null;
  return (
    <h3 className="flex flex-wrap items-baseline gap-x-2">
      {name && <span className="font-medium">{name}</span>}{" "}
      {objectKey !== name && <span className="text-muted-foreground text-xs">{objectKey}</span>}
    </h3>
  );
}

/**
 * An absent or empty reason draws no paragraph, so callers pass the reason on without testing it.
 * Line breaks in the text are kept.
 */
function FailureReason({ text }: { text: string | undefined }) {
  return text && <p className="whitespace-pre-wrap text-muted-foreground">{text}</p>;
}

/**
 * The table comes first because it needs the full width under its name, while the other kinds put
 * name and text side by side.
 */
function Field({ field }: { field: ResultField }) {
  if (field.kind === "table") {
    return (
      <div className="space-y-1">
        {field.name && <p className="text-muted-foreground">{field.name}</p>}
        <div className="max-w-xl overflow-hidden rounded-md border border-border">
          <DetailsTable {...field} />
        </div>
      </div>
    );
  }
  // Here the kind is "value" or "change". A change from null to 5 reads "- → 5", and a field
  // without a name gives its whole line to the text.
  return (
    <div className="flex gap-3 whitespace-pre-wrap">
      {field.name && <span className="w-32 max-w-1/2 shrink-0 text-muted-foreground">{field.name}</span>}
      <span className="min-w-0 flex-1">
        {field.kind === "value" ? (
          field.value
        ) : (
          <>
            <span className="text-gray-500">{field.before} →</span> <b className="font-semibold">{field.after}</b>
          </>
        )}
      </span>
    </div>
  );
}
