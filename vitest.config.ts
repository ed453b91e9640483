import { pageScripts } from "@korvane/shell/build";
import react from "@vitejs/plugin-react";
import { defineConfig } from "vitest/config";

const everywhere = (name: string) => [`{packages,src,scripts,tests}/**/${name}`];

export default defineConfig({
  plugins: [pageScripts()],
  test: {
    // A test ends by what it waits for. These only end one that would wait for ever, also on a busy machine.
    testTimeout: 180_000,
    hookTimeout: 180_000,
    expect: { poll: { timeout: 30_000 } },
    // For a machine that stalls. The end of the run names each test that needed it, and that is a fault.
    retry: 1,
    // React may still have something to draw when a simulated page has gone with its tests.
    onUnhandledError: ({ message }) => message !== "window is not defined",
    projects: [
      {
        extends: true,
        test: {
          name: "node",
          include: everywhere("*.test.ts"),
          exclude: ["**/node_modules/**", "**/*.app.test.ts"],
        },
      },
      {
        extends: true,
        plugins: [react()],
        test: {
          name: "dom",
          environment: "jsdom",
          include: everywhere("*.test.tsx"),
          setupFiles: "tests/domSetup.ts",
        },
      },
      {
        extends: true,
        test: {
          name: "app",
          include: everywhere("*.app.test.ts"),
          globalSetup: "tests/buildFirst.ts",
          // After the others. Each starts a browser and several processes.
          sequence: { groupOrder: 1 },
          maxWorkers: "50%",
        },
      },
    ],
  },
});
