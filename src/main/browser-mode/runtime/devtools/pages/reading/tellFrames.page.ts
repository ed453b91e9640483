import cornerOf from "./cornerOf.page.ts";
import type { FrameAnswer } from "./pageAnswers.ts";
import { FRAME, FRAMES } from "./pageScriptTerms.ts";
import { middleOfWindow, screenNow } from "./scrolling.page.ts";

/** Of what a text names by its numbers, from the first one on. Whoever reads on in them finds them in the document, in this order. */
export function tellFrames(named: Element[], first = 0): FrameAnswer[] {
  const frames = named.filter((it) => it.matches(FRAME)) as HTMLElement[];
  Reflect.set(document, Symbol.for(FRAMES), frames);
  const { top, bottom } = screenNow();
  const middle = frames.length > 0 && middleOfWindow();
  return frames.map((frame) => {
    const { y, scale } = cornerOf(frame);
    const screen = { top: (top - y) / scale, bottom: (bottom - y) / scale };
    return { index: first + named.indexOf(frame), screen, isInMiddle: frame === middle };
  });
}
