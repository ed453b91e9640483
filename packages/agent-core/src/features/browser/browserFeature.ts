import type { Conversations } from "../../conversation/turn/Conversations.ts";
import type { TurnServices } from "../../conversation/turn/TurnServices.ts";
import type { Feature } from "../Feature.ts";
import { BrowserLine } from "./BrowserLine.ts";
import { Browsers } from "./Browsers.ts";
import { browserTools } from "./browserTools.ts";

export function browserFeature(services: TurnServices, conversations: Conversations): Feature {
  const browsers = new Browsers(new BrowserLine(services), services.life);
  return {
    tools: browserTools(browsers),
    start() {
      // What somebody has stopped isn't to be saved.
      conversations.onDidEndTurn((turn) => {
        if (turn.status === "completed") browsers.leaveFieldsOf(turn);
      });
    },
  };
}
