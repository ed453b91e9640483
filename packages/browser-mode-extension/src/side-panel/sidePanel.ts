import { tellServer } from "../browserServer.ts";
import { chrome } from "../chrome.ts";
import { element } from "../element.ts";
import { loadTexts } from "../texts.ts";
import { Actions } from "./Actions.ts";
import { browserHeader } from "./browserHeader.ts";
import { FileSection } from "./FileSection.ts";
import { pageSection } from "./pageSection.ts";

const texts = await loadTexts();
const actions = new Actions(texts);
const files = new FileSection(texts, actions);

document.addEventListener("paste", ({ clipboardData }) => {
  for (const file of clipboardData?.files ?? []) void actions.run(() => files.save(file));
});
document.body.append(
  element(
    "main",
    {},
    browserHeader(texts),
    actions.button(texts.newChat, "primary", () => tellServer("/open-in-korvane", { newSession: true })),
    actions.failureLine,
    pageSection(texts, actions, files),
    files.element,
    element("footer", {}, actions.button(texts.closeBrowser, "", closeWindows)),
  ),
);

/** As by hand: a page in which somebody has written may ask first. Without its last window the browser ends. */
async function closeWindows(): Promise<void> {
  const windows = await chrome.windows.getAll();
  await Promise.all(windows.map(({ id }) => chrome.windows.remove(id)));
}
