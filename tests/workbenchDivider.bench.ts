/*
 * Measures how long the workbench takes for one step of its divider, against setting the same two
 * widths directly by style. It starts local services and the built application, signs in, fills
 * both columns with enough content to make layout cost something, and holds the divider pressed
 * while timeSteps runs in the page. The result is the median of several rounds for each way.
 */
import { join } from "node:path";
import { startLocalServices } from "@korvane/local-services";
import { launchApp } from "@korvane/shell/testing";
import { median } from "es-toolkit";

const MAIN_SCRIPT = join(import.meta.dirname, "../dist/main/main.js");
const DIVIDER = '[aria-label="Resize workspace and assistant panels"]';
const STEPS = 100;
const ROUNDS = 5;

/** A step lasts until the new widths are laid out. Painting costs both ways the same, and is left out. */
export default async function measure() {
  const services = await startLocalServices();
  const app = await launchApp(MAIN_SCRIPT, { env: services.env });
  try {
    const page = app.test.page();
    services.patchState({ visitor: { account: "a1", company: "c1" } });
    await page.call("authAPI.openLoginBrowser", { attemptId: "bench", url: `${services.consoleUrl}/auth/login` });
    await page.resize(1920, 900);
    await page.movePointer(DIVIDER);
    await page.evaluate(fillColumns);
    // Stays pressed through all rounds, so that the pointermove events sent by timeSteps count as
    // dragging.
    await page.pressPointer();
    const dragged: number[] = [];
    const byHand: number[] = [];
    // Both ways take turns within each round, so that warming up or a slow spell of the machine
    // affects both.
    for (let round = 0; round < ROUNDS; round++) {
      byHand.push(await page.evaluate(timeSteps, STEPS, null));
      dragged.push(await page.evaluate(timeSteps, STEPS, DIVIDER));
    }
    return [
      {
        what: "workbench: one step of the divider, between a table of 50 rows and 40 paragraphs",
        value: median(dragged),
        unit: "ms",
        yardstick: { what: "setting the two widths by hand", value: median(byHand) },
        goal: 1.5,
      },
    ];
  } finally {
    // The application goes first, since it uses the services.
    await app.stop();
    await services.close();
  }
}

/** Runs in the page. */
function fillColumns(): void {
  const text = "Garden lights are your slowest group: 43 weeks of stock at the current pace. ";
  const row = `<tr><td>${text}</td>${"<td>1,234.50</td>".repeat(5)}</tr>`;
  const fill = (selector: string, html: string) =>
    document.querySelector(selector)?.insertAdjacentHTML("afterbegin", html);
  fill('[aria-label="Workspace"]', `<table style="width: 100%">${row.repeat(50)}</table>`);
  fill('[aria-label="Assistant"] > div', `<p>${text.repeat(4)}</p>`.repeat(40));
}

/** Runs in the page. Without the divider's selector it sets the widths by hand. */
async function timeSteps(steps: number, divider: string | null): Promise<number> {
  const grid = document.querySelector("[data-slot=workbench-grid]") as HTMLElement;
  const chat = grid.querySelector('[aria-label="Assistant"] > div') as HTMLElement;
  const began = performance.now();
  for (let step = 0; step < steps; step++) {
    // Moves 2 pixels per step, so each step changes the layout. At step 0 the chat is 1920 - 240 -
    // 1 - 1000 = 679 wide, at step 99 it is 481, so neither column reaches its minimum. This holds
    // only for a window 1920 wide with the history shown.
    const clientX = 1000 + 2 * step;
    const assistantWidth = 1920 - 240 - 1 - clientX;
    if (divider) {
      // Must bubble, because React listens at its root and not at the element.
      grid.querySelector(divider)?.dispatchEvent(new PointerEvent("pointermove", { bubbles: true, clientX }));
    } else {
      grid.style.gridTemplateColumns = `224px minmax(0, 1fr) 1px ${assistantWidth}px 240px`;
      chat.style.width = `${assistantWidth}px`;
    }
    // React draws in a microtask.
    await Promise.resolve();
    // Reading offsetWidth forces the layout at once, which brings it into the measured time. The
    // comparison also stops a run in which the divider didn't follow.
    if (chat.offsetWidth !== assistantWidth) throw new Error(`The chat is ${chat.offsetWidth} px wide at step ${step}`);
  }
  return (performance.now() - began) / steps;
}
