import type { TestPage } from "@korvane/shell/testing";

export const ASSISTANT = ':is([aria-label="Assistant"], [aria-label="助手"])';
export const MESSAGE_FIELD = `${ASSISTANT} [role=textbox][contenteditable=true]`;

/** Waits until the assistant's composer takes keys, and puts the cursor behind what stands there. */
export async function focusComposer(page: TestPage): Promise<void> {
  await page.click(MESSAGE_FIELD);
  await page.press("Control+End");
}

/** As somebody does who doesn't want to send what stands there. */
export async function clearComposer(page: TestPage): Promise<void> {
  await focusComposer(page);
  await page.press("Control+a");
  await page.press("Backspace");
}

/** Types the text behind what stands in the composer, and presses Enter once it can be sent. */
export async function sendFromComposer(page: TestPage, text = ""): Promise<void> {
  await focusComposer(page);
  if (text) await page.type(text);
  await page.waitFor(`${ASSISTANT} button:is([aria-label="Send"], [aria-label="发送"]):enabled`);
  await page.press("Enter");
}

/** The sentence in a region's composer as it reads, and the names of its attachments. */
export function composerContent(page: TestPage, region = ASSISTANT): Promise<{ text?: string; attachments: string[] }> {
  return page.evaluate((within: string) => {
    const removers = document.querySelectorAll(`${within} button[aria-label^="Remove "][aria-label*="."]`);
    return {
      text: document.querySelector(`${within} [role=textbox][contenteditable]`)?.textContent ?? undefined,
      attachments: [...removers].map(({ ariaLabel }) => `${ariaLabel}`.replace("Remove ", "")),
    };
  }, region);
}
