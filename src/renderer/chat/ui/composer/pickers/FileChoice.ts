/*
 * Holds the state of a file list that narrows as the user types. Session files are filtered here
 * at once, while project files come from a delayed search that the next query aborts. Both meet in
 * one list, which is published to the store together with a highlight that follows its file.
 */
import { clamp, delay, isEqual } from "es-toolkit";
import { createStore } from "zustand";
import type { FileReferenceItem } from "./fileReferences.ts";

export interface FileChoiceState {
  isOpen: boolean;
  /** Those that fit the query: the session's files, then the project's. */
  items: FileReferenceItem[];
  /** -1 while there is none. */
  highlightedIndex: number;
}

const SEARCH_DELAY_MS = 300;

/** The list behind "@". */
export class FileChoice {
  readonly trigger = "@";
  isInWord = false;
  readonly state = createStore<FileChoiceState>(() => ({ isOpen: false, items: [], highlightedIndex: -1 }));
  #sessionFiles: readonly FileReferenceItem[] = [];
  #projectFiles: FileReferenceItem[] = [];
  #query = "";
  #search = new AbortController();

  constructor(private readonly searchProjectFiles: (query: string) => Promise<FileReferenceItem[]> | undefined) {}

  get isOpen(): boolean {
    return this.state.getState().isOpen;
  }

  get highlighted(): FileReferenceItem | undefined {
    const { items, highlightedIndex } = this.state.getState();
    return items[highlightedIndex];
  }

  offer(sessionFiles: readonly FileReferenceItem[]): void {
    this.#sessionFiles = sessionFiles;
    this.#list();
  }

  open(): void {
    this.state.setState({ isOpen: true });
  }

  /**
   * Emptying the query also aborts a search still under way and drops the project files it had
   * found.
   */
  readonly close = (): void => {
    this.setQuery("");
    this.state.setState({ isOpen: false, highlightedIndex: -1 });
  };

  /**
   * The flag is set before the early return, as it can change while the trimmed query stays the
   * same.
   */
  setQuery(query: string, isInWord = false): void {
    this.isInWord = isInWord;
    if (query.trim() === this.#query) return;
    this.#query = query.trim();
    this.#search.abort();
    this.#search = new AbortController();
    if (this.#query) void this.#searchSoon(this.#search.signal);
    else this.#projectFiles = [];
    this.#list();
  }

  readonly highlight = (highlightedIndex: number): void => this.state.setState({ highlightedIndex });

  moveHighlight(step: 1 | -1): void {
    const { items, highlightedIndex } = this.state.getState();
    const last = items.length - 1;
    // With three items and no highlight, a step down gives 0 and a step up gives 2. At either end
    // the highlight stays where it is instead of wrapping round.
    if (last >= 0) this.highlight(highlightedIndex < 0 && step < 0 ? last : clamp(highlightedIndex + step, 0, last));
  }

  async #searchSoon(signal: AbortSignal): Promise<void> {
    const found = await delay(SEARCH_DELAY_MS, { signal })
      .then(() => this.searchProjectFiles(this.#query))
      // A folder that can't be read has no files to offer.
      .catch(() => []);
    // An aborted delay rejects and ends up here as an empty result, which must not replace the
    // files of the newer query.
    if (signal.aborted) return;
    this.#projectFiles = found ?? [];
    this.#list();
  }

  /** The highlight stays on its file, or goes with it: Enter must never pick another than the one the user chose. */
  #list(): void {
    const wanted = this.#query.toLowerCase();
    const items = [
      ...this.#sessionFiles.filter(({ title }) => title.toLowerCase().includes(wanted)),
      ...this.#projectFiles,
    ];
    // FileReferencePicker compares items by identity, so equal copies published anew could turn
    // its tab back.
    if (isEqual(items, this.state.getState().items)) return;
    const { highlighted } = this;
    this.state.setState({ items, highlightedIndex: items.findIndex((item) => isEqual(item, highlighted)) });
  }
}
