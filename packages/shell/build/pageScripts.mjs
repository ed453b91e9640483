import { build, minify, parseAst } from "vite";

const QUERY = "?script";

/**
 * Bundles a file that runs inside a page to the text of one expression, whose value is the file's default export.
 * Bridge scripts are built this way too.
 * @param {string} file
 * @param {{ define?: Record<string, string>, minify?: boolean }} [options]
 */
export async function bundlePageScript(file, { define = {}, minify = false } = {}) {
  const result = await build({
    configFile: false,
    logLevel: "warn",
    define,
    plugins: [withoutWhiteSpace()],
    build: {
      target: "chrome140",
      write: false,
      minify,
      copyPublicDir: false,
      reportCompressedSize: false,
      rolldownOptions: {
        input: file,
        preserveEntrySignatures: "strict",
        output: { format: "iife", name: "script", exports: "default", minify },
      },
    },
  });
  if (!("output" in result)) throw new Error(`${file} did not bundle to one script`);
  return `(() => {${result.output[0].code}\nreturn script;})()`;
}

/**
 * Lets Node code import such a text: `import expression from "./click.page.ts?script"`.
 * @returns {import("vite").Plugin}
 */
export function pageScripts() {
  return {
    name: "page-scripts",
    enforce: "pre",
    async load(id) {
      if (!id.endsWith(QUERY)) return null;
      return `export default ${JSON.stringify(await bundlePageScript(id.slice(0, -QUERY.length)))};`;
    },
  };
}

/**
 * Bundles entries that run in Node: the main process, helper processes, worker threads.
 * @param {{ input: Record<string, string>, outDir: string, define?: Record<string, string>, external?: RegExp }} options
 */
export async function bundleForNode({ input, outDir, define = {}, external }) {
  await build({
    configFile: false,
    logLevel: "warn",
    define,
    plugins: [pageScripts(), withoutWhiteSpace(), statementsOnLines()],
    // Native packages can't be bundled.
    ssr: { noExternal: true, external: ["better-sqlite3", "koffi"] },
    build: {
      ssr: true,
      target: "node20",
      outDir,
      emptyOutDir: true,
      minify: false,
      sourcemap: true,
      copyPublicDir: false,
      reportCompressedSize: false,
      rolldownOptions: {
        input,
        external,
        // Our own steps take half of its time, which it would complain of.
        checks: { bundlerTimings: false },
        // Its own step would lay the code out anew.
        output: { entryFileNames: "[name].js", chunkFileNames: "[name]-[hash].js", minify: false },
      },
    },
  });
}

/**
 * Node reads a quarter less at each start, and a page at each look at it. All names stay, for the stacks in logs.
 * @returns {import("vite").Plugin}
 */
function withoutWhiteSpace() {
  return {
    name: "without-white-space",
    enforce: "post",
    renderChunk: (code, { fileName }) =>
      minify(fileName, code, {
        module: true,
        compress: false,
        mangle: false,
        codegen: { removeWhitespace: true },
        sourcemap: true,
      }),
  };
}

/**
 * A stack's line then leads to one function, and Node, which prints the line of an error that nobody caught, doesn't
 * print the whole file.
 * @returns {import("vite").Plugin}
 */
function statementsOnLines() {
  return {
    name: "statements-on-lines",
    enforce: "post",
    renderChunk(code, _chunk, _options, { magicString }) {
      for (const { start } of parseAst(code).body.slice(1)) magicString?.appendLeft(start, "\n");
      return magicString;
    },
  };
}
