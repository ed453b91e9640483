/*
 * Builds the text and the file list that go into the chat. The first pass gives every token name
 * of every field a value, and the second computes the tokens that depend on others. Then the
 * template is filled.
 */
import { uniqBy } from "es-toolkit";
import { asText, type FieldValue, NOT_PROVIDED } from "../form/fieldValues.ts";
import { fillPromptTokens } from "../form/fillPromptTokens.ts";
import { bindingNames } from "../templates/promptTokens.ts";
import {
  chosenImageTypes,
  countOf,
  filesOf,
  formValue,
  heldValue,
  type MediaForm,
  visibleMediaFields,
} from "./MediaEntries.ts";

/** What the image plan says of each type: after the lead-in the value of `token`, then any pictures of `layouts`. */
const IMAGE_PLAN: Record<string, { leadIn: string; token: string; layouts?: string }> = {
  主图: { leadIn: "使用", token: "主图背景" },
  场景图: { leadIn: "场景方向为", token: "场景方向" },
  卖点图: { leadIn: "商品卖点为", token: "商品卖点", layouts: "卖点图参考" },
  尺寸图: { leadIn: "商品尺寸为", token: "商品尺寸" },
  细节图: { leadIn: "细节重点为", token: "细节重点" },
};

/** The prompt, and the files of the visible fields, each once. */
export function buildMediaPrompt(template: string, form: MediaForm) {
  const tokens = new Map<string, FieldValue>();
  for (const field of form.fields) {
    const value = formValue(form, field);
    for (const name of bindingNames(field)) tokens.set(name, value.length > 0 ? value : NOT_PROVIDED);
  }
  // Has to be a pass of its own: a plan line reads tokens of fields that may come after the image
  // types in the list.
  for (const field of form.fields) {
    const control = field.media?.control;
    if (control === "imageTypes")
      tokens.set(
        "图片计划",
        chosenImageTypes(form)
          .map((type) => planLine(form, type, tokens))
          .join("\n"),
      );
    if (control === "aPlusTypes") tokens.set("数量", String(countOf(form, asText(heldValue(form, field)))));
  }
  // Files of a type that is no longer chosen stay in the entries but aren't sent.
  const files = visibleMediaFields(form).flatMap((field) => filesOf(form, field));
  return {
    ...fillPromptTokens(template, tokens),
    files: uniqBy(files, ({ path }) => path).map(({ name, path }) => ({ name, path })),
  };
}

/**
 * With a count of 2 and the background "白色", 主图 gives "- 主图：2 张，使用 白色。".
 */
function planLine(form: MediaForm, type: string, tokens: ReadonlyMap<string, FieldValue>): string {
  const { leadIn = "", token = "", layouts = "" } = IMAGE_PLAN[type] ?? {};
  const references = tokens.get(layouts);
  // File names come as an array; a field without files holds the placeholder instead and gets no
  // clause.
  const clause = Array.isArray(references) ? `，以 ${asText(references)} 作为排版样式参考` : "";
  return `- ${type}：${countOf(form, type)} 张，${leadIn} ${asText(tokens.get(token) ?? NOT_PROVIDED)}${clause}。`;
}
