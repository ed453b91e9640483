// biome-ignore-all lint/suspicious/noArrayIndexKey: a preview has no ids, and is never reordered
import type { ApprovalPreviewTarget } from "@korvane/protocol";
import type { ReactNode } from "react";
import { chatControlTexts } from "../../../../i18n/chatControlTexts.ts";
import { useTexts, useTranslation } from "../../../../i18n/useTranslation.ts";
import { cn } from "../../../../ui-kit/cn.ts";
import { DetailsTable } from "./DetailsTable.tsx";
import { honestText, previewTexts, showHiddenMarks } from "./honestText.ts";
import {
  commonFields,
  displayValue,
  orderBySortKey,
  type PreviewField,
  previewFields,
  saysSomething,
} from "./previewFields.ts";

export interface OperationPreviewProps {
  content: readonly ApprovalPreviewTarget[] | null | undefined;
  /** "summary" names the objects and shows what happens to all of them; "full" shows each. */
  variant?: "full" | "summary";
  /** For its lined frame. */
  className?: string;
  /** Without it, files are only named. */
  onOpenFile?(path: string): void;
}

type Targets = readonly ApprovalPreviewTarget[];

/**
 * Names past these are only counted: five objects read as two names and +3.
 */
const NAMES_IN_SUMMARY = 2;
const LINED = "divide-y divide-border";

/** What an operation would change, in a lined frame. Nothing when the content says nothing. */
export function OperationPreview({ content, variant = "full", className, onOpenFile }: OperationPreviewProps) {
  const targets = content?.filter(saysSomething) ?? [];
  // Without content there are no targets either; the first test is there to narrow the type of
  // `content` for `Summary`.
  if (!content || targets.length === 0) return null;
  return (
    <div
      className={cn(
        "divide-y divide-gray-300 overflow-hidden rounded-md border border-border text-foreground text-sm empty:hidden",
        className,
      )}
    >
      {variant === "summary" ? (
        <Summary {...{ content, onOpenFile }} />
      ) : (
        orderBySortKey(targets, (target) => target.targetObj?.targetObjSort).map((target, index) => (
          <Target key={index} target={target} />
        ))
      )}
    </div>
  );
}

/** Long texts only begin here. The whole preview has the rest. */
function Summary({ content, onOpenFile }: Pick<OperationPreviewProps, "onOpenFile"> & { content: Targets }) {
  const { t } = useTranslation("chat");
  const texts = useTexts(chatControlTexts);
  // A blank name falls back to the key, and an object with neither gives an empty array, which
  // `flatMap` drops. The number after the plus sign thus counts objects that can be named, and two
  // with the same name count twice.
  const names = content.flatMap(
    ({ targetObj }) => targetObj?.targetObjName?.trim() || targetObj?.targetObjKey?.trim() || [],
  );
  // A field is common when each target has it. A target with neither object nor items has no
  // fields; left in, it would turn the shared ones into differing ones.
  const fields = commonFields(content.filter(saysSomething));
  // Reached when the objects have no name, key or fields. The frame then has no child, and its
  // `empty:hidden` takes it away.
  if (names.length + fields.length === 0) return null;
  return (
    <dl className={LINED}>
      {names.length > 0 && (
        <Row name={t("actions.objects")}>
          {showHiddenMarks(names.slice(0, NAMES_IN_SUMMARY).join("、"))}
          {names.length > NAMES_IN_SUMMARY && (
            <span className="text-muted-foreground"> +{names.length - NAMES_IN_SUMMARY}</span>
          )}
        </Row>
      )}
      {fields.map((field, index) =>
        field.kind === "various" ? (
          <Row key={index} name={field.name}>
            <span className="text-muted-foreground">{texts("differsByObject")}</span>
          </Row>
        ) : (
          <Field key={index} field={field} isShort onOpenFile={onOpenFile} />
        ),
      )}
    </dl>
  );
}

function Target({ target }: { target: ApprovalPreviewTarget }) {
  const { t } = useTranslation("chat");
  const fields = previewFields(target).map((field, index) => <Field key={index} field={field} />);
  if (!target.targetObj) return <dl className={LINED}>{fields}</dl>;

  // The heading row shows a dash for a blank name, and the key only when it adds something: one
  // equal to the name isn't repeated.
  const { targetObjName, targetObjKey } = target.targetObj;
  return (
    <section aria-label={targetObjName}>
      <dl className={LINED}>
        <Row name={t("actions.objects")} className="bg-gray-50">
          <span className="font-medium">{showHiddenMarks(displayValue(targetObjName))}</span>
          {targetObjKey && targetObjKey !== targetObjName && (
            <span className="block text-muted-foreground text-xs">{targetObjKey}</span>
          )}
        </Row>
        {fields}
      </dl>
    </section>
  );
}

interface FieldProps extends Pick<OperationPreviewProps, "onOpenFile"> {
  field: PreviewField;
  isShort?: boolean;
}

/**
 * Each test narrows the union, so what comes past the last one can only be a change. A new kind
 * needs its own branch above that point.
 */
function Field({ field, isShort, onOpenFile }: FieldProps) {
  const t = useTexts(previewTexts);
  if (field.kind === "table") return <Details {...field} />;
  if (field.kind === "files") {
    return (
      <Row name={field.name}>
        <span className="inline-flex flex-wrap justify-end gap-x-3">
          {field.files.map(({ name, path }) => (
            <FileName key={path} {...{ name, path, onOpenFile }} />
          ))}
        </span>
      </Row>
    );
  }
  if (field.kind === "value") {
    const value = honestText(field.value, t);
    // A summary cuts a long value at six lines, but not one with `isRun`: a `command` or
    // `expression` is not clamped in either variant.
    return (
      <Row name={field.name} hasLines={value.includes("\n")}>
        {isShort && !field.isRun ? <span className="line-clamp-6">{value}</span> : value}
      </Row>
    );
  }
  // Two values in, two out, which the cast tells the compiler. Each side is folded on its own, and
  // a line break in either moves the pair below the name.
  const [before, after] = [field.before, field.after].map((value) => honestText(value, t)) as [string, string];
  return (
    <Row name={field.name} hasLines={`${before}${after}`.includes("\n")}>
      <span className="text-gray-500">{before}</span> <span className="px-1.5 text-gray-500">→</span>{" "}
      <b className="font-semibold">{after}</b>
    </Row>
  );
}

function FileName({ name, path, onOpenFile }: { name: string; path: string } & Pick<FieldProps, "onOpenFile">) {
  // Hidden marks are written out in the shown name; `onOpenFile` gets the path unchanged.
  const shown = showHiddenMarks(name);
  if (!onOpenFile) return <span title={path}>{shown}</span>;
  return (
    <button
      type="button"
      title={path}
      className="focus-ring rounded-sm text-primary hover:underline"
      onClick={() => onOpenFile(path)}
    >
      {shown}
    </button>
  );
}

interface RowProps {
  name: string;
  /** They have the row's whole width, below its name. */
  hasLines?: boolean;
  className?: string;
  children: ReactNode;
}

/**
 * `whitespace-pre-wrap` keeps the line breaks and indentation of a command, which would otherwise
 * collapse into spaces. Beside a one-line value the name takes at most half the width; with
 * several lines the two stack, and the text starts at the left.
 */
function Row({ name, hasLines, className, children }: RowProps) {
  return (
    <div className={cn("wrap-anywhere flex px-3 py-1.5", hasLines ? "flex-col" : "gap-3", className)}>
      <dt className={cn("shrink-0 text-muted-foreground", !hasLines && "max-w-1/2")}>{showHiddenMarks(name)}</dt>
      <dd className={cn("min-w-0 flex-1 whitespace-pre-wrap", !hasLines && "text-right")}>{children}</dd>
    </div>
  );
}

/**
 * With `isNamedAbove` the value row just above shows the name already, so here it is left to
 * screen readers, and the list still has a term for this `dd`. An empty name reads as a dash,
 * while the table gets no label.
 */
function Details({ name, isNamedAbove, columns, rows }: PreviewField & { kind: "table" }) {
  return (
    <div>
      <dt className={isNamedAbove ? "sr-only" : "px-3 pt-1.5 text-muted-foreground"}>{displayValue(name)}</dt>
      <dd>
        <DetailsTable name={name} columns={columns} rows={rows} />
      </dd>
    </div>
  );
}
