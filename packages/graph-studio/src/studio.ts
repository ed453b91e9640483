import type { EmbeddedAgent } from "@korvane/agent-core/gateway";

/** What the graph works with. The graph server loads the graph by its path, so nothing can be handed to it. */
export const studio = {
  /** Null while nobody is signed in. */
  agent: null as EmbeddedAgent | null,
  /** Of the web pages, only those of this origin may call the server. */
  origin: "",
  modelRef: () => "auto",
};
