import { join } from "node:path";
import tailwindcss from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import { root } from "./project.mjs";

/**
 * The kit's gallery is a page of its own, outside the application's build; `npm run kit` and its tests share this.
 * @returns {import("vite").InlineConfig}
 */
export function galleryConfig() {
  return {
    configFile: false,
    root: join(root, "src/renderer/ui-kit/gallery"),
    cacheDir: join(root, "node_modules/.vite/kit"),
    plugins: [react(), tailwindcss()],
    server: { host: "127.0.0.1" },
    build: { target: "chrome140" },
  };
}
