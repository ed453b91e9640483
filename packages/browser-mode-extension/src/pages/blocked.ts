// Shown in a store's browser in the place of its password manager.
import { element } from "../element.ts";
import { loadTexts } from "../texts.ts";

const texts = await loadTexts();
document.title = `${texts.passwordsBlocked} · Korvane`;
document.body.append(
  element("main", {}, element("h1", {}, texts.passwordsBlocked), element("p", {}, texts.passwordsBlockedHint)),
);
