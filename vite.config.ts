import { createHash } from "node:crypto";
import { cpSync, readdirSync, readFileSync } from "node:fs";
import { createRequire } from "node:module";
import { dirname, join } from "node:path";
import tailwindcss from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import { createElement, type ReactNode } from "react";
import { renderToStaticMarkup } from "react-dom/server";
import { compile } from "tailwindcss";
import { defineConfig, type Plugin, runnerImport } from "vite";
import { buildConstants } from "./scripts/buildConstants.mjs";

const root = join(import.meta.dirname, "src/renderer");

/** The pages: every HTML file at the top of src/renderer is one. */
export default defineConfig({
  root,
  base: "./",
  define: buildConstants,
  plugins: [react(), tailwindcss(), debugIds(), pdfData(), firstPicture()],
  worker: { format: "es", plugins: () => [decoderWithoutDocument()] },
  build: {
    target: "chrome140",
    outDir: "../../dist/renderer",
    emptyOutDir: true,
    assetsInlineLimit: 0,
    manifest: true,
    // What a window loads later has its files here already: asking for them ahead only takes time from its start.
    modulePreload: {
      polyfill: false,
      resolveDependencies: (_file, files, { hostType }) => (hostType === "html" ? files : []),
    },
    sourcemap: "hidden",
    reportCompressedSize: false,
    // The large ones load when first needed; the first load has a goal of its own in the bench.
    chunkSizeWarningLimit: 2_000,
    rolldownOptions: {
      input: readdirSync(root)
        .filter((name) => name.endsWith(".html"))
        .map((name) => join(root, name)),
      output: { codeSplitting: { groups: startFiles() } },
    },
  },
});

/**
 * The Markdown parser's decoder needs `document` in its build for browsers. Workers can't be given export conditions
 * of their own, so they get what Node finds: the same file that the "worker" condition names.
 */
function decoderWithoutDocument(): Plugin {
  return {
    name: "decoder-without-document",
    enforce: "pre",
    resolveId: (id, importer) =>
      id === "decode-named-character-reference" && importer ? createRequire(importer).resolve(id) : undefined,
  };
}

/**
 * What a start needs comes in four files instead of 150, each of which the main process would have to hand over. They
 * stand in the order in which they are needed: what an earlier one has, a later one imports, and never the other way.
 */
function startFiles() {
  const entries = {
    everyWindow: ["pages/tray-hover/main.tsx"],
    firstScreen: ["main.tsx"],
    behindFirstScreen: ["update/UpdateUiRoot.tsx", "shell/runtime/BackgroundServices.tsx"],
    signedIn: ["signedInWindow.ts"],
  };
  return Object.entries(entries).map(([name, files], index) => {
    const needed = new Set(files.map((file) => join(root, file)));
    return {
      debugName: name,
      priority: 4 - index,
      name(id: string, graph: { getModuleInfo(id: string): { importedIds: string[] } | null }) {
        for (const found of needed) for (const next of graph.getModuleInfo(found)?.importedIds ?? []) needed.add(next);
        // A page's own entry stays apart: it would run in every window that needs something else of its file.
        return needed.has(id) && !id.endsWith("main.tsx") ? name : null;
      },
    };
  });
}

/**
 * Draws the starting screen into the main page itself, with the few styles it needs, so that it is painted before the
 * first script has come. The style sheet follows it: a page shows nothing that stands behind one that is still loading.
 */
function firstPicture(): Plugin {
  return {
    name: "first-picture",
    apply: "build",
    async transformIndexHtml(html, { filename }) {
      if (filename !== join(root, "index.html")) return html;
      const file = join(root, "shell/startup/FirstPicture.tsx");
      const { module } = await runnerImport<{ FirstPicture: () => ReactNode }>(file);
      const picture = renderToStaticMarkup(createElement(module.FirstPicture));
      const [styleSheet = ""] = /<link rel="stylesheet".*?>/.exec(html) ?? [];
      return html
        .replace(styleSheet, `<style>${await stylesOf(picture)}</style>`)
        .replace('<div id="app"></div>', `<div id="app">${picture}</div>${styleSheet}`);
    },
  };
}

async function stylesOf(html: string): Promise<string> {
  const { build } = await compile('@import "./app.css";', {
    base: join(root, "ui-kit/styles"),
    async loadStylesheet(id, from) {
      const path = id.startsWith(".") ? join(from, id) : createRequire(import.meta.url).resolve(`${id}/index.css`);
      return { path, base: dirname(path), content: readFileSync(path, "utf8") };
    },
  });
  const styles = build([...html.matchAll(/class="(.*?)"/g)].flatMap(([, names = ""]) => names.split(" ")));
  // The picture has no text. The first layer is the one that only the whole style sheet has, and must stay the lowest.
  return `@layer properties;${styles.replace(/@font-face {.*?}|\/\*.*?\*\//gs, "").replace(/\s+/g, " ")}`;
}

/** What the PDF library loads when a document needs it: character maps, fonts, decoders and colour profiles. */
function pdfData(): Plugin {
  const library = join(import.meta.dirname, "node_modules/pdfjs-dist");
  return {
    name: "pdf-data",
    apply: "build",
    writeBundle({ dir = "" }) {
      for (const folder of ["cmaps", "standard_fonts", "wasm", "iccs"])
        cpSync(join(library, folder), join(dir, "pdfjs", folder), { recursive: true });
    },
  };
}

/** Gives each script an id that its source map carries too, so that a reported stack can be read in source terms. */
function debugIds(): Plugin {
  // As long as the id that takes its place, or the map's columns would be off.
  const blank = "00000000-0000-0000-0000-0000000debug";
  return {
    name: "debug-ids",
    banner: `(globalThis._debugIds ??= {})[new Error().stack] = "${blank}";`,
    // After the bundler's own steps, which write some maps anew.
    generateBundle: {
      order: "post",
      handler(_options, bundle) {
        for (const script of Object.values(bundle).filter((file) => file.type === "chunk")) {
          const digest = createHash("sha256").update(script.code).digest("hex");
          const debugId = digest.replace(/(.{8})(.{4})(.{4})(.{4})(.{12}).*/, "$1-$2-$3-$4-$5");
          script.code = script.code.replace(blank, debugId);
          const map = bundle[`${script.fileName}.map`];
          if (map?.type === "asset") map.source = JSON.stringify({ ...JSON.parse(String(map.source)), debugId });
        }
      },
    },
  };
}
