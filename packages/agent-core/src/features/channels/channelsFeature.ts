import type { TurnServices } from "../../conversation/turn/TurnServices.ts";
import { holdsKeyword, pageFrom } from "../../ground/control/pageFrom.ts";
import type { Feature } from "../Feature.ts";
import { Channels } from "./Channels.ts";

export function channelsFeature({ store, secrets }: TurnServices): Feature {
  const channels = new Channels(store.sql, secrets);
  return {
    handlers: {
      channel: {
        create: (config) => channels.create(config),
        get: ({ id }) => channels.require(id),
        update: (changes) => channels.update(changes),
        delete({ id }) {
          channels.delete(id);
          return { id };
        },
        list(params) {
          const filters = ["kind", "enabled", "connectionStatus"] as const;
          const matches = channels
            .all()
            .filter((channel) => filters.every((key) => params[key] === undefined || params[key] === channel[key]))
            .filter(({ id, name }) => holdsKeyword(params.keyword, id, name));
          return pageFrom(matches, params);
        },
      },
    },
  };
}
