/*
 * Holds the pretended desktop in memory: its current state, a first-in, first-out queue of replies
 * for each kind of dialog, and a log of what was recorded.
 */
import {
  changedState,
  type DesktopScript,
  type DesktopState,
  type DialogKind,
  FIRST_STATE,
  type Recording,
} from "../../scripted/DesktopScript.ts";

export class MemoryScript implements DesktopScript {
  #state = FIRST_STATE;
  readonly #answers: Record<DialogKind, { reply: unknown }[]> = { message: [], open: [], save: [] };
  readonly #recordings: Recording[] = [];

  state(): DesktopState {
    return this.#state;
  }

  set(changes: Partial<DesktopState>): void {
    this.#state = changedState(this.#state, changes);
  }

  queueAnswer(dialog: DialogKind, reply: unknown): void {
    // Wrapped, so that a queued reply of undefined can be told from an empty queue.
    this.#answers[dialog].push({ reply });
  }

  takeAnswer(dialog: DialogKind): { reply: unknown } | undefined {
    return this.#answers[dialog].shift();
  }

  record(recording: Recording): void {
    this.#recordings.push(recording);
  }

  recorded(): Recording[] {
    return [...this.#recordings];
  }
}
