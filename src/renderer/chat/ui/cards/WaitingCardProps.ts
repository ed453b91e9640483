import type { WaitingAnswer, WaitingCard } from "@korvane/protocol";

/** A card collects the answers to all cards of a waiting, and hands them over together. */
export interface WaitingCardProps {
  cards: readonly WaitingCard[];
  waitingId: string;
  /** What the conversation is about, for a card that has no caption of its own. */
  topic?: string;
  /** `onTaken` is called once the agent has them. */
  onSubmit(waitingId: string, answers: WaitingAnswer[], onTaken?: () => void): void;
}
