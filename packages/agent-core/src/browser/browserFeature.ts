import type { Feature } from "../context/Feature.ts";
import type { TurnServices } from "../turn/Run.ts";
import { BrowserLine } from "./BrowserLine.ts";
import { browserTools } from "./browserTools.ts";

export function browserFeature(services: TurnServices): Feature {
  return { tools: browserTools(new BrowserLine(services)) };
}
