import { createContext, type ReactNode, use, useLayoutEffect } from "react";
import english from "#resources/i18n/more/en/kit.json";

/** What components say when their caller gives them no text, and what they say to a screen reader. */
export type KitTexts = typeof english;

const Texts = createContext<KitTexts>(english);

// Toasts and ownerless dialogs stand on roots of their own, which no context reaches.
let textsOfWindow = english;

/** The kit knows no language and looks nothing up: it speaks English until a window passes it other texts. */
export function KitTextsProvider({ texts, children }: { texts: KitTexts; children: ReactNode }) {
  useLayoutEffect(() => {
    textsOfWindow = texts;
    return () => {
      textsOfWindow = english;
    };
  }, [texts]);
  return <Texts value={texts}>{children}</Texts>;
}

export function useKitTexts(): KitTexts {
  return use(Texts);
}

/** Gives the content of a separate root the texts that the window has at this moment. */
export function withTextsOfWindow(content: ReactNode): ReactNode {
  return <Texts value={textsOfWindow}>{content}</Texts>;
}
