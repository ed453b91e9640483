import { act } from "@testing-library/react";
import { onTestFinished } from "vitest";
import { DEFAULT_LANGUAGE, type UiLanguage } from "#shared/uiLanguage.ts";
import { changeLanguage } from "./i18n.ts";

/** Tests start in English with no set-up. This shows another language until the running test ends. */
export async function showLanguage(language: UiLanguage): Promise<void> {
  onTestFinished(() => changeLanguage(DEFAULT_LANGUAGE));
  await act(() => changeLanguage(language));
}
