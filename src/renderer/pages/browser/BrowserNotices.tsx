import { useEffect } from "react";
import { CookieQuestions } from "./cookies/CookieQuestions.tsx";
import { tellServiceCloses } from "./runtimes/tellServiceCloses.ts";

/** What the user has to hear of the browsers on whatever page they are: stores run while nobody looks at their list. */
export function BrowserNotices() {
  useEffect(tellServiceCloses, []);
  return <CookieQuestions />;
}
