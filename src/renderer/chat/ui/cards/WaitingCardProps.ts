import type { WaitingAnswer, WaitingCard } from "@korvane/protocol";

/** A card collects the answers to all cards of a waiting, and hands them over together. */
export interface WaitingCardProps {
  cards: readonly WaitingCard[];
  waitingId: string;
  onSubmit(waitingId: string, answers: WaitingAnswer[]): void;
}
