/*
 * Builds the browser tools on a Browsers and a BrowserLine of their own, which are made anew at
 * each call.
 */
import type { Feature } from "../context/Feature.ts";
import type { TurnServices } from "../turn/Run.ts";
import { BrowserLine } from "./BrowserLine.ts";
import { Browsers } from "./Browsers.ts";
import { browserTools } from "./browserTools.ts";

export function browserFeature(services: TurnServices): Feature {
  return { tools: browserTools(new Browsers(new BrowserLine(services))) };
}
