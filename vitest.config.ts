import { pageScripts } from "@korvane/shell/build";
import react from "@vitejs/plugin-react";
import { defineConfig } from "vitest/config";

const everywhere = (name: string) => [`{packages,src,scripts,tests}/**/${name}`];

export default defineConfig({
  plugins: [pageScripts()],
  test: {
    testTimeout: 20_000,
    hookTimeout: 30_000,
    projects: [
      {
        extends: true,
        test: { name: "node", include: everywhere("*.test.ts"), exclude: ["**/node_modules/**", "**/*.app.test.ts"] },
      },
      {
        extends: true,
        plugins: [react()],
        test: { name: "dom", environment: "jsdom", include: everywhere("*.test.tsx"), setupFiles: "tests/domSetup.ts" },
      },
      {
        extends: true,
        test: {
          name: "app",
          include: everywhere("*.app.test.ts"),
          globalSetup: "tests/buildFirst.ts",
          // These run against real deadlines, which a stalled machine can miss. A second try shows in the output.
          retry: 1,
          testTimeout: 90_000,
          hookTimeout: 90_000,
          expect: { poll: { timeout: 20_000 } },
        },
      },
    ],
  },
});
