/*
 * Checks an install request, fetches the text and hands it to `Boards`, which makes the node. A
 * shared link is installed while the caller waits. A batch is recorded as a job, answered at once
 * with its id and worked off in the background, one item after another, while `statusOf` reads the
 * progress from the saved job. Both ways pass `#requireReadyFor` first and then hold
 * `#isInstalling` until they end, so they exclude each other. When the context ends in mid-batch,
 * the job is left as last saved and settled at the next load.
 */
import type {
  BatchInstallItem,
  BatchInstallStatus,
  BoardTemplate,
  BoardTreeNode,
  CheckedControlParams,
} from "@korvane/protocol";
import type { ContextServices } from "../../ground/context/ContextServices.ts";
import { ControlRefusal } from "../../ground/control/ControlPlane.ts";
import { holdsKeyword } from "../../ground/control/pageFrom.ts";
import type { Boards } from "./Boards.ts";
import { boardRefusal, codeOf, refuseIfUnloaded } from "./boardRefusal.ts";
import { type InstallJob, InstallJobs, type JobItem } from "./InstallJobs.ts";
import { readSharedBoard } from "./readSharedBoard.ts";
import { type CatalogTemplate, type contentOf, describeTemplate } from "./templateCatalog.ts";

/** Spreads a batch's uploads, and lets a page follow its progress. */
const ITEM_PAUSE_MS = 250;

/** Makes boards from templates and from shared links, one install at a time. */
export class BoardInstaller {
  readonly jobs: InstallJobs;
  /**
   * Kept in memory only, so a crash can't leave it set. There must be no `await` between checking
   * it and setting it, or two requests could both get through.
   */
  #isInstalling = false;

  constructor(
    private readonly services: ContextServices,
    private readonly boards: Boards,
    private readonly templates: CatalogTemplate[],
    private readonly readContent: typeof contentOf,
  ) {
    this.jobs = new InstallJobs(services.store.sql);
  }

  get isInstalling(): boolean {
    return this.#isInstalling;
  }

  listTemplates(query?: string): BoardTemplate[] {
    const { uiLocale } = this.services.store.preferences.read();
    // Read once for all templates, since each call builds the whole tree anew.
    const nodes = this.boards.tree.all();
    // Counts boards by the code they were made from, so renamed or moved ones still count. Groups
    // have no content and never match.
    const boardsFrom = ({ code }: CatalogTemplate) => nodes.filter(({ content }) => content?.source === code);
    return this.templates
      .map((template) => describeTemplate(template, uiLocale, boardsFrom(template).length))
      .filter(({ templateName, description }) => holdsKeyword(query, templateName, description));
  }

  async installShared(params: CheckedControlParams<"boardInstall", "installDashboard">): Promise<BoardTreeNode> {
    this.#requireReadyFor([params]);
    this.#isInstalling = true;
    try {
      const { markdown } = await readSharedBoard(this.services, this.boards, params);
      // The context may have ended while the text was being fetched, and nothing may be created in
      // it after that.
      refuseIfUnloaded(this.services.life);
      // The `await` matters: without it `finally` would clear the flag while the board is still
      // being made.
      return await this.boards.create({ name: params.name, markdown, parentId: params.parentNodeId });
    } finally {
      this.#isInstalling = false;
    }
  }

  /** What can be known beforehand refuses the whole batch; what goes wrong later fails only its item. */
  startBatch(items: BatchInstallItem[]): { jobId: string; total: number } {
    const { life, surroundings } = this.services;
    this.#requireReadyFor(items);
    // Runs before the job is stored, so a refused batch leaves no trace.
    for (const { templateCode } of items) this.#requireTemplate(templateCode);
    const queued = items.map(({ templateCode }) => ({ templateCode, state: "queued" }));
    const job: InstallJob = { id: surroundings.newId(), state: "queued", items: queued };
    this.jobs.add(job);
    this.#isInstalling = true;
    // Not awaited, so the caller gets the job id while the items are still queued. An item's own
    // failure doesn't arrive here, because `#installItem` turns it into a state.
    this.#runBatch(job, items).catch((error) => {
      // A job that the context's end has cut off is settled at the next load.
      if (!life.aborted) surroundings.reportDefect(error);
    });
    return { jobId: job.id, total: items.length };
  }

  statusOf(jobId: string): BatchInstallStatus {
    const status = this.jobs.statusOf(jobId);
    if (status) return status;
    throw boardRefusal(this.services.store, "NOT_FOUND", "boards.installationUnknown");
  }

  async #runBatch(job: InstallJob, items: BatchInstallItem[]): Promise<void> {
    const { life, log, surroundings } = this.services;
    try {
      for (const [index, item] of items.entries()) {
        await surroundings.pause(ITEM_PAUSE_MS, life);
        await this.#installItem(item, (outcome) => {
          // Written by position, not by code, so a template that is asked for twice has two
          // separate entries.
          job.items[index] = { templateCode: item.templateCode, ...outcome };
          // Saved at each change, so that a page can follow it and a crash loses no finished item.
          // "running" is the only state written here; ending the job is left to
          // `settleUnfinished`.
          this.jobs.save({ ...job, state: "running" });
        });
      }
    } finally {
      // Cleared on every way out, or no further install could start.
      this.#isInstalling = false;
      // Once the context has ended, its store is left alone.
      if (!life.aborted) this.jobs.settleUnfinished();
    }
    // Reached also when single items have failed, but not when the batch was cut off.
    log.info("board install completed", { jobId: job.id, total: items.length });
  }

  /**
   * Calls `note` twice in the normal course: with "installing", then with the outcome. It throws
   * only to stop the whole batch.
   */
  async #installItem(item: BatchInstallItem, note: (outcome: Omit<JobItem, "templateCode">) => void): Promise<void> {
    const { life, log, surroundings } = this.services;
    const { templateCode, name, parentNodeId: parentId } = item;
    note({ state: "installing" });
    try {
      // The text is read inside the `try`, so an empty template fails just this item. Success is
      // noted from within `create`, through `alongside`, and not after it returns.
      await this.boards.create(
        { name, markdown: this.#markdownOf(templateCode), parentId, source: templateCode },
        { alongside: ({ nodeId, url }) => note({ state: "succeeded", nodeId, url }) },
      );
    } catch (error) {
      // The end of the context isn't the item's failure. Throwing here leaves the item
      // "installing" and keeps the loop from going on to the next one.
      life.throwIfAborted();
      // A refusal is an expected answer, and its message is passed on. Any other error is reported
      // as a defect, and the page gets only its code.
      const isRefusal = error instanceof ControlRefusal;
      if (!isRefusal) surroundings.reportDefect(error);
      log.warn("board template not installed", { templateCode, code: codeOf(error) });
      note({ state: "failed", error: { code: codeOf(error), ...(isRefusal && { message: error.message }) } });
    }
  }

  #markdownOf(templateCode: string): string {
    const { store } = this.services;
    // The language is read for each item, so a change in mid-batch applies to the items still to
    // come.
    const lines = this.readContent(this.#requireTemplate(templateCode), store.preferences.read().uiLocale);
    if (lines.length > 0) return `${lines.join("\n")}\n`;
    throw boardRefusal(store, "NOT_FOUND", "boards.templateEmpty");
  }

  #requireReadyFor(items: { parentNodeId: string | null }[]): void {
    if (this.#isInstalling) {
      throw boardRefusal(this.services.store, "BOARD_INSTALL_IN_PROGRESS", "boards.installRunning");
    }
    // Counts the batch as a whole: with 198 boards, three more are refused although two would fit.
    // It stands outside the `try` to keep its own code.
    this.boards.requireRoomFor(items.length);
    try {
      // One level per item is enough, since the items of a batch go under nodes that already exist
      // and never under each other.
      for (const { parentNodeId } of items) this.boards.tree.requireRoom(parentNodeId);
    } catch (error) {
      // A missing or too deep parent makes the request itself invalid, so the tree's code is
      // replaced, while its message still tells the reason.
      throw error instanceof ControlRefusal
        ? new ControlRefusal("BOARD_INSTALL_INVALID_REQUEST", error.message)
        : error;
    }
  }

  /**
   * Used twice for a batch: beforehand to refuse it whole, and again when the item's text is read.
   */
  #requireTemplate(code: string): CatalogTemplate {
    const template = this.templates.find((candidate) => candidate.code === code);
    if (template) return template;
    throw boardRefusal(this.services.store, "BOARD_INSTALL_INVALID_REQUEST", "boards.templateUnknown", { code });
  }
}
