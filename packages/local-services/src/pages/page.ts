import type { Answer } from "../http/answers.ts";
import type { Language, Reader } from "../reader.ts";

export const FONT_PATH = "/font.woff2";

/** Text that is markup already; everything else is escaped on its way into a page. */
class Markup {
  constructor(readonly text: string) {}
}

export type { Markup };

export function html(parts: TemplateStringsArray, ...values: (string | Markup | Markup[])[]): Markup {
  const textOf = (value: string | Markup) =>
    value instanceof Markup ? value.text : value.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);
  return new Markup(String.raw({ raw: parts }, ...values.map((value) => [value].flat().map(textOf).join(""))));
}

/** A column under the mark, on the backdrop of the application's own sign-in screen. */
export function page({ language, say }: Reader, title: string, content: Markup, status = 200): Answer {
  const body = html`<svg class="backdrop" aria-hidden="true" viewBox="0 0 1440 900" preserveAspectRatio="xMinYMid slice">
  <path d="M0 0h150v900H0zM186 0h1010L954 450l242 450H186z"/>
</svg>
<main>
  <svg class="mark" aria-hidden="true" viewBox="0 0 24 24"><path d="M3 3h3.6v18H3zM8.4 3H21l-5.4 9L21 21H8.4z"/></svg>
  <h1>${title}</h1>
  ${content}
</main>
<footer>${say("Local services: nothing here leaves this computer.", "本地服务：数据不会离开这台电脑。")}</footer>`;
  return htmlDocument(title, body, { language, status });
}

/** For code of ours only: nothing in it is escaped. */
export const ownScript = (code: string) => new Markup(`<script>${code}</script>`);

interface DocumentOptions {
  language: Language;
  status?: number;
  styles?: string;
}

export function htmlDocument(title: string, body: Markup, options: DocumentOptions): Answer {
  const { language, status = 200, styles = "" } = options;
  const { text } = html`<!doctype html>
<html lang="${language}" translate="no">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<link rel="icon" href="data:,">
<title>${title} · Korvane</title>
<style>${new Markup(STYLES + styles)}</style>
${body}
</html>`;
  return { status, headers: { "content-type": "text/html; charset=utf-8" }, body: text };
}

const STYLES = `
@font-face { font-family: "Hanken Grotesk"; src: url("${FONT_PATH}"); font-weight: 100 900; font-display: swap }
* { box-sizing: border-box; margin: 0 }
body { display: grid; grid-template-rows: 1fr auto; place-items: center; min-height: 100vh; padding: 24px; gap: 24px;
  background: #f2f4f1; color: #171b18;
  font: 14px/20px "Hanken Grotesk", "PingFang SC", "Microsoft YaHei UI", "Noto Sans CJK SC", sans-serif }
.backdrop { position: fixed; inset: 0; z-index: -1; width: 100%; height: 100%; fill: #fff }
main, form { display: grid; gap: 16px }
main { width: min(360px, 100%) }
.mark { justify-self: center; width: 56px; fill: #374bab }
h1 { font-size: 20px; line-height: 28px; font-weight: 600; text-align: center }
h2 { margin-bottom: -8px; font-size: 14px; font-weight: 500 }
p { color: #535a54; text-align: center }
small, footer, dt { color: #535a54; font-size: 12px; line-height: 16px }
:focus-visible { outline: 3px solid #758ce2; outline-offset: 1px }
.card { min-width: 0; padding: 0; overflow: hidden; border: 1px solid #dde2dc; border-radius: 10px; background: #fff }
.card > * { display: flex; align-items: center; gap: 12px; padding: 8px 16px }
.card > * + * { border-top: 1px solid #dde2dc }
label:hover { background: #f5f7f4 }
label:has(:checked) { background: #f1f4fe }
label span { display: grid; flex: 1 }
label b { font-weight: 500 }
label em { padding: 2px 6px; border-radius: 4px; background: #fdf3dc; color: #85520b; font-size: 12px; line-height: 16px;
  font-style: normal }
dt { flex: 0 0 64px }
dd { overflow-wrap: anywhere }
[type=radio] { width: 16px; height: 16px; accent-color: #374bab }
button, .button, .field, [readonly] { height: 36px; padding: 0 14px; border: 1px solid #c6ccc5; border-radius: 6px;
  background: #fff; color: inherit; font: inherit }
button, .button { display: grid; place-items: center; font-weight: 500; text-decoration: none; cursor: pointer }
button:hover { background: #f5f7f4 }
[hidden] { display: none }
.primary { border: 0; background: #374bab; color: #fff; box-shadow: 0 1px 1px rgb(23 27 24 / 0.07) }
.primary:hover { background: #2b3c90 }
.buttons { display: grid; gap: 8px }
.pairs { grid-template-columns: 1fr 1fr }
`;
