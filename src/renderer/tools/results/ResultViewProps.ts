/** What the views read of a call. None of them reports a result that it doesn't recognise: it shows the text. */
export interface ResultViewProps {
  /** Null until a result has arrived. */
  resultContent: string | null;
  /** The data of the result's presentation. */
  resultData?: unknown;
  isRunning: boolean;
  summary?: string | null;
}
