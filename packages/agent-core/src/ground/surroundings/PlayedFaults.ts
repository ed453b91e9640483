/*
 * Describes the faults that can be ordered and keeps those that haven't struck yet. An exit, a
 * hang or an unlisted model takes effect in order itself; the other faults wait in four lists. The
 * take methods remove and return the oldest match, so two equal orders strike two requests, one
 * after the other. The flag areAllowed is there for callers to read: order doesn't consult it.
 */
import {
  AgentControlError,
  ChatError,
  oneOf,
  SwitchContextResult,
  strictRecord,
  UnloadContextResult,
  UpdateTokenResult,
  z,
} from "@korvane/protocol";
import { isEqual } from "es-toolkit";

/** The work is done and only its answer is late; or the message is never read. */
const slowness = { delayMs: z.number().min(0).optional(), drop: z.boolean().optional() };

const ControlFault = strictRecord({
  /** "skill.list" */
  control: z.string(),
  error: AgentControlError.optional(),
  ...slowness,
});
export type ControlFault = z.infer<typeof ControlFault>;

/**
 * An order may leave out retryable: after parsing, an error has it as false.
 */
const ChatFault = strictRecord({
  /** "chat-snapshot-get" */
  chat: z.string(),
  error: ChatError.extend({ retryable: z.boolean().default(false) }).optional(),
  ...slowness,
});
type ChatFault = z.infer<typeof ChatFault>;

/**
 * The schema accepts each of the three results with each action, so whoever orders the fault must
 * pair them.
 */
const SupervisorFault = strictRecord({
  supervisor: z.enum(["switchContext", "unloadContext", "updateToken"]),
  result: oneOf([SwitchContextResult, UnloadContextResult, UpdateTokenResult]),
});
type SupervisorFault = z.infer<typeof SupervisorFault>;

/**
 * The mark by which order recognizes an install fault, whose other field is plugin, skill or
 * template.
 */
const fail = z.literal(true);
const InstallFault = oneOf([
  strictRecord({ plugin: z.string(), fail }),
  strictRecord({ skill: z.string(), fail }),
  strictRecord({ template: z.string(), fail }),
]);
type InstallFault = z.infer<typeof InstallFault>;

export const FaultOrder = oneOf([
  strictRecord({ exit: z.int() }),
  strictRecord({ hang: z.literal(true) }),
  strictRecord({ unlistModel: z.string() }),
  ControlFault,
  ChatFault,
  SupervisorFault,
  InstallFault,
]);
export type FaultOrder = z.infer<typeof FaultOrder>;

/** Faults that a test orders from outside. One for a request strikes once, at the next such request. */
export class PlayedFaults {
  /** The agent reads no message any more. */
  isHanging = false;
  /** Missing from the list of models from its next reading on. */
  readonly unlistedModels = new Set<string>();
  readonly #control: ControlFault[] = [];
  readonly #chat: ChatFault[] = [];
  readonly #supervisor: SupervisorFault[] = [];
  readonly #installs: InstallFault[] = [];

  constructor(
    readonly areAllowed: boolean,
    private readonly exit: (code: number) => void,
  ) {}

  /**
   * The last branch takes what no field has claimed, which leaves the supervisor faults. A new
   * kind of fault needs its own branch before it.
   */
  order(fault: FaultOrder): void {
    if ("exit" in fault) this.exit(fault.exit);
    else if ("hang" in fault) this.isHanging = true;
    else if ("unlistModel" in fault) this.unlistedModels.add(fault.unlistModel);
    else if ("control" in fault) this.#control.push(fault);
    else if ("chat" in fault) this.#chat.push(fault);
    else if ("fail" in fault) this.#installs.push(fault);
    else this.#supervisor.push(fault);
  }

  takeForControl(pair: string): ControlFault | undefined {
    return takeFirst(this.#control, (fault) => fault.control === pair);
  }

  takeForChat(type: string): ChatFault | undefined {
    return takeFirst(this.#chat, (fault) => fault.chat === type);
  }

  /**
   * Gives the bare result to answer with, or undefined when no fault waits for this action.
   */
  takeForSupervisor(action: string): SupervisorFault["result"] | undefined {
    return takeFirst(this.#supervisor, (fault) => fault.supervisor === action)?.result;
  }

  /** Whether this install or sync is to fail. */
  takeForInstall(kind: "plugin" | "skill" | "template", name: string): boolean {
    // Compares whole records: "skill" and "notes" match only { skill: "notes", fail: true }, so a
    // fault for a plugin called "notes" stays in the list.
    return takeFirst(this.#installs, (fault) => isEqual(fault, { [kind]: name, fail: true })) !== undefined;
  }
}

/**
 * Changes the list it is given, which is what makes a fault strike only once.
 */
function takeFirst<Item>(items: Item[], matches: (item: Item) => boolean): Item | undefined {
  const index = items.findIndex(matches);
  // Without a match the index is -1, which splice would read as the last item, and an unrelated
  // fault would be lost.
  return index < 0 ? undefined : items.splice(index, 1)[0];
}
