// `node --import ./scripts/typescript.mjs FILE.ts` lets Node 20 run the project's TypeScript as it is.
import { register } from "node:module";

register("./typescriptHooks.mjs", import.meta.url);
