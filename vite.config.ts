import { readdirSync } from "node:fs";
import { join } from "node:path";
import tailwindcss from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import { defineConfig } from "vite";
import { buildConstants } from "./scripts/buildConstants.mjs";

const root = join(import.meta.dirname, "src/renderer");

/** The pages: every HTML file at the top of src/renderer is one. */
export default defineConfig({
  root,
  base: "./",
  define: buildConstants,
  plugins: [react(), tailwindcss()],
  build: {
    target: "chrome140",
    outDir: "../../dist/renderer",
    emptyOutDir: true,
    assetsInlineLimit: 0,
    manifest: true,
    reportCompressedSize: false,
    rolldownOptions: {
      input: readdirSync(root)
        .filter((name) => name.endsWith(".html"))
        .map((name) => join(root, name)),
    },
  },
});
