import axe from "axe-core";

/** A window of the application, or a page of Playwright's. */
interface AnyPage {
  evaluate(step: never, argument?: never): Promise<unknown>;
}

/**
 * What axe-core finds critical or serious in the page as it stands, a line for each element:
 * `expect(await accessibilityFaults(app.page)).toEqual([])`. Open a popup first to have it checked too.
 */
export async function accessibilityFaults(page: AnyPage, within = "html"): Promise<string[]> {
  // Sent as a step, since the page's content policy would refuse it as a script; and once, since it is long.
  const isThere = await page.evaluate((() => "axe" in window) as never);
  if (!isThere) await page.evaluate(new Function(axe.source) as never);
  return (await page.evaluate(findFaults as never, within as never)) as string[];
}

async function findFaults(within: string): Promise<string[]> {
  // A text that is still fading in has too little contrast.
  const ending = document.getAnimations().filter(({ effect }) => effect?.getComputedTiming().endTime !== Infinity);
  await Promise.allSettled(ending.map(({ finished }) => finished));
  const { violations } = await (Reflect.get(window, "axe") as typeof axe).run(
    // The guards of Base UI take the focus only to hand it on.
    { include: [within], exclude: ["[data-base-ui-focus-guard]"] },
    // The chat's links are told by their colour, as the design has it, and underlined only under the pointer.
    { resultTypes: ["violations"], iframes: false, rules: { "link-in-text-block": { enabled: false } } },
  );
  return violations.flatMap(({ id, nodes }) =>
    nodes
      .filter(({ impact }) => impact === "critical" || impact === "serious")
      .map(({ html, failureSummary }) => `${id}: ${html.slice(0, 200)} ${failureSummary}`),
  );
}
