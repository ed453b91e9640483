import { sendMessage } from "../messages.ts";
import { followAgentOverlay } from "./followAgentOverlay.ts";
import { relayPasskeySteps } from "./relayPasskeySteps.ts";

/** Our shell pages have both languages, and bear this on their root to be told which to show. */
const LANGUAGE_ATTRIBUTE = "data-kv-language";
const RETRY_MS = 200;
const MAX_TRIES = 50;

/** Runs in a tab's top page, before any of the page's own scripts. */
export default function startInPage(): void {
  const root = document.documentElement;
  followAgentOverlay();
  relayPasskeySteps();
  if (root.hasAttribute(LANGUAGE_ATTRIBUTE)) void takeApplicationLanguage(root);
}

/** A browser's first page is there before the worker listens. */
async function takeApplicationLanguage(root: HTMLElement): Promise<void> {
  for (let tries = 0; tries < MAX_TRIES; tries++) {
    const language = await sendMessage({ type: "ask-language" });
    if (typeof language === "string") return root.setAttribute(LANGUAGE_ATTRIBUTE, language);
    await new Promise((resolve) => setTimeout(resolve, RETRY_MS));
  }
}
