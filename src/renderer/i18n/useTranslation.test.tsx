/*
 * Checks the two ways to a text: i18next through `translate` and `useTranslation`, and plain
 * catalogs through `textLookup` and `useTexts`. Both follow one language that the whole window
 * shares. `showLanguage` sets it back to English when a test ends, so no test depends on the one
 * before.
 */
import { render, renderHook, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { textLookup } from "#shared/i18n/textLookup.ts";
import { TranslationResources } from "#shared/i18n/translationResources.ts";
import { changeLanguage, onDidChangeLanguage, translate } from "./i18n.ts";
import { showLanguage } from "./showLanguage.fixture.ts";
import { useTexts, useTranslation } from "./useTranslation.ts";

const orderTexts = { en: { title: "Orders" }, "zh-CN": { title: "订单" } };

/**
 * Draws one text from each source: the bound namespace, another namespace by its prefix, and a
 * catalog of its own.
 */
function Heading() {
  const { t } = useTranslation("inbox");
  const more = useTexts(orderTexts);
  return <h1>{[t("title"), t("appstore:title"), more("title")].join(" · ")}</h1>;
}

test("a screen has its texts from the first render and follows the language", async () => {
  render(<Heading />);
  expect(screen.getByRole("heading")).toHaveTextContent("Inbox · App Store · Orders");

  await showLanguage("zh-CN");
  expect(screen.getByRole("heading")).toHaveTextContent("收件箱 · 应用市场 · 订单");
  // Bound to no language, `translate` reads the current one at the call.
  expect(translate("checkForUpdates")).toBe("检查更新");
  expect(document.documentElement.lang).toBe("zh-CN");
});

test("a screen's lookup is a new one only when the language changes", async () => {
  const { result, rerender } = renderHook(() => useTranslation("chat").t);
  const english = result.current;
  // Neither namespace nor language has changed, so `useMemo` must hand back the same function.
  rerender();
  expect(result.current).toBe(english);

  await showLanguage("zh-CN");
  expect(result.current).not.toBe(english);
});

test("a listener hears of each change until it leaves", async () => {
  const listener = vi.fn();
  const stop = onDidChangeLanguage(listener);
  await showLanguage("zh-CN");
  stop();
  await changeLanguage("en");
  expect(listener.mock.calls).toEqual([["zh-CN"]]);
});

// The count picks the plural form, but the value fills the text as given: `Number("99+")` is NaN,
// which takes the form for "other", and "99+" itself is shown.
test.each([
  ["en", "biReference.moduleCount", 0, "0 modules"],
  ["en", "biReference.moduleCount", 1, "1 module"],
  ["en", "biReference.moduleCount", 2, "2 modules"],
  ["en", "biReference.moduleCount", "99+", "99+ modules"],
  ["en", "tool.artifacts", 2, "2 artifacts"],
  ["en", "approval.viewFull", undefined, "View in tab"],
  ["zh-CN", "actions.objectCount", 1, "1 个对象"],
  ["zh-CN", "biReference.moduleCount", 3, "3 个模块"],
  ["zh-CN", "approval.viewFull", undefined, "在页签中查看"],
  ["zh-CN", "artifact.types.python", undefined, "Python Script"],
] as const)("in %s, %s with the count %s reads the same by both lookups", async (language, key, count, text) => {
  await showLanguage(language);
  // Both lookups get the same texts, so a difference could only come from how they pick and fill.
  const chatTexts = { en: TranslationResources.en.chat, "zh-CN": TranslationResources["zh-CN"].chat };
  const values = count === undefined ? undefined : { count };
  expect(translate(`chat:${key}`, values)).toBe(text);
  expect(textLookup(chatTexts, language)(key, values)).toBe(text);
});

test("values arrive as they were written, whatever they look like", () => {
  // Each piece would change on the way if it were interpreted: HTML by escaping, `{{to}}` by a
  // second filling, `$&` by `String.replace`, `$t(retry)` by i18next's nesting.
  const from = "<b>A & B</b> {{to}} $& $t(retry)";
  expect(translate("chat:modelSwitch.notice", { from, to: "C", ns: "inbox", lng: "zh-CN" })).toBe(
    `Model switched from ${from} to C`,
  );
});

test("a key that doesn't exist is a type error, and shows itself if it gets through", () => {
  // @ts-expect-error: no such key
  expect(translate("noSuchText")).toBe("noSuchText");
  // @ts-expect-error: a key of another namespace needs its prefix
  expect(translate("tabNeedsAction")).toBe("tabNeedsAction");
  // @ts-expect-error: no such key
  expect(textLookup(orderTexts, "en")("total")).toBe("total");
});
