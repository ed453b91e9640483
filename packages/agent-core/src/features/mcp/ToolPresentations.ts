import { createHash } from "node:crypto";
import { check, type ToolPresentationControlData, ToolPresentationEntryV1 } from "@korvane/protocol";
import type { ContextServices } from "../../ground/context/ContextServices.ts";
import { startOf } from "../../ground/model/messageText.ts";
import { type McpServer, remoteNameOf } from "./McpServerTable.ts";

// Together they keep a snapshot below its size limit. Tools beyond them read as the pages' own catalog has it.
const MOST_ENTRIES = 2_000;
const LONGEST_KEY = 200;
const LONGEST_NAME = 60;

/** The pages show a call's status in Chinese whatever their language is. */
const COPY = {
  running: "正在执行 MCP 工具 {工具名称}",
  completed: "已完成 MCP 工具执行 {工具名称}",
  failed: "MCP 工具执行失败 {工具名称}",
  cancelled: "已取消 MCP 工具执行 {工具名称}",
};

/** Tells the pages how the calls of MCP tools read. */
export class ToolPresentations {
  #snapshotGeneration = 0;
  #current: ReturnType<typeof presentationOf> | undefined;

  constructor(
    private readonly services: ContextServices,
    private readonly servers: () => McpServer[],
  ) {}

  get(): ToolPresentationControlData {
    this.#current ??= presentationOf(this.servers());
    const { snapshot, contentRevision } = this.#current;
    return { ...snapshot, snapshotGeneration: this.#snapshotGeneration, contentRevision };
  }

  /** For after any change of a server. The windows hear only of one that changes an entry. */
  update(): void {
    const next = presentationOf(this.servers());
    if (next.contentRevision === this.#current?.contentRevision) return;
    this.#current = next;
    const snapshotGeneration = ++this.#snapshotGeneration;
    this.services.broadcastByGeneration((contextLifecycleGeneration) => ({
      type: "tool-presentation.updated",
      payload: { contextLifecycleGeneration, snapshotGeneration, ...next },
    }));
  }
}

/** A server that is switched off keeps its entries: its earlier calls are still in the chats. */
function presentationOf(servers: McpServer[]) {
  const entries = servers
    .flatMap((server) => (server.catalog?.tools ?? []).map((tool) => ({ tool, targetKey: remoteNameOf(server, tool) })))
    .filter(({ targetKey }) => targetKey.length <= LONGEST_KEY)
    .slice(0, MOST_ENTRIES)
    .flatMap(({ tool: { title }, targetKey }) => {
      const displayName = title && { displayName: startOf(title, LONGEST_NAME) };
      const given = { targetKey, surface: "tool-card", iconKey: "PlugsConnectedIcon", copy: COPY, ...displayName };
      const entry = check(ToolPresentationEntryV1, given);
      return entry.ok ? [entry.value] : [];
    });
  const contentRevision = createHash("sha256").update(JSON.stringify(entries)).digest("hex");
  return { snapshot: { schemaVersion: 1 as const, entries }, contentRevision };
}
