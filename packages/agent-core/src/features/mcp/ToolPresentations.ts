import { createHash } from "node:crypto";
import { check, type ToolPresentationControlData, ToolPresentationEntryV1 } from "@korvane/protocol";
import { words } from "es-toolkit";
import type { TurnServices } from "../../conversation/turn/TurnServices.ts";
import { startOf } from "../../ground/model/messageText.ts";
import type { RemoteTool } from "./catalogTools.ts";
import { type McpServer, remoteNameOf } from "./McpServerTable.ts";
import { CHINESE_LINES, englishLinesOf } from "./ownToolLines.ts";

// Together they keep a snapshot below its size limit. Tools beyond them read as the pages' own catalog has it.
const MOST_ENTRIES = 2_000;
const LONGEST_KEY = 200;
const LONGEST_NAME = 60;

const SURFACES = ["tool-card", "process-line"] as const;

const REMOTE_COPY = {
  english: {
    running: "Running {工具名称}",
    completed: "Ran {工具名称}",
    failed: "Failed to run {工具名称}",
    cancelled: "Didn't run {工具名称}",
  },
  chinese: {
    running: "正在执行 MCP 工具 {工具名称}",
    completed: "已完成 MCP 工具执行 {工具名称}",
    failed: "MCP 工具执行失败 {工具名称}",
    cancelled: "已取消 MCP 工具执行 {工具名称}",
  },
};

/** What the user has connected, and what else is called by its full name. */
interface RemoteTools {
  servers: McpServer[];
  others: RemoteTool[];
}

/**
 * Tells the pages how the calls of the agent's tools read. Their own catalog speaks Chinese whatever their language is,
 * so an English interface gets a line for every tool, and a Chinese one for those that the catalog lacks.
 */
export class ToolPresentations {
  #snapshotGeneration = 0;
  #current: ReturnType<ToolPresentations["present"]> | undefined;

  constructor(
    private readonly services: TurnServices,
    private readonly remoteTools: () => RemoteTools,
  ) {
    services.store.preferences.onDidChange(() => this.update());
  }

  get(): ToolPresentationControlData {
    this.#current ??= this.present();
    const { snapshot, contentRevision } = this.#current;
    return { ...snapshot, snapshotGeneration: this.#snapshotGeneration, contentRevision };
  }

  /** For after any change of a server or of the language. The windows hear only of one that changes an entry. */
  update(): void {
    const next = this.present();
    if (next.contentRevision === this.#current?.contentRevision) return;
    this.#current = next;
    const snapshotGeneration = ++this.#snapshotGeneration;
    this.services.broadcastByGeneration((contextLifecycleGeneration) => ({
      type: "tool-presentation.updated",
      payload: { contextLifecycleGeneration, snapshotGeneration, ...next },
    }));
  }

  private present() {
    const isEnglish = this.services.store.preferences.read().uiLocale === "en";
    const remote = remoteEntriesOf(this.remoteTools(), isEnglish);
    const own = this.services.tools.filter(({ name }) => name !== "tool_action");
    const entries = [
      ...remote,
      ...own.flatMap(({ name }) => {
        const lines = isEnglish ? englishLinesOf(name) : CHINESE_LINES[name];
        return lines ? SURFACES.map((surface) => ({ targetKey: `builtin:${name}`, surface, ...lines })) : [];
      }),
    ].flatMap((given) => {
      const entry = check(ToolPresentationEntryV1, given);
      return entry.ok ? [entry.value] : [];
    });
    const contentRevision = createHash("sha256").update(JSON.stringify(entries)).digest("hex");
    return { snapshot: { schemaVersion: 1 as const, entries }, contentRevision };
  }
}

/** A server that is switched off keeps its entries: its earlier calls are still in the chats. */
function remoteEntriesOf({ servers, others }: RemoteTools, isEnglish: boolean) {
  const mcpTools = servers.flatMap((server) =>
    (server.catalog?.tools ?? []).map((tool) => ({ targetKey: remoteNameOf(server, tool), title: tool.title })),
  );
  // The pages have Chinese names for these.
  const otherTools = isEnglish ? others.map(({ name }) => ({ targetKey: name, title: spokenNameOf(name) })) : [];
  const surfaces = isEnglish ? SURFACES : (["tool-card"] as const);
  return [...mcpTools, ...otherTools]
    .filter(({ targetKey }) => targetKey.length <= LONGEST_KEY)
    .slice(0, MOST_ENTRIES / surfaces.length)
    .flatMap(({ targetKey, title }) => {
      const displayName = title && { displayName: startOf(title, LONGEST_NAME) };
      const copy = REMOTE_COPY[isEnglish ? "english" : "chinese"];
      return surfaces.map((surface) => ({ targetKey, surface, iconKey: "PlugsConnectedIcon", copy, ...displayName }));
    });
}

/** dunmere:ads#updateCampaign_v2 is "update campaign v2". */
const spokenNameOf = (name: string) =>
  words(name.split("#").at(-1) ?? name)
    .join(" ")
    .toLowerCase();
