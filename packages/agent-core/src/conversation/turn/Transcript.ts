import {
  type ActionApprovalPart,
  assistantMessageIdOf,
  type ChatArtifact,
  type ChatMessage,
  type ChatMessagePart,
  type ChatRunEventBody,
  type CompactionOutcome,
  type CompactionTrigger,
  type ContextCompactionPart,
  finalMessageIdOf,
  parseProposedPlan,
  type TextPart,
  type ThinkingPart,
  type ToolCallOutcome,
  type ToolCallPart,
  type ToolResultPresentation,
} from "@korvane/protocol";
import { textOf } from "../../ground/model/messageText.ts";
import type { Turn } from "../../ground/store/Turn.ts";
import { displayContentOf, presentationOf, type ToolOutput, withheld } from "../tools/ToolOutput.ts";
import { newestOf } from "./withoutEnd.ts";

export interface TranscriptOutlets {
  save(message: ChatMessage, fromPart: number): void;
  /** Drops the later parts from the store. */
  keepParts(message: ChatMessage, count: number): void;
  emit(event: ChatRunEventBody): void;
  timestamp(): string;
}

/** Without what these tools have brought, the model mustn't go on. */
const RULES = ["request_user_waiting", "skill"];

/** A turn's messages while they are written. Each change is stored and told in one step, so the two can't differ. */
export class Transcript {
  #prose: { message: ChatMessage; part: TextPart | ThinkingPart } | undefined;
  #lastMoment = "";

  constructor(
    private readonly turn: Turn,
    readonly messages: ChatMessage[],
    private readonly outlets: TranscriptOutlets,
  ) {
    for (const message of messages) {
      const part = message.parts.at(-1);
      if ((part?.type === "text" || part?.type === "thinking") && part.state === "streaming")
        this.#prose = { message, part };
    }
  }

  partsOf<Type extends ChatMessagePart["type"]>(type: Type) {
    const parts = this.messages.flatMap((message) => message.parts);
    return parts.filter((part): part is Extract<ChatMessagePart, { type: Type }> => part.type === type);
  }

  openCalls(): ToolCallPart[] {
    return this.partsOf("tool-call").filter(({ status }) => status === "running");
  }

  /** What has been said since the last call. A plan stays the answer, and takes what is said after more work. */
  answer(): ChatMessage | undefined {
    const last = this.messages.at(-1);
    if (this.#isAnswer(last)) return last;
    if (this.turn.mode !== "plan") return undefined;
    return this.messages.findLast((it) => this.#isAnswer(it) && parseProposedPlan(textOf(it), true).plan);
  }

  /** A turn that ends without words gets an empty answer: it carries the files, and the work can fold away. */
  answerOrEmpty(): ChatMessage {
    const answer = this.answer();
    if (answer) return answer;
    const empty = this.#open(finalMessageIdOf(this.turn.id));
    this.#beginProse(empty, "text");
    this.endProse();
    return empty;
  }

  addReasoning(delta: string): void {
    // One that comes behind an answer stays with it. Work that follows would make the answer a part of it.
    const last = this.messages.at(-1);
    const message = last && this.#isAnswer(last) ? last : this.#work();
    const part = this.#prose?.part.type === "thinking" ? this.#prose.part : this.#beginProse(message, "thinking");
    part.text += delta;
    this.outlets.save(message, message.parts.length - 1);
    this.outlets.emit({ type: "REASONING_MESSAGE_CONTENT", messageId: part.partId, delta });
  }

  addText(delta: string, isFinal: boolean): void {
    let prose = this.#prose;
    if (prose?.part.type !== "text" || this.#isAnswer(prose.message) !== isFinal) {
      const message = isFinal ? (this.answer() ?? this.#open(finalMessageIdOf(this.turn.id))) : this.#work();
      prose = { message, part: this.#beginProse(message, "text") };
    }
    const { message, part } = prose;
    part.text += delta;
    this.outlets.save(message, message.parts.length - 1);
    this.outlets.emit({ type: "TEXT_MESSAGE_CONTENT", messageId: message.messageId, delta, content: textOf(message) });
  }

  endProse(): void {
    if (!this.#prose) return;
    const { message, part } = this.#prose;
    this.#prose = undefined;
    const ending = this.#endingOf(part);
    this.#change(part, { state: "done", ...ending });
    if (part.type === "text") this.outlets.emit({ type: "TEXT_MESSAGE_END", messageId: message.messageId, ...ending });
    else this.outlets.emit({ type: "REASONING_MESSAGE_END", messageId: part.partId, ...ending });
  }

  /** Gives a function that takes back all that has been written since. No event tells the pages of that. */
  mark(): () => void {
    const lengths = new Map(this.messages.map((message) => [message, message.parts.length]));
    return () => {
      this.endProse();
      for (const message of [...this.messages]) {
        const count = lengths.get(message) ?? 0;
        if (count === message.parts.length) continue;
        this.outlets.keepParts(message, count);
        message.parts.length = count;
        if (count === 0) this.messages.splice(this.messages.indexOf(message), 1);
      }
    };
  }

  beginCall(toolCallId: string, toolName: string, args: object | null): void {
    this.endProse();
    const json = JSON.stringify(args);
    const started = { toolCallId, status: "running", startedAt: this.#moment() } as const;
    const call = { partId: toolCallId, state: "input-streaming", toolName, arguments: json } as const;
    // What was said before a call is part of the work, however long it is. It keeps its place there.
    const work = this.#isAnswer(this.messages.at(-1)) ? this.#open(assistantMessageIdOf(this.turn.id)) : this.#work();
    const { messageId } = this.#append(work, {
      type: "tool-call",
      ...call,
      ...started,
      input: JSON.parse(json),
    });
    this.outlets.emit({ type: "TOOL_CALL_START", ...started, toolCallName: toolName, parentMessageId: messageId });
    this.outlets.emit({ type: "TOOL_CALL_ARGS", toolCallId, delta: json });
  }

  endCall(
    call: ToolCallPart,
    status: ToolCallOutcome,
    given: ToolOutput,
    { artifacts = [], shownAs }: { artifacts?: ChatArtifact[]; shownAs?: ToolResultPresentation["kind"] } = {},
  ): void {
    const { toolCallId, toolName } = call;
    const { ok, note, errorText, ...rest } = given;
    const output = {
      ok,
      // Before the data, since the model may get only the start of a long result.
      ...(note && { note }),
      ...rest,
      // An event has no field for a failure's text, so a live page looks for it in the output.
      ...(errorText && { errorText, error: { message: errorText } }),
    };
    const extras = {
      ...(artifacts.length > 0 && { artifacts }),
      ...(output.ok && { presentation: presentationOf(output, shownAs) }),
    };
    const ending = this.#endingOf(call, this.#moment());
    const shown = { toolCallId, ok: output.ok, displayContent: displayContentOf(toolName, output), ...extras };
    const message = this.#change(call, { state: "output-available", status, ...ending });
    message.parts.splice(message.parts.indexOf(call) + 1, 0, {
      type: "tool-result",
      partId: `${toolCallId}:result`,
      state: "output-available",
      toolName,
      output,
      ...shown,
      ...(output.errorText && { errorText: output.errorText }),
    });
    const { messageId } = message;
    this.outlets.emit({ type: "TOOL_CALL_END", toolCallId, status, ...ending });
    this.outlets.emit({ type: "TOOL_CALL_RESULT", messageId, role: "tool", content: JSON.stringify(output), ...shown });
  }

  addApproval(approval: ActionApprovalPart): void {
    this.#append(this.#work(), approval);
    this.#tellApproval(approval);
  }

  changeApproval(approval: ActionApprovalPart, changes: Partial<ActionApprovalPart>): void {
    this.#change(approval, { ...changes, version: approval.version + 1 });
    this.#tellApproval(approval);
  }

  /**
   * What the calls of the model's last answer have brought, but for what the user says in answers, rejections and skills,
   * and what we say of a failure.
   */
  newestFindings(): string[] {
    const findings = newestOf(this.partsOf("tool-call")).filter(
      ({ toolName, status }) => status !== "cancelled" && !RULES.includes(toolName),
    );
    const isOurs = (id: string) =>
      this.partsOf("tool-result").some(({ toolCallId, output }) => toolCallId === id && Object(output).isOurs);
    return findings.map(({ toolCallId }) => toolCallId).filter((id) => !isOurs(id));
  }

  /** The model isn't told any more what this call has brought. The pages are. */
  leaveOut(id: string): void {
    const result = this.partsOf("tool-result").find(({ toolCallId }) => toolCallId === id);
    if (result) this.#change(result, { output: withheld(result.output) });
  }

  beginCompaction(attemptId: string, triggerReason: CompactionTrigger): ContextCompactionPart {
    const started = { attemptId, triggerReason, startedAt: this.outlets.timestamp() };
    const part = { type: "context-compaction", partId: attemptId, status: "running", ...started } as const;
    this.#append(this.#work(), part);
    this.outlets.emit({ type: "CONTEXT_COMPACTION_STARTED", ...this.#runIds(), ...started });
    return part;
  }

  endCompaction(part: ContextCompactionPart, status: CompactionOutcome): void {
    const { attemptId, triggerReason, startedAt } = part;
    const ending = { status, ...this.#endingOf(part) };
    this.#change(part, ending);
    const started = { attemptId, triggerReason, startedAt };
    this.outlets.emit({ type: "CONTEXT_COMPACTION_FINISHED", ...this.#runIds(), ...started, ...ending });
  }

  attachArtifacts(message: ChatMessage, turnArtifacts: ChatArtifact[]): void {
    message.metadata = { ...message.metadata, turnArtifacts };
    this.outlets.save(message, message.parts.length);
  }

  #beginProse(message: ChatMessage, type: "text" | "thinking"): TextPart | ThinkingPart {
    this.endProse();
    const { messageId } = message;
    const startedAt = this.outlets.timestamp();
    const partId =
      type === "text"
        ? `${messageId}:text:${message.parts.filter((part) => part.type === type).length + 1}`
        : `${this.turn.id}:reasoning:${this.partsOf(type).length + 1}`;
    const part = { type, partId, state: "streaming", text: "", startedAt };
    this.#append(message, part);
    this.#prose = { message, part };
    this.outlets.emit(
      type === "text"
        ? { type: "TEXT_MESSAGE_START", messageId, role: "assistant", startedAt }
        : {
            type: "REASONING_MESSAGE_START",
            messageId: partId,
            role: "reasoning",
            parentMessageId: messageId,
            startedAt,
          },
    );
    return part;
  }

  #tellApproval(approval: ActionApprovalPart): void {
    // A copy: the backlog keeps the event, and the part goes on changing.
    this.outlets.emit({ type: "CUSTOM", name: "action-approval-updated", value: { approval: { ...approval } } });
  }

  #append(message: ChatMessage, part: ChatMessagePart): ChatMessage {
    this.outlets.save(message, message.parts.length);
    message.parts.push(part);
    return message;
  }

  /** Returns the part's message, which is written anew from that part on. */
  #change<Part extends ChatMessagePart>(part: Part, changes: Partial<Part>): ChatMessage {
    const message = this.messages.findLast(({ parts }) => parts.includes(part));
    if (!message) throw new Error(`The part ${part.partId} is not of this turn`);
    this.outlets.save(message, message.parts.indexOf(part));
    Object.assign(part, changes);
    return message;
  }

  /** No call begins as another ends. So it's known what the model had read when it wrote one. */
  #moment(): string {
    const now = this.outlets.timestamp();
    this.#lastMoment = now > this.#lastMoment ? now : new Date(Date.parse(this.#lastMoment) + 1).toISOString();
    return this.#lastMoment;
  }

  #endingOf({ startedAt }: { startedAt?: string }, endedAt = this.outlets.timestamp()) {
    return { endedAt, durationMs: millisecondsBetween(startedAt ?? endedAt, endedAt) };
  }

  #runIds() {
    return { runId: this.turn.requestId, threadId: this.turn.sessionId };
  }

  #isAnswer(message: ChatMessage | undefined): boolean {
    return message?.messageId.startsWith(finalMessageIdOf(this.turn.id)) === true;
  }

  #work(): ChatMessage {
    const id = assistantMessageIdOf(this.turn.id);
    return this.messages.findLast(({ messageId }) => messageId.startsWith(id)) ?? this.#open(id);
  }

  /** The first of its kind has the plain id. */
  #open(id: string): ChatMessage {
    const earlier = this.messages.filter(({ messageId }) => messageId.startsWith(id)).length;
    const messageId = earlier === 0 ? id : `${id}:${earlier + 1}`;
    const { id: turnId, modelRef } = this.turn;
    const createdAt = this.outlets.timestamp();
    const message: ChatMessage = { messageId, turnId, modelRef, role: "assistant", parts: [], createdAt };
    this.messages.push(message);
    return message;
  }
}

/** Never negative: the clock may be set back meanwhile. */
export const millisecondsBetween = (start: string, end: string) =>
  Math.max(0, Date.parse(end) - Date.parse(start)) || 0;
