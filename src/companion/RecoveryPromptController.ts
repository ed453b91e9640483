/*
 * Moves between idle, pending and open. A stall starts a timer, and when that fires the box is
 * shown if the incident is still current. Recovery, sleep, disposal or a stall with another
 * sequence withdraws it. An answer is passed on only if this prompt is still the open one and its
 * incident still current. `showPrompt` has to resolve even when the box fails, since a rejection
 * isn't caught here.
 */
import type { ProcessHealthEvent, StallIncident } from "./ProcessHealthMonitor.ts";

/** 0 keeps waiting, 1 acts. */
export type RecoveryChoice = 0 | 1;
export type InvalidationReason = "recovered" | "suspended" | "dismissed" | "disposed";

export interface RecoveryPromptOptions {
  /** How long an incident must last before the user is asked. */
  confirmationDelayMs(incident: StallIncident): number;
  isIncidentCurrent(sequence: number): boolean;
  showPrompt(incident: StallIncident): Promise<RecoveryChoice>;
  /** The box stays on screen, but its answer no longer counts. */
  invalidatePrompt(reason: InvalidationReason, sequence: number): void;
  onChoice(incident: StallIncident, choice: RecoveryChoice): void;
}

type PromptState =
  | { status: "idle" }
  | { status: "pending"; incident: StallIncident; timer: NodeJS.Timeout }
  | { status: "open"; incident: StallIncident };

/** Asks the user once for each stall, and drops an answer that comes after the stall is over. */
export class RecoveryPromptController {
  private state: PromptState = { status: "idle" };

  constructor(private readonly options: RecoveryPromptOptions) {}

  receive(event: ProcessHealthEvent): void {
    if (event.type === "main-responsive") this.withdraw("recovered");
    else if (event.type === "system-suspended") this.withdraw("suspended");
    else if (event.type === "main-unresponsive") this.schedule(event);
  }

  dispose(): void {
    this.withdraw("disposed");
  }

  private schedule(incident: StallIncident): void {
    // The same stall reported twice keeps its first timer or box.
    if (this.state.status !== "idle" && this.state.incident.sequence === incident.sequence) return;
    this.withdraw("dismissed");
    const timer = setTimeout(() => void this.ask(incident), this.options.confirmationDelayMs(incident));
    this.state = { status: "pending", incident, timer };
  }

  private async ask(incident: StallIncident): Promise<void> {
    this.state = { status: "idle" };
    if (!this.options.isIncidentCurrent(incident.sequence)) return;
    const prompt: PromptState = { status: "open", incident };
    this.state = prompt;
    const choice = await this.options.showPrompt(incident);
    // Compared by object and not by sequence: a later stall may carry the same sequence and have
    // its own box open by now.
    if (this.state !== prompt) return;
    this.state = { status: "idle" };
    if (this.options.isIncidentCurrent(incident.sequence)) this.options.onChoice(incident, choice);
  }

  private withdraw(reason: InvalidationReason): void {
    const state = this.state;
    this.state = { status: "idle" };
    if (state.status === "pending") clearTimeout(state.timer);
    // A pending prompt was never on screen, so only an open one is reported as invalidated.
    if (state.status === "open") this.options.invalidatePrompt(reason, state.incident.sequence);
  }
}
