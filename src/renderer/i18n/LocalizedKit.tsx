import { type ReactNode, useEffect } from "react";
import en from "#resources/i18n/more/en/kit.json";
import zhCN from "#resources/i18n/more/zh-CN/kit.json";
import { followFocus } from "../ui-kit/focus.ts";
import { KitTextsProvider } from "../ui-kit/KitTextsProvider.tsx";
import { useLanguage } from "./useTranslation.ts";

const kitTexts = { en, "zh-CN": zhCN };

/** Stands around a window's root: the kit gets its texts in the language on screen, and one rule says who gets the keys. */
export function LocalizedKit({ children }: { children: ReactNode }) {
  useEffect(followFocus, []);
  return <KitTextsProvider texts={kitTexts[useLanguage()]}>{children}</KitTextsProvider>;
}
