/*
 * Starts a graph server on this computer and gives back its addresses with the means to stop it.
 * What the graph and the guard need goes into the shared `studio` object first, since the server
 * reaches them through a small entry module that is written to disk here and loaded by path. The
 * server starts after that, and its assistant's recursion limit is stored last, over HTTP, when
 * there is a server to answer. The two environment ids decide whether an agent runs and which
 * folder holds the threads.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { join, relative } from "node:path";
import { pathToFileURL } from "node:url";
import { embedAgent } from "@korvane/agent-core/gateway";
import { readJsonFile } from "@korvane/files";
import { type AppContext, check, type GraphStudioReadyMessage, nonBlankText, openRecord } from "@korvane/protocol";
import type { Variables } from "@korvane/settings";
import { GRAPH_ID, persistStudioRecursionLimit, RECURSION_LIMIT } from "./persistStudioRecursionLimit.ts";
import { resolveTracingHostUrl } from "./resolveTracingHostUrl.ts";
import { studio } from "./studio.ts";

type ParentLine = Parameters<typeof embedAgent>[0];

export interface RunningStudio {
  ready: GraphStudioReadyMessage;
  /** Ends what runs, and keeps the threads. */
  close(): Promise<void>;
}

const GRAPH_FILE = "korvane-graph.mjs";
const WORKERS = 10;

/** Serves the agent's graph on this computer, with an agent of its own for whom the environment names. */
export async function startGraphStudio(parent: ParentLine, env: Variables): Promise<RunningStudio> {
  const host = env.KORVANE_LANGGRAPH_HOST?.trim() || "127.0.0.1";
  const studioHost = resolveTracingHostUrl(env);
  const devFolder = join(env.KORVANE_HOME || process.cwd(), "dev");
  const folder = join(devFolder, "langgraph-sidecar");
  // The mode counts for folders that are made here; one that exists keeps its own.
  await mkdir(folder, { recursive: true, mode: 0o700 });

  // Must be set before openServer, which copies it into the CORS rules. `origin` drops any path,
  // and so has the form of a browser's Origin header, which onlyStudio compares with it.
  studio.origin = new URL(studioHost).origin;
  // A function, so that the file is read again at each call and a later pick counts without a
  // restart.
  studio.modelRef = () => modelRefIn(join(devFolder, "langgraph-runtime-model.json"));
  const context = contextIn(env);
  if (context) studio.agent = await startAgent(parent, context, join(folder, "agent"));
  const graphFile = join(folder, GRAPH_FILE);
  // Written anew at each start, so that it holds the present place of the build and the present
  // limit.
  await writeFile(graphFile, graphEntry());

  // Whoever is signed in must not find the threads of another company.
  const threads = context ? join(folder, "threads", context.accountId, context.companyId) : folder;
  await mkdir(threads, { recursive: true });
  // The graph's path is relative to the server's working folder: "../../../korvane-graph.mjs" from
  // an account's and company's folder, plain "korvane-graph.mjs" without them.
  const server = await openServer(threads, relative(threads, graphFile), { host, port: portIn(env) });
  const port = Number(server.host.slice(server.host.lastIndexOf(":") + 1));
  const apiUrl = `http://${host}:${port}`;
  // A failure here is only logged, because the server runs already and the entry module sets the
  // same limit on the graph.
  await persistStudioRecursionLimit(apiUrl).catch((error) => {
    console.warn("[langgraph-entry] failed to persist Studio recursion limit:", error);
  });
  const studioUrl = `${studioHost}/studio?${new URLSearchParams({ baseUrl: apiUrl })}`;
  return { ready: { type: "langgraph.ready", host, port, apiUrl, studioUrl }, close: server.cleanup };
}

async function startAgent(parent: ParentLine, context: AppContext, home: string) {
  await mkdir(home, { recursive: true, mode: 0o700 });
  const agent = await embedAgent(parent, context, home);
  // Every Chinese locale, "zh-TW" as well as "zh-CN", gets "zh-Hans"; any other gets English.
  agent.speak(Intl.DateTimeFormat().resolvedOptions().locale.startsWith("zh") ? "zh-Hans" : "en");
  // Not awaited, so a slow or failing list of models doesn't hold up the start.
  agent.readModels().catch((error) => console.warn("[langgraph-entry] the models could not be listed:", error));
  // However this process ends, unless it is killed.
  process.on("exit", () => agent.close());
  return agent;
}

async function openServer(cwd: string, graphFile: string, address: { host: string; port: number }) {
  const before = process.env.LANGGRAPH_CONFIG;
  // Set before the import below, which is dynamic for that reason: a static one would run the
  // server's module before this line.
  process.env.LANGGRAPH_CONFIG = withRecursionLimit(before);
  try {
    const { startServer } = await import("@langchain/langgraph-api/server");
    // Without `await`, the finally block would put the old variable back while the server is still
    // starting.
    return await startServer({
      ...address,
      nWorkers: WORKERS,
      cwd,
      graphs: { [GRAPH_ID]: `${graphFile}:agent` },
      auth: { path: `${graphFile}:onlyStudio`, disable_studio_auth: true },
      http: {
        disable_assistants: false,
        disable_threads: false,
        disable_runs: false,
        disable_store: false,
        disable_meta: false,
        cors: { allow_origins: [studio.origin], expose_headers: ["content-location", "x-pagination-total"] },
      },
    });
  } finally {
    // Assigning undefined to a variable of process.env would store the text "undefined".
    if (before === undefined) delete process.env.LANGGRAPH_CONFIG;
    else process.env.LANGGRAPH_CONFIG = before;
  }
}

/** The settings of each graph, by its id, as JSON. */
function withRecursionLimit(given: string | undefined): string {
  const settings = given ? JSON.parse(given) : {};
  // Other graphs' settings stay. For this graph the later key wins: a given recursion_limit of 25
  // becomes 100, and its other settings are kept.
  return JSON.stringify({ ...settings, [GRAPH_ID]: { ...settings[GRAPH_ID], recursion_limit: RECURSION_LIMIT } });
}

/** Lies in the server's folder and leads to the built graph, which lies beside this script. */
function graphEntry(): string {
  const graph = JSON.stringify(pathToFileURL(join(import.meta.dirname, "agentGraph.js")));
  // The exported names `agent` and `onlyStudio` are those that openServer asks for behind the
  // colon, so they must change together.
  return `import { agent as graph, resolveStudioInputAttachments, withStudioInputAttachments } from ${graph};
export { onlyStudio } from ${graph};

export async function agent(config) {
  const attachments = await resolveStudioInputAttachments(config);
  return withStudioInputAttachments(graph.withConfig({ recursionLimit: ${RECURSION_LIMIT} }), attachments);
}
`;
}

function contextIn(env: Variables): AppContext | null {
  const accountId = env.KORVANE_LANGGRAPH_DEV_ACCOUNT_ID;
  const companyId = env.KORVANE_LANGGRAPH_DEV_COMPANY_ID;
  return accountId && companyId ? { accountId, companyId } : null;
}

/** Any free port, unless one is asked for. */
function portIn(env: Variables): number {
  // An unset variable gives NaN; that, "80.5" and "70000" all end as 0.
  const port = Number(env.KORVANE_LANGGRAPH_PORT);
  return Number.isInteger(port) && port > 0 && port < 65_536 ? port : 0;
}

/** The model that was last picked in the chat. */
function modelRefIn(path: string): string {
  // Content without a usable modelRef gives "auto" instead of an error.
  const picked = check(openRecord({ modelRef: nonBlankText }), readJsonFile(path));
  return picked.ok ? picked.value.modelRef : "auto";
}
