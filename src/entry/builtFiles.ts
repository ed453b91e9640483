import { join } from "node:path";

/** Where the build puts things. Bundled, this code lies in dist/main. */
export const builtFiles = {
  applicationDir: join(import.meta.dirname, "../.."),
  pagesDir: join(import.meta.dirname, "../renderer"),
  /** Only a workspace has it. */
  localServices: join(import.meta.dirname, "../local-services/start.js"),
  /** The script made of src/entry/NAME.entry.ts. */
  processEntry: (name: string) => join(import.meta.dirname, `${name}.js`),
  /** The script made of src/entry/development/NAME.entry.ts. Only a build that was asked for them has these. */
  developmentEntry: (name: string) => join(import.meta.dirname, "../development", `${name}.js`),
  /** Lies in its package, where alone its libraries are found. */
  graphStudio: join(import.meta.dirname, "../../packages/graph-studio/.output/langgraph.js"),
  /** The script made of src/bridge/NAME.entry.ts. */
  bridge: (name: string) => join(import.meta.dirname, "../bridge", `${name}.js`),
};
