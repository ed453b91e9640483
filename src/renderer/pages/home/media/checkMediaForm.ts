/*
 * Checks the form before the prompt is built and returns one message, or undefined if all is well.
 * Visible fields come first, in their order, and the video link last.
 */
import { translate } from "../../../i18n/i18n.ts";
import { asList, asText, checkCustomTextLength, isEmptyFieldValue } from "../form/fieldValues.ts";
import type { ScenarioField } from "../templates/catalogRecords.ts";
import {
  durationRange,
  formValue,
  heldValue,
  isVideoReference,
  type MediaForm,
  visibleMediaFields,
} from "./MediaEntries.ts";
import { mediaLabel } from "./mediaLabel.ts";

const TIKTOK_DOMAIN = "tiktok.com";

/** The first thing that keeps the form from being filled in. */
export function checkMediaForm(form: MediaForm): string | undefined {
  // Hidden fields are left out, so a bad value under an unchosen image type can't block the form.
  const problem = visibleMediaFields(form)
    .map((field) => checkField(form, field))
    .find(Boolean);
  if (problem) return problem;
  const linked = form.referenceMode === "link" && form.fields.find(isVideoReference);
  return linked && !isTikTokVideoLink(asText(heldValue(form, linked))) ? translate("mediaInvalidVideoLink") : undefined;
}

function checkField(form: MediaForm, field: ScenarioField): string | undefined {
  const label = mediaLabel(field.label);
  // The choice is judged by what is held, emptiness by what the prompt would say: a custom option
  // with blank text is held but empty.
  const [held, value] = [heldValue(form, field), formValue(form, field)];
  const isEmpty = isEmptyFieldValue(value);
  if (field.required && isEmpty) return translate("mediaRequiredError");
  if (held === field.customOptionValue) {
    return isEmpty ? translate("mediaCustomRequired", { field: label }) : checkCustomTextLength(asText(value), label);
  }
  return isValidChoice(field, asList(held)) ? undefined : translate("mediaInvalidChoice", { field: label });
}

function isValidChoice(field: ScenarioField, chosen: string[]): boolean {
  if (field.media?.control === "duration") {
    // With the default range of 5 to 30, "30" passes while "31" and "7.5" don't.
    const [seconds, { min, max }] = [Number(chosen[0]), durationRange(field)];
    return Number.isInteger(seconds) && seconds >= min && seconds <= max;
  }
  return chosen.every((choice) => field.options?.some(({ value }) => value === choice) ?? true);
}

function isTikTokVideoLink(text: string): boolean {
  const link = URL.parse(text);
  // The added dots let the domain and its subdomains match, but not a longer name with the same
  // ending.
  return link?.protocol === "https:" && `.${link.hostname}`.endsWith(`.${TIKTOK_DOMAIN}`) && link.pathname !== "/";
}
