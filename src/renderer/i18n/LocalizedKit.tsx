import type { ReactNode } from "react";
import en from "#resources/i18n/more/en/kit.json";
import zhCN from "#resources/i18n/more/zh-CN/kit.json";
import { KitTextsProvider } from "../ui-kit/KitTextsProvider.tsx";
import { useLanguage } from "./useTranslation.ts";

const kitTexts = { en, "zh-CN": zhCN };

/** Stands around a window's root: the kit gets its texts in the language on screen. */
export function LocalizedKit({ children }: { children: ReactNode }) {
  return <KitTextsProvider texts={kitTexts[useLanguage()]}>{children}</KitTextsProvider>;
}
