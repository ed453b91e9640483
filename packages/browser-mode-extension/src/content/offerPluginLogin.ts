/*
 * Offers to fill a plugin's login field when it gets the focus. The focused field is matched
 * against the login forms that the worker knows, a summary tells whether an account is available,
 * and only then does a button appear under the field. A trusted click on it sends the fill
 * request. Apart from that, the document holds a proof that a message brings and a global function
 * hands out.
 */
import type { PluginAutofillFillIntent, PluginAutofillResult, PluginAutofillSummaryResult } from "@korvane/protocol";
import { chrome } from "../chrome.ts";
import { element } from "../element.ts";
import { type ExtensionMessage, type LoginForm, type ProofPair, sendMessage } from "../messages.ts";
import { oneAtATime } from "../oneAtATime.ts";

const TEXTS = navigator.language.startsWith("zh")
  ? { fill: "填入", failed: "无法填入，请手动输入" }
  : { fill: "Fill in", failed: "Couldn't fill in. Please type it." };
const BUTTON_STYLE =
  "all:initial;padding:6px 12px;border-radius:6px;outline:1px solid #fff;background:#171b18;color:#fff;font:13px system-ui;cursor:pointer";

/**
 * Null until a message brings one; each later message replaces it.
 */
let proof: ProofPair | null = null;
let offer: HTMLElement | undefined;

/** Runs in every frame. Puts a button under a plugin's login field; the application does the filling. */
export default function offerPluginLogin(): void {
  // A function and not the value, so that a caller gets the proof held at that moment.
  Object.assign(globalThis, { __korvanePluginAutofillDocumentProof__: () => proof });
  chrome.runtime.onMessage.addListener((given, _, respond) => {
    const message = given as ExtensionMessage;
    if (message.type !== "hold-proof") return;
    proof = message.proof;
    // Answered within the same turn, so the listener needn't return true to keep the channel open.
    respond(true);
  });
  // A document holds one proof, so its requests must not overlap.
  document.addEventListener("focusin", oneAtATime(offerForFocusedField));
  document.addEventListener("focusout", () => offer?.remove());
}

async function offerForFocusedField(): Promise<void> {
  const field = focusedElement();
  if (!(field instanceof HTMLInputElement)) return;
  const forms = (await sendMessage({ type: "ask-login-forms" })) as LoginForm[] | undefined;
  // The first match wins: by the order of the forms, and username before password where one field
  // matches both.
  const [intent] = forms?.flatMap((form) => intentsFor(field, form)) ?? [];
  if (!intent) return;
  const summary = await sendMessage({ type: "plugin-login", operation: "summary", intent });
  const answer = summary as PluginAutofillSummaryResult | undefined;
  // The focus may have moved while the two answers were on their way, and a button would then
  // stand under a field that was left.
  if (answer?.status === "available" && focusedElement() === field) showOffer(field, intent, answer.account);
}

function intentsFor(input: Element, { pluginId, selectors }: LoginForm): PluginAutofillFillIntent[] {
  const fields = (["username", "password"] as const).filter((field) => input.matches(selectors[field]));
  return fields.map((field) => ({ pluginId, field }));
}

function showOffer(field: Element, intent: PluginAutofillFillIntent, account: string): void {
  const button = element("button", {}, `${TEXTS.fill} · ${account}`);
  button.style.cssText = BUTTON_STYLE;
  // The field keeps the focus.
  button.addEventListener("mousedown", (event) => event.preventDefault());
  button.addEventListener("click", async (event) => {
    // A click made by the page's script isn't trusted, and a busy button already has a request
    // under way.
    if (!event.isTrusted || button.ariaBusy) return;
    button.ariaBusy = "true";
    const result = await sendMessage({ type: "plugin-login", operation: "fill", intent });
    // No longer busy, so after a failure the button can be clicked again.
    button.ariaBusy = null;
    if ((result as PluginAutofillResult | undefined)?.status === "filled") host.remove();
    else button.textContent = TEXTS.failed;
  });
  const { left, bottom } = field.getBoundingClientRect();
  const host = element("div", { id: "__kv_plugin_login__" });
  // The rectangle is measured from the window and the position from the document, so the scroll is
  // added: a bottom of 200 in a page scrolled by 500 gives a top of 704.
  host.style.cssText = `all:initial;position:absolute;display:flex;left:${left + scrollX}px;top:${bottom + scrollY + 4}px;z-index:2147483647`;
  host.attachShadow({ mode: "closed" }).append(button);
  offer?.remove();
  offer = host;
  document.documentElement.append(host);
}

function focusedElement(): Element | null {
  let focused = document.activeElement;
  // The document names only the outermost shadow host, so this goes down through open roots. A
  // closed root shows nothing, and its host is the result.
  while (focused?.shadowRoot?.activeElement) focused = focused.shadowRoot.activeElement;
  return focused;
}
