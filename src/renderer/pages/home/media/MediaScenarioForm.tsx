/*
 * Runs the form of one media template from entry to prompt. The controls report partial changes,
 * which are merged into entries kept under the template's id; filling checks them, builds the
 * prompt, hands text and files to the caller and closes. The form also owns the preview addresses
 * of the chosen files and releases them by two ways: an effect for files removed during editing,
 * and the callback given to useLastingState for those still listed.
 */
import { partition } from "es-toolkit";
import { useEffect, useRef, useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { useLastingState } from "../../../shell/state/lastingState.tsx";
import { cn } from "../../../ui-kit/cn.ts";
import { FormDialog } from "../form/FormDialog.tsx";
import type { ScenarioFormProps } from "../form/ScenarioFormProps.ts";
import type { ScenarioField } from "../templates/catalogRecords.ts";
import { buildMediaPrompt } from "./buildMediaPrompt.ts";
import { checkMediaForm } from "./checkMediaForm.ts";
import { COUNT_FIELD_KEY, isVideoReference, type MediaEntries, NO_ENTRIES } from "./MediaEntries.ts";
import { MediaFieldControl } from "./MediaFieldControl.tsx";
import { mediaLabel } from "./mediaLabel.ts";

/** The form of the image and video templates. Nothing is uploaded: the files' paths go with the message. */
export function MediaScenarioForm({ scenario, fields, onClose, onFillPrompt }: ScenarioFormProps) {
  const { t } = useTranslation("common");
  const [entries, setEntries] = useLastingState(`home-form:${scenario.id}`, NO_ENTRIES, ({ files }) =>
    release(previewsOf(files)),
  );
  const [error, setError] = useState<string>();
  // The entries joined with the template's fields; the checks, the prompt and the controls all
  // read this one object.
  const form = { ...entries, fields };
  useRemovedPreviews(entries.files);

  // Merges one level deep: `{ values: { a: "x" } }` leaves the value of `b` alone. A list of files
  // is replaced whole, so a control has to send the complete new list.
  function change({ values, customTexts, files, counts, referenceMode }: Partial<MediaEntries>): void {
    // Works from the earlier entries and not from those of this render, so that two changes in a
    // row don't undo each other.
    setEntries((earlier) => ({
      values: { ...earlier.values, ...values },
      customTexts: { ...earlier.customTexts, ...customTexts },
      files: { ...earlier.files, ...files },
      counts: { ...earlier.counts, ...counts },
      referenceMode: referenceMode ?? earlier.referenceMode,
    }));
    // Clears the message on each change, so a control must call onError after onChange if both
    // happen together, or the message is lost.
    setError(undefined);
  }

  // Each failure returns before onFillPrompt, which leaves the form open with its entries and the
  // message.
  function fill(): void {
    const problem = checkMediaForm(form);
    if (problem) return void setError(problem);
    const { text, files, unresolvedTokens } = buildMediaPrompt(scenario.promptTemplate, form);
    if (unresolvedTokens.length > 0) return void setError(t("mediaPromptError"));
    onFillPrompt(text, files);
    onClose();
  }

  // The fields of an image type stand under that type.
  const ownRows = fields.filter(({ media, templateKey }) => !media?.visibleWhen && templateKey !== COUNT_FIELD_KEY);
  // Videos are taken out first, then images; within each group the catalog's order stays.
  const [videos, notVideos] = partition(ownRows, isVideoReference);
  const [images, others] = partition(notVideos, ({ type }) => type === "image");
  const control = (field: ScenarioField) => (
    <MediaFieldControl key={field.id} field={field} form={form} onChange={change} onError={setError} />
  );

  return (
    <FormDialog
      title={mediaLabel(scenario.title)}
      cancelText={t("mediaCancel")}
      fillText={t("mediaFillChat")}
      className="max-w-190"
      error={error}
      onClose={onClose}
      onFill={fill}
    >
      {videos.map(control)}
      {images.length > 0 && (
        <div className={cn("grid gap-3", images.length === 3 ? "grid-cols-3" : "grid-cols-2")}>
          {images.map(control)}
        </div>
      )}
      {others.map(control)}
    </FormDialog>
  );
}

/** A preview address keeps its file open: it is released when the file has left its list, or the form has closed. */
function useRemovedPreviews(files: MediaEntries["files"]): void {
  const held = useRef<string[]>([]);
  // With a and b held and only b still listed, a is released and b becomes the new held list.
  // Comparing addresses keeps files that merely moved into a new array.
  useEffect(() => {
    const shown = previewsOf(files);
    release(held.current.filter((address) => !shown.includes(address)));
    held.current = shown;
  }, [files]);
}

/**
 * A file without a preview address adds nothing to the list.
 */
const previewsOf = (files: MediaEntries["files"]) =>
  Object.values(files).flatMap((list) => list.flatMap(({ previewUrl }) => previewUrl ?? []));

function release(addresses: string[]): void {
  for (const address of addresses) URL.revokeObjectURL(address);
}
