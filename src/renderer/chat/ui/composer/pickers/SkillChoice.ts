import { clamp, isEqual } from "es-toolkit";
import { createStore } from "zustand";
import { errorMessage } from "#shared/errorMessage.ts";
import { type ComposerSkill, sortSkillsBySource } from "./skillSources.ts";

export interface SkillSource {
  /** Asks the host to bring its `skills` up to date. */
  onSkillsOpen?(): unknown;
  /** Stands in for the host's `skills`. */
  fetchSkills?(): Promise<ComposerSkill[]>;
}

export interface SkillChoiceState {
  /** Opened by "/". The actions menu shows the same list without this. */
  isOpen: boolean;
  /** Those that fit the query, in the order shown. */
  skills: ComposerSkill[];
  /** -1 while there is none. */
  highlightedIndex: number;
  status: "idle" | "loading" | "ready" | "error";
  error?: string;
}

/** The list behind "/". */
export class SkillChoice {
  readonly trigger = "/";
  readonly state = createStore<SkillChoiceState>(() => ({
    isOpen: false,
    skills: [],
    highlightedIndex: 0,
    status: "idle",
  }));
  #all: ComposerSkill[] = [];
  #query = "";
  #isInWord = false;

  constructor(private readonly source: () => SkillSource) {}

  get isOpen(): boolean {
    return this.state.getState().isOpen;
  }

  /** An error stands in the place of the skills, and nobody picks what they can't see. */
  get highlighted(): ComposerSkill | undefined {
    const { skills, highlightedIndex, status } = this.state.getState();
    return status === "error" ? undefined : skills[highlightedIndex];
  }

  find(skillId: string): ComposerSkill | undefined {
    return this.#all.find(({ id }) => id === skillId);
  }

  /** The agent also lists skills that are switched off, which it doesn't follow. */
  offer(skills: readonly ComposerSkill[]): void {
    this.#all = sortSkillsBySource(skills.filter(({ enabled }) => enabled !== false));
    this.setQuery(this.#query, this.#isInWord);
  }

  open(): void {
    this.state.setState({ isOpen: true });
    this.startOver();
  }

  readonly close = (): void => this.state.setState({ isOpen: false, highlightedIndex: 0 });

  readonly startOver = (): void => {
    this.setQuery("");
    this.state.setState({ highlightedIndex: 0 });
    void this.load();
  };

  setQuery(query: string, isInWord = false): void {
    const isSamePlace = isInWord === this.#isInWord;
    this.#query = query;
    this.#isInWord = isInWord;
    const wanted = query.trim().toLowerCase();
    const skills = this.#all.filter(({ name, slug }) =>
      [name, slug].some((text) => text.toLowerCase().includes(wanted)),
    );
    if (isSamePlace && isEqual(skills, this.state.getState().skills)) return;
    this.state.setState({ skills, highlightedIndex: isInWord ? -1 : 0 });
  }

  moveHighlight(step: 1 | -1): void {
    const { skills, highlightedIndex } = this.state.getState();
    if (skills.length > 0)
      this.state.setState({ highlightedIndex: clamp(highlightedIndex + step, 0, skills.length - 1) });
  }

  readonly load = async (): Promise<void> => {
    const { fetchSkills, onSkillsOpen } = this.source();
    this.state.setState({ status: "loading", error: undefined });
    try {
      if (fetchSkills) this.offer(await fetchSkills());
      else await onSkillsOpen?.();
      this.state.setState({ status: "ready" });
    } catch (error) {
      this.state.setState({ status: "error", error: errorMessage(error) });
    }
  };
}
