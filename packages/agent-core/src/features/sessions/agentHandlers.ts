/*
 * Serves the control actions on agents straight from the company's store. Changes go through
 * `save` and lookups by id through `requireAgent`, so an unknown id is refused with `NOT_FOUND`
 * before anything is written or removed.
 */
import type { AgentDefinition } from "@korvane/protocol";
import type { ContextServices } from "../../ground/context/ContextServices.ts";
import { ControlRefusal, type ResourceHandlers } from "../../ground/control/ControlPlane.ts";
import { holdsKeyword, pageFrom } from "../../ground/control/pageFrom.ts";
import { patched } from "../../ground/control/patched.ts";
import type { CompanyStore } from "../../ground/store/CompanyStore.ts";

export function agentHandlers({ store, surroundings }: ContextServices): ResourceHandlers<"agent"> {
  // Callers can't hand in `isDefault`. The agent is read back after saving, so the answer carries
  // the flag as the store gives it.
  const save = (agent: Omit<AgentDefinition, "isDefault">) => {
    store.agents.save(agent);
    return requireAgent(store, agent.id);
  };
  return {
    // The new id comes after the fields, so it wins over one among them.
    create: (fields) => save({ ...fields, id: surroundings.newId() }),
    get: ({ id }) => requireAgent(store, id),
    update: (changes) => save(patched(requireAgent(store, changes.id), changes)),
    delete({ id }) {
      if (requireAgent(store, id).isDefault) {
        throw new ControlRefusal("INVALID_STATE", "The default agent can't be deleted");
      }
      if (store.agents.isInUse(id)) {
        throw new ControlRefusal("INVALID_STATE", "The agent still has sessions or scheduled tasks");
      }
      store.agents.remove(id);
      return { id };
    },
    list({ keyword, isDefault, ...paging }) {
      // An undefined `isDefault` keeps both kinds, whereas `false` leaves out the default agent.
      // Filtering comes before paging, so pages are cut from the matches only.
      const matches = store.agents
        .all()
        .filter((agent) => isDefault === undefined || agent.isDefault === isDefault)
        .filter(({ name, description }) => holdsKeyword(keyword, name, description));
      return pageFrom(matches, paging);
    },
  };
}

export function requireAgent(store: CompanyStore, id: string): AgentDefinition {
  const agent = store.agents.find(id);
  if (!agent) throw new ControlRefusal("NOT_FOUND", `Unknown agent: ${id}`);
  return agent;
}
