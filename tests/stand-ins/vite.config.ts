import { join } from "node:path";
import { mergeConfig, type Plugin } from "vite";
import pages from "../../vite.config.ts";

const standIns = JSON.stringify(join(import.meta.dirname, String(process.env.STAND_INS)));

const appendToEntry: Plugin = {
  name: "stand-ins",
  transform(code, id) {
    if (!id.endsWith("/src/renderer/main.tsx")) return null;
    return `${code}\nimport { addStandIns } from ${standIns};\naddStandIns();`;
  },
};

/** The application's own pages, with one more step at the end of the main window's entry. */
export default mergeConfig(pages, { plugins: [appendToEntry], logLevel: "error", build: { sourcemap: false } });
