import type { TurnServices } from "../../conversation/turn/TurnServices.ts";
import type { Feature } from "../Feature.ts";
import { BrowserLine } from "./BrowserLine.ts";
import { Browsers } from "./Browsers.ts";
import { browserTools } from "./browserTools.ts";

export function browserFeature(services: TurnServices): Feature {
  return { tools: browserTools(new Browsers(new BrowserLine(services), services.life)) };
}
