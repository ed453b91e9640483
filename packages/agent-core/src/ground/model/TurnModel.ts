import type {
  AgentUiLocale,
  ChatMessage,
  ChatRequestKind,
  ChatTurnMode,
  MemoryItem,
  ModelOption,
  PersonalizationLanguage,
  PersonalizationStyle,
  PickedSkill,
  RecommendationItem,
  SessionProjectBinding,
} from "@korvane/protocol";

/** What a turn says and which tools it calls. Everything else is the work of the loop and the tools. */
export interface TurnModel {
  /** One entry has the `modelRef` "auto". */
  catalog(): Promise<ModelOption[]>;
  /** A scripted one also proposes a plan when a request's first word asks for it. */
  modeFor?(request: string): ChatTurnMode;
  /** Throws a `ModelError`. */
  respond(input: ModelInput, signal: AbortSignal): AsyncIterable<ModelChunk>;
  /** What this input takes of what the model can read at once, as far as is known. */
  readingOf(input: ModelInput): Promise<Reading>;
  /**
   * What stands for the input's messages, and for its summary, from now on. Empty when it can't say. Throws a `ModelError`
   * that may pass.
   */
  summarize(input: ModelInput, signal: AbortSignal): Promise<string>;
  /** Null also when `signal` stops it. */
  title(input: ModelInput, signal: AbortSignal): Promise<string | null>;
  /** Three or none. */
  followUps(input: ModelInput, signal: AbortSignal): Promise<RecommendationItem[]>;
}

/** In tokens. */
export interface Reading {
  tokens: number;
  limit: number;
  limitKnownFrom: "nothing" | "its service" | "a refusal";
}

export interface ModelInput {
  turnId: string;
  /** Oldest first, this turn's calls and results included. References and skills are parts of the user's messages. */
  messages: ChatMessage[];
  /** Stands for the turns that were compacted. */
  summary: string | null;
  tools: { name: string; description: string; parameters: unknown }[];
  mode: ChatTurnMode;
  modelRef: string;
  requestKind: ChatRequestKind;
  /** The turn has no more steps. What was found in it would be lost if it failed. */
  isLastAnswer: boolean;
  /** Of a scheduled task, and nobody is there. */
  isTaskRun: boolean;
  /** 1, and more for each time that this same question has failed. */
  attempt: number;
  /** The instructions of the skills that hold in the session. */
  skills: { name: string; text: string }[];
  /** Those of them that aren't there or are switched off. */
  missingSkills: PickedSkill[];
  /** Those that the agent has loaded itself, and that have changed or gone since. */
  outdatedSkills: string[];
  /** Those that the tool `skill` can load. Only the user's own and the built-in ones are described. */
  skillCatalog: { name: string; description: string; source: string }[];
  /** As the user left it: to carry out or, in plan mode, to revise. */
  plan: string | null;
  project: SessionProjectBinding | null;
  /** The store in whose browser the session works. */
  storeId: string | null;
  /** The folder that the user has chosen. Files for them belong there. */
  projectPath: string | null;
  /** The chat's own folder. */
  outputFolder: string;
  /** For a sub-agent: where the files of the chat lie that has started it. */
  chatFolder: string | null;
  locale: AgentUiLocale;
  /** How the user wants to be answered. */
  personalization: { instructions: string; language: PersonalizationLanguage; style: PersonalizationStyle };
  /** All preferences, then the few facts that bear most on the request. None while recall is switched off. */
  memories: MemoryItem[];
  /** By the ids of the calls that they came with. */
  echoes: Record<string, CallEcho>;
}

/** What a model sent along with a call, to get it back with the session's later questions. Only the model reads it. */
export type CallEcho = Record<string, unknown>;

/** As the tool `skill` gave it. */
export interface LoadedSkill {
  name: string;
  content: string;
}

export type ModelSkills = Pick<ModelInput, "skills" | "missingSkills" | "outdatedSkills" | "skillCatalog">;

export type ModelChunk =
  /** `takesBack`: the text that came before was thought, too, and stands in this one. */
  | { kind: "reasoning"; delta: string; takesBack?: boolean }
  /** `final`: part of the answer, not of the work. */
  | { kind: "text"; delta: string; final: boolean }
  /** `args` are null when the model wrote something that can't be read. The call then fails, and the model hears why. */
  | { kind: "tool"; name: string; args: Record<string, unknown> | null; echo?: CallEcho };

interface ModelErrorDetails {
  code: string;
  type?: string;
  suggestion?: string;
  retryable?: boolean;
  retryAfterSeconds?: number;
  isFiltered?: boolean;
}

export class ModelError extends Error {
  override readonly name = "ModelError";
  /** "CONTEXT_OVERFLOW" makes the loop compact the session and ask again. */
  readonly code: string;
  readonly type: string;
  readonly suggestion: string | null;
  readonly retryable: boolean;
  /** How long the service wants to be left alone; 0 when it doesn't say. */
  readonly retryAfterSeconds: number;
  /** What the service objects to are the words that it was sent. */
  readonly isFiltered: boolean;

  constructor(message: string, details: ModelErrorDetails) {
    super(message);
    this.code = details.code;
    this.type = details.type ?? "model_error";
    this.suggestion = details.suggestion ?? null;
    this.retryable = details.retryable ?? false;
    this.retryAfterSeconds = details.retryAfterSeconds ?? 0;
    this.isFiltered = details.isFiltered ?? false;
  }
}
