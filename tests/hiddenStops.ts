import type { TestPage } from "@korvane/shell/testing";

/** Goes back through the page by keyboard, and names each control in the area whose upper edge something else covers. */
export async function hiddenStops(page: TestPage, area: string, count: number): Promise<string[]> {
  const hidden: string[] = [];
  await page.evaluate((selector: string) => {
    const stops = document.querySelectorAll<HTMLElement>(`${selector} :is(a[href], button:enabled, input:enabled)`);
    stops[stops.length - 1]?.focus();
  }, area);
  for (let stop = 0; stop < count; stop++) {
    await page.press("Shift+Tab");
    const name = await page.evaluate((selector: string) => {
      const focused = document.activeElement;
      if (!focused?.closest(selector)) return null;
      const { left, top, width, height } = focused.getBoundingClientRect();
      const seen = document.elementFromPoint(left + width / 2, top + 3);
      // What scrolls is a stop, too, and may be higher than the window.
      const isSeen = height > 200 || focused.contains(seen) || seen?.contains(focused);
      return isSeen ? null : focused.getAttribute("aria-label") || focused.textContent || focused.tagName;
    }, area);
    if (name) hidden.push(name);
  }
  return hidden;
}
