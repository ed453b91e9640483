import { createHash } from "node:crypto";
import { existsSync, readdirSync, readFileSync, rmSync, statSync } from "node:fs";
import { basename, join } from "node:path";
import { replaceFileSync } from "@korvane/files";
import type { BoardPublication, BoardTreeDeleteMode, BoardTreeNode, CheckedControlParams } from "@korvane/protocol";
import { Mutex, memoize } from "es-toolkit";
import type { ContextServices } from "../../ground/context/ContextServices.ts";
import { holdsKeyword } from "../../ground/control/pageFrom.ts";
import { type BoardContent, BoardTree, OWN_TEXT, type TreeNode, takesChildren, withDescendants } from "./BoardTree.ts";
import { boardRefusal, codeOf, refuseIfUnloaded } from "./boardRefusal.ts";
import { headingOf } from "./headingOf.ts";
import { PublishedBoards } from "./PublishedBoards.ts";

const BOARD_LIMIT = 200;
/** As `newFileName` ends it. What else lies between the boards isn't ours. */
const BOARD_FILE = /--[0-9a-f]{8}\.md$/;
/** A console may end lines in its own way. */
const withoutSpaces = (text: string) => text.replace(/\s+/g, "");

export interface NewBoard {
  name: string;
  markdown: string;
  parentId: string | null;
  /** Groups between the parent and the board. */
  groups?: string[];
  /** The template whose text it is, or `OWN_TEXT`. */
  source?: string;
}

/**
 * The company's boards: each is a node of the tree, a Markdown file and a copy on the web console. The copy goes first,
 * so that a board which the console didn't take changes nothing here.
 */
export class Boards {
  readonly tree: BoardTree;
  readonly published: PublishedBoards;
  /** Two texts for one board must reach the console and the file in the same order. */
  readonly #lockOf = memoize((_id: string) => new Mutex());
  /** The files whose copy is known to be right. Any other may be lost, or newer: from the user's other computer. */
  readonly #confirmedFiles = new Set<string>();
  /** By file: the console may have taken them all the same. */
  readonly #refusedTexts = new Map<string, string[]>();

  constructor(private readonly services: ContextServices) {
    this.tree = new BoardTree(services.store, services.surroundings.newId);
    this.published = new PublishedBoards(services);
  }

  readonly describe = (node: TreeNode): BoardTreeNode => ({
    nodeId: node.id,
    name: node.name,
    url: node.content ? this.#addressOf(node.content) : "",
    children: node.children.map(this.describe),
    canHaveChildren: takesChildren(node),
    hasPublishedContent: node.content !== null && !this.#awaitsUpload(node.content),
  });

  detailOf(id: string): BoardTreeNode {
    return this.describe(this.tree.require(id));
  }

  /** What lies under the path; with a name or a query, the nodes at any depth under it that match. */
  list({ path = [], name, fuzzyQuery }: CheckedControlParams<"board", "list">): BoardTreeNode[] {
    const under = path.reduce(
      (nodes, step) => nodes.filter((node) => node.name === step).flatMap(({ children }) => children),
      this.tree.topLevel(),
    );
    if (!name && !fuzzyQuery) return under.map(this.describe);
    return withDescendants(under)
      .filter((node) => node.name === (name ?? node.name) && holdsKeyword(fuzzyQuery, node.name))
      .map(this.describe);
  }

  /** Whether the board at this address was written here or made from a template. */
  readonly isOwn = (url: string): boolean =>
    this.tree.all().some(({ content }) => content?.source != null && url.endsWith(this.#addressOf(content)));

  /** A group has no text. `isOurs` as in `isOwn`. */
  read(id: string): { node: BoardTreeNode; markdown: string; isOurs: boolean } {
    const node = this.tree.require(id);
    const { content } = node;
    return {
      node: this.describe(node),
      markdown: content ? this.#readFile(content) : "",
      isOurs: content?.source !== null,
    };
  }

  /** What the console shows instead of the text here: from another computer, or newer than a restored backup. */
  async otherCopyOf(id: string, signal: AbortSignal): Promise<string | undefined> {
    const content = this.tree.find(id)?.content;
    const copy = content && (await this.published.get(this.services.context.accountId, content.fileName, signal));
    if (!copy) return undefined;
    const known = [this.#readFile(content), ...(this.#refusedTexts.get(content.fileName) ?? [])];
    return known.map(withoutSpaces).includes(withoutSpaces(copy)) ? undefined : copy;
  }

  /**
   * The agent's own text. A new board with a name goes under `targetNodeId`; without a name that node itself becomes the
   * board. Another text than `replaced` isn't overwritten.
   */
  async publish(
    publication: BoardPublication,
    { signal, replaced }: { signal?: AbortSignal; replaced?: string } = {},
  ): Promise<BoardTreeNode> {
    const { mode, nodeId, targetNodeId, name, parentPathSegments: groups, markdown } = publication;
    if (mode === "create" && name) {
      return this.create({ name, markdown, parentId: targetNodeId ?? null, groups, source: OWN_TEXT }, { signal });
    }
    const id = (mode === "create" ? targetNodeId : nodeId) ?? "";
    return this.#inTurn(id, async () => {
      const { content, name: oldName } = this.#requireWritable(id, mode);
      if (content && replaced !== undefined && this.#readFile(content) !== replaced) {
        throw boardRefusal(this.services.store, "INVALID_STATE", "boards.changedSinceRead", { name: oldName });
      }
      const keep = (fileName: string) => {
        this.#requireWritable(id, mode);
        const { source = OWN_TEXT } = content ?? {};
        const publishedTo = this.published.address;
        this.#keep(id, markdown, { source, fileName, publishedTo });
        if (name) this.tree.rename(id, name);
        return this.detailOf(id);
      };
      if (!content) return this.#uploadNew(oldName, markdown, keep, signal);
      this.#confirmedFiles.delete(content.fileName);
      const refused = this.#refusedTexts.get(content.fileName) ?? [];
      this.#refusedTexts.set(content.fileName, [...refused, markdown]);
      await this.published.put(content.fileName, markdown, signal);
      refuseIfUnloaded(this.services.life);
      return keep(content.fileName);
    });
  }

  /** What `alongside` stores is stored with the board, or not at all. */
  async create(board: NewBoard, options: { signal?: AbortSignal; alongside?(node: BoardTreeNode): void } = {}) {
    this.#requirePlaceFor(board);
    const keep = (fileName: string) =>
      this.services.store.atomically(() => {
        const node = this.detailOf(this.#add(board, fileName, this.published.address));
        options.alongside?.(node);
        return node;
      });
    return this.#uploadNew(board.name, board.markdown, keep, options.signal);
  }

  /** For before the cloud can be called: `uploadWaiting` publishes it. */
  createUnpublished(board: NewBoard): void {
    this.#add(board, this.#newFileName(board.name), null);
  }

  /**
   * A text without a node isn't deleted: the store was replaced by an older one, or lost. Such a board comes back to the
   * top of the tree, under its old address.
   */
  takeBackLost(): void {
    for (const { fileName, isDeleted } of this.#filesWithoutNode()) {
      if (isDeleted) continue;
      const content = { fileName, source: null, publishedTo: null };
      try {
        const name = headingOf(this.#readFile(content)) ?? fileName.replace(BOARD_FILE, "");
        this.tree.setContent(this.tree.add(null, name), content);
      } catch (error) {
        // The next start tries again.
        this.services.log.warn("lost board not taken back", { code: codeOf(error) });
      }
    }
  }

  /** Publishes what the present publish address lacks, and withdraws deleted boards. What fails goes on waiting. */
  async uploadWaiting(): Promise<void> {
    for (const { fileName, isDeleted } of this.#filesWithoutNode()) {
      if (isDeleted) await this.#afterOthers(fileName, () => this.#withdraw(fileName));
    }
    const waiting = this.tree.all().filter(({ content }) => content && this.#awaitsUpload(content));
    for (const { id } of waiting) await this.confirmCopy(id);
  }

  /** Uploads the board unless its copy is known to be right. A failure is only logged: the next opening tries again. */
  async confirmCopy(id: string): Promise<void> {
    try {
      await this.#inTurn(id, () => this.#uploadUnconfirmed(id));
    } catch (error) {
      if (this.services.life.aborted) return;
      this.services.log.warn("board not published", { nodeId: id, code: codeOf(error) });
    }
  }

  remove(id: string, mode: BoardTreeDeleteMode): void {
    for (const { id: goneId, content } of this.tree.remove(id, mode)) {
      if (content) this.#discard(content.fileName, goneId);
    }
  }

  requireRoomFor(count: number): void {
    const present = this.tree.all().filter(({ content }) => content).length;
    if (present + count <= BOARD_LIMIT) return;
    throw boardRefusal(this.services.store, "BOARD_LIMIT_EXCEEDED", "boards.limitReached", {
      limit: BOARD_LIMIT,
      present,
    });
  }

  /** Whatever cuts this off leaves the empty file, by which the next start finds the copy and withdraws it. */
  async #uploadNew<Result>(
    name: string,
    markdown: string,
    keep: (fileName: string) => Result,
    signal?: AbortSignal,
  ): Promise<Result> {
    const fileName = this.#newFileName(name);
    return this.#afterOthers(fileName, async () => {
      replaceFileSync(this.#pathOf({ fileName }), "");
      await this.published.put(fileName, markdown, signal).catch((error) => {
        // The console may have taken it all the same, or take it after this.
        this.published.remove(fileName).catch(() => {});
        throw error;
      });
      refuseIfUnloaded(this.services.life);
      try {
        return keep(fileName);
      } catch (error) {
        this.#discard(fileName);
        throw error;
      }
    });
  }

  async #uploadUnconfirmed(id: string): Promise<void> {
    const content = this.tree.find(id)?.content;
    if (!content || this.published.address === null || this.#confirmedFiles.has(content.fileName)) return;
    const { broadcast, context, life } = this.services;
    const markdown = this.#readFile(content);
    const isRight = async () => {
      const copy = await this.published.get(context.accountId, content.fileName);
      return copy !== undefined && !this.#refusedTexts.get(content.fileName)?.includes(copy);
    };
    if (this.#awaitsUpload(content) || !(await isRight())) {
      await this.published.put(content.fileName, markdown);
      refuseIfUnloaded(life);
      this.tree.setContent(id, { ...content, publishedTo: this.published.address });
      broadcast({ type: "board-changed", nodeId: id });
    }
    this.#confirmedFiles.add(content.fileName);
    this.#refusedTexts.delete(content.fileName);
  }

  /** An empty file without a node stands for a copy that is still on the console. */
  #discard(fileName: string, id = fileName): void {
    replaceFileSync(this.#pathOf({ fileName }), "");
    // Behind an upload that is under way, which would bring the copy back.
    void this.#afterOthers(id, () => this.#withdraw(fileName));
  }

  #filesWithoutNode(): { fileName: string; isDeleted: boolean }[] {
    if (!existsSync(this.#folder)) return [];
    const kept = new Set(this.tree.all().map(({ content }) => content?.fileName));
    return readdirSync(this.#folder)
      .filter((fileName) => BOARD_FILE.test(fileName) && !kept.has(fileName))
      .map((fileName) => ({ fileName, isDeleted: statSync(join(this.#folder, fileName)).size === 0 }));
  }

  /** Takes the copy of a deleted board from the console, and then the file that stands for it. Never rejects. */
  async #withdraw(fileName: string): Promise<void> {
    const { life, log } = this.services;
    const path = this.#pathOf({ fileName });
    try {
      // Its board was only being made, and is there now.
      if (statSync(path, { throwIfNoEntry: false })?.size) return;
      await this.published.remove(fileName);
      rmSync(path, { force: true });
    } catch (error) {
      // The next start tries again.
      if (!life.aborted) log.warn("deleted board not withdrawn", { code: codeOf(error) });
    }
  }

  async #inTurn<Result>(id: string, work: () => Promise<Result>): Promise<Result> {
    return this.#afterOthers(id, () => {
      refuseIfUnloaded(this.services.life);
      return work();
    });
  }

  async #afterOthers<Result>(id: string, work: () => Promise<Result>): Promise<Result> {
    const lock = this.#lockOf(id);
    await lock.acquire();
    try {
      return await work();
    } finally {
      lock.release();
    }
  }

  #requirePlaceFor({ parentId, groups = [] }: NewBoard): void {
    this.tree.requireRoom(parentId, groups.length + 1);
    this.requireRoomFor(1);
  }

  #requireWritable(id: string, mode: BoardPublication["mode"]): TreeNode {
    const { store } = this.services;
    const node = this.tree.require(id);
    if (mode === "update" && !node.content) {
      throw boardRefusal(store, "INVALID_STATE", "boards.nothingToUpdate");
    }
    if (mode === "create" && node.content) {
      throw boardRefusal(store, "INVALID_STATE", "boards.nodeHasBoard");
    }
    if (mode === "create") this.requireRoomFor(1);
    return node;
  }

  #add(board: NewBoard, fileName: string, publishedTo: string | null): string {
    // Asked again, since the tree may have changed during the upload.
    this.#requirePlaceFor(board);
    const id = this.tree.add(this.tree.ensurePath(board.parentId, board.groups ?? []), board.name);
    this.#keep(id, board.markdown, { fileName, source: board.source ?? null, publishedTo });
    return id;
  }

  #keep(id: string, markdown: string, content: BoardContent): void {
    replaceFileSync(this.#pathOf(content), markdown);
    this.tree.setContent(id, content);
    this.#refusedTexts.delete(content.fileName);
    if (content.publishedTo !== null) this.#confirmedFiles.add(content.fileName);
    this.services.broadcast({ type: "board-changed", nodeId: id });
  }

  #readFile(content: BoardContent): string {
    try {
      return readFileSync(this.#pathOf(content), "utf8");
    } catch {
      throw boardRefusal(this.services.store, "NOT_FOUND", "boards.fileUnreadable");
    }
  }

  #awaitsUpload({ publishedTo }: BoardContent): boolean {
    return this.published.address !== null && publishedTo !== this.published.address;
  }

  /** A store may come from an imported backup, so not even its names may lead out of the folder. */
  #pathOf({ fileName }: Pick<BoardContent, "fileName">): string {
    return join(this.#folder, basename(fileName));
  }

  get #folder(): string {
    return join(this.services.store.folder.path, "boards");
  }

  #addressOf({ fileName }: BoardContent): string {
    return `/bi/${this.services.context.accountId}/${fileName}`;
  }

  /** It stays when the board is renamed, so that shared links hold. */
  #newFileName(name: string): string {
    const words = name.toLowerCase().match(/[a-z0-9]+/g) ?? ["board"];
    const mark = createHash("sha256").update(this.services.surroundings.newId()).digest("hex").slice(0, 8);
    return `${words.join("-").slice(0, 48)}--${mark}.md`;
  }
}
