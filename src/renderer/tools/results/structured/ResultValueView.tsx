/*
 * Draws a value of unknown form: a list of scalars as chips, an outermost plain object as a
 * definition list, and the rest as a short text. The two components call each other, and the depth
 * passed along ends the recursion.
 */
import { isPlainObject } from "@korvane/protocol";
import { Fragment } from "react";
import { Rows } from "../parts/Rows.tsx";
import { PlainText } from "../parts/texts.tsx";
import { cellText, isScalar, shortText } from "./valueTexts.ts";

const MAX_NESTED_ENTRIES = 6;

export function ResultValueView({ value, depth = 0 }: { value: unknown; depth?: number }) {
  // Has to come first: every is true for an empty list, and Rows would then draw nothing.
  if (Array.isArray(value) && value.length === 0) return <p className="text-muted-foreground">无结果</p>;
  if (Array.isArray(value) && value.every(isScalar))
    return (
      <Rows items={value} look="chips">
        {cellText}
      </Rows>
    );
  // The entries get depth 1, so for {a: {b: 1}} the inner object is written as text, not as
  // another list.
  if (isPlainObject(value) && depth === 0)
    return <DefinitionList entries={Object.entries(value).slice(0, MAX_NESTED_ENTRIES)} depth={1} />;
  return <PlainText>{shortText(value)}</PlainText>;
}

/** `depth` is that of the values. */
export function DefinitionList({ entries, depth }: { entries: [string, unknown][]; depth: number }) {
  return (
    <dl className="grid grid-cols-[fit-content(40%)_minmax(0,1fr)] gap-x-6 gap-y-2">
      {entries.map(([key, value]) => (
        <Fragment key={key}>
          <dt className="wrap-anywhere text-muted-foreground">{key}</dt>
          <dd>
            <ResultValueView value={value} depth={depth} />
          </dd>
        </Fragment>
      ))}
    </dl>
  );
}
