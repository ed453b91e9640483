/*
 * Builds the application's pages with all fixtures of this folder inside, and lets each page
 * choose one when it starts. The plugin adds its code to the main window's entry, and the choice
 * is read from a meta tag, so one build serves every fixture.
 */
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { mergeConfig, type Plugin } from "vite";
import pages from "../../vite.config.ts";

const fixtures = readdirSync(import.meta.dirname).filter((name) => name.endsWith(".fixture.tsx"));

const appendToEntry: Plugin = {
  name: "stand-ins",
  transform(code, id) {
    if (!id.endsWith("/src/renderer/main.tsx")) return null;
    const imports = fixtures.map(
      (name, index) => `import * as standIns${index} from ${JSON.stringify(join(import.meta.dirname, name))};`,
    );
    const byName = fixtures.map((name, index) => `${JSON.stringify(name)}: standIns${index}`);
    const chosen = `document.querySelector("meta[name=stand-ins]").content`;
    // The imports run first wherever they stand in a module, so all fixtures are loaded, but only
    // the chosen one's `addStandIns` is called.
    return `${code}\n${imports.join("\n")}\n({ ${byName.join(", ")} })[${chosen}].addStandIns();`;
  },
};

/** The application's own pages, with one more step at the end of the main window's entry. */
export default mergeConfig(pages, { plugins: [appendToEntry], logLevel: "error", build: { sourcemap: false } });
