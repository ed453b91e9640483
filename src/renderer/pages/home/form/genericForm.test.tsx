/*
 * Tests the generic form at two levels. The first tests call the functions that fill a prompt and
 * change entries, using a small field defined here. The last two render the whole dialog with a
 * template from the catalog and work it as a user would, with clicks and typing.
 */
import { render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test, vi } from "vitest";
import type { Scenario, ScenarioField } from "../templates/catalogRecords.ts";
import { createScenarioCatalog } from "../templates/createScenarioCatalog.ts";
import { type FieldEntry, withEntry } from "./FieldEntry.ts";
import { fillGenericPrompt } from "./fillGenericPrompt.ts";
import { fillPromptTokens } from "./fillPromptTokens.ts";
import { ScenarioFormDialog } from "./ScenarioFormDialog.tsx";

/**
 * Entries go by the id, m, while the prompt's token goes by 市场, so a mix-up of the two would show.
 * The cases below lay their own settings over this field.
 */
const market: ScenarioField = {
  id: "m",
  templateKey: "市场",
  label: "市场",
  type: "multiSelect",
  customOptionValue: "其他",
  customInput: "text",
};

// Each row has the settings to lay over the field, its entry and the outcome; without an entry the
// field has its default. The rows with 50 and 51 characters stand on either side of the limit. The
// one with dollar signs makes sure that a value isn't read as a replacement pattern, nor its own
// token filled again.
test.each<[string, Partial<ScenarioField>, FieldEntry | undefined, object]>([
  ["an optional field left empty", {}, undefined, { text: "未提供" }],
  ["a required one", { required: true }, { value: " " }, { error: "请完善必填信息后，再填入对话" }],
  ["one text as the default of a multiple choice", { defaultValue: "美国" }, undefined, { text: "美国" }],
  ["a custom text among others", {}, { value: ["美国", "其他"], customText: "墨西哥" }, { text: "美国、墨西哥" }],
  ["a custom option without text", {}, { value: ["美国", "其他"] }, { error: "请输入其他市场" }],
  ["50 characters", {}, { value: "其他", customText: "x".repeat(50) }, { text: "x".repeat(50) }],
  ["51 characters", {}, { value: "其他", customText: "x".repeat(51) }, { error: expect.stringContaining("50") }],
  ["a name in place of an id", {}, { value: "E1", promptValue: "Acme" }, { text: "Acme" }],
  ["signs that a replacement would read", {}, { value: "$& $' $$5 {{市场}}" }, { text: "$& $' $$5 {{市场}}" }],
])("the prompt for %s", (_, settings, entry, outcome) => {
  // The spaces inside the braces check that a token is found by its bare name.
  expect(fillGenericPrompt("{{ 市场 }}", [{ ...market, ...settings }], entry ? { m: entry } : {})).toEqual(outcome);
});

test("a token without a value stays as written, and is reported once", () => {
  // The empty text of a leaves both of its tokens standing, yet it is reported once. The empty
  // list of b is truthy and joins to nothing, so its token disappears. There is no value for c at
  // all.
  const values = new Map(Object.entries({ a: "", b: [] }));
  expect(fillPromptTokens("{{ a }}{{b}}{{a}}{{c}}", values)).toEqual({
    text: "{{ a }}{{a}}{{c}}",
    unresolvedTokens: ["a", "c"],
  });
});

test("a dependent choice goes with the one it was made for, but not when that is chosen again", () => {
  const store: ScenarioField = {
    ...market,
    id: "s",
    templateKey: "店铺",
    dataSource: { kind: "api", resolver: "storeAccounts", dependsOn: "市场" },
  };
  // The store has both an id and a name for the prompt. A new market must clear the two together,
  // or the prompt would still name the old store.
  const entries = { m: { value: "美国" }, s: { value: "V1", promptValue: "Acme" } };
  expect(withEntry(entries, [market, store], market, { value: "美国" })).toEqual(entries);
  expect(withEntry(entries, [market, store], market, { value: "德国" }).s).toEqual({ value: "" });
});

/**
 * Renders the dialog for the template with this title and returns the spy that receives the
 * prompt. The cast lets an unknown title through: the dialog then renders nothing, and the test
 * fails at its first query.
 */
async function openForm(title: string) {
  const { scenarios, fields } = await createScenarioCatalog({ configured: false, url: "" }).getCatalog();
  const scenario = scenarios.find((it) => it.title === title) as Scenario;
  const onFillPrompt = vi.fn();
  render(<ScenarioFormDialog {...{ scenario, fields, onFillPrompt }} onClose={() => {}} />);
  return onFillPrompt;
}

test("the custom option of a single choice becomes a text field, whose text fills the prompt", async () => {
  const onFillPrompt = await openForm("全站 SEO 分析");
  // Puts something into each text box first, since a required field left empty would hold the
  // prompt back.
  for (const input of screen.getAllByRole("textbox")) await userEvent.type(input, "x");
  await userEvent.click(screen.getByRole("combobox", { name: "目标市场" }));
  await userEvent.click(await screen.findByRole("option", { name: "其他" }));
  // Typed to whatever has the focus, so the custom option's input has to take it without a click.
  await userEvent.keyboard("墨西哥{Enter}");
  await userEvent.click(screen.getByRole("button", { name: "填入对话" }));
  expect(onFillPrompt).toHaveBeenCalledWith(expect.stringContaining("墨西哥"));
});

test("another kind of reference starts with an empty input", async () => {
  await openForm("产品竞品洞察");
  // Found by the example for an ASIN, which the input shows while that kind is chosen. The same
  // element is looked at again after the switch, when its placeholder has changed.
  const [input] = screen.getAllByPlaceholderText("B0XXXXXXXX");
  await userEvent.type(input as HTMLElement, "B01");
  await userEvent.click(screen.getAllByRole("radio", { name: "URL" })[0] as HTMLElement);
  expect(input).toMatchObject({ value: "", placeholder: expect.stringContaining("example.com") });
});
