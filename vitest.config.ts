import { readFileSync } from "node:fs";
import { join } from "node:path";
import { pageScripts } from "@korvane/shell/build";
import react from "@vitejs/plugin-react";
import { partition } from "es-toolkit";
import { defineConfig } from "vitest/config";
import { BaseSequencer, type TestSpecification } from "vitest/node";
import { filesIn, root } from "./scripts/project.mjs";

const FOLDERS = ["packages", "src", "scripts", "tests"];
const everywhere = (name: string) => [`{${FOLDERS}}/**/${name}`];
/**
 * Files that replace a module need modules of their own, and those that count all timers a process in which no earlier file
 * still sets any. The others share theirs, which takes a third of the time.
 */
const onTheirOwn = filesIn(...FOLDERS).filter(
  (file) =>
    file.endsWith(".test.ts") &&
    /^vi\.mock\(|getTimerCount|playedStores\.fixture/m.test(readFileSync(join(root, file), "utf8")),
);

/** Page tests that use what only Node's own context has: its cryptography and streams, or the agent's libraries. */
const NEEDING_NODE = [
  "src/renderer/chat/runtime/session/scenarios.test.tsx",
  "src/renderer/pages/appstore/data-assets/dataAssets.test.tsx",
  "src/renderer/pages/settings/usage/usage.test.tsx",
  "src/renderer/shell/uploads/uploads.test.tsx",
];

/** Begun last, they would keep the whole run waiting. */
const LONG_FILES = [
  /\/(agentComesBack|besideTheChat|chatEngine|realShell|replaceProfile|runBrowserTool|startup|storeKeepsSignIn|storeSignIn|testRuns|twoComputers|updates|watchdogs)\.app\.test\.ts$/,
  /\/(gateway\/services|plugins\/plugins|session\/scenarios|systemProcesses|VersionTrial)\.test\.tsx?$/,
  // Each loads all its modules itself.
  ...onTheirOwn,
];

class LongFilesFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]) {
    return partition(await super.sort(files), ({ moduleId }) => LONG_FILES.some((file) => moduleId.match(file))).flat();
  }
}

export default defineConfig({
  plugins: [pageScripts()],
  test: {
    sequence: { sequencer: LongFilesFirst },
    testTimeout: 20_000,
    hookTimeout: 30_000,
    projects: [
      {
        extends: true,
        test: {
          name: "node",
          include: everywhere("*.test.ts"),
          exclude: ["**/node_modules/**", "**/*.app.test.ts", ...onTheirOwn],
          isolate: false,
          setupFiles: "tests/nodeSetup.ts",
        },
      },
      { extends: true, test: { name: "node-alone", include: onTheirOwn } },
      {
        extends: true,
        plugins: [react()],
        // There are none to find, and looking for them holds up the first tests.
        environments: { __vitest_vm__: { optimizeDeps: { noDiscovery: true } } },
        test: {
          name: "dom",
          environment: "jsdom",
          // A thread loads jsdom once for all its files. It starts anew when they have filled this much of its memory.
          pool: "vmThreads",
          vmMemoryLimit: "1GB",
          include: everywhere("*.test.tsx"),
          exclude: ["**/node_modules/**", ...NEEDING_NODE],
          setupFiles: "tests/domSetup.ts",
        },
      },
      {
        extends: true,
        plugins: [react()],
        test: {
          name: "dom-in-node",
          environment: "jsdom",
          pool: "threads",
          include: NEEDING_NODE,
          setupFiles: "tests/domSetup.ts",
        },
      },
      {
        extends: true,
        test: {
          name: "app",
          include: everywhere("*.app.test.ts"),
          globalSetup: "tests/buildFirst.ts",
          env: {
            // What a page of a test doesn't live long enough for: V8's middle compiler, threads that clear up its memory, a
            // process that only draws, and one from which unsandboxed processes are forked. Starting that costs as much as
            // the one that a store's browser forks. Without a graphics card, browsers would play one. Their tabs, buttons and
            // side panel would move, which no test looks at.
            SHELL_BROWSER_FLAGS: [
              "--js-flags=--no-maglev,--single-threaded-gc",
              "--in-process-gpu",
              "--disable-gpu",
              "--disable-software-rasterizer",
              "--no-unsandboxed-zygote",
              "--animation-duration-scale=0",
            ].join(" "),
            // In so short a life, one thread that helps V8 is enough.
            TESTED_NODE_OPTIONS: `--v8-pool-size=1 --require=${JSON.stringify(join(root, "tests/unhurriedParser.cjs"))}`,
            // Each Node process would read them all as it starts.
            NODE_EXTRA_CA_CERTS: "",
          },
          isolate: false,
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
