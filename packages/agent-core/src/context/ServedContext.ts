/*
 * Ties the services of one company's store to the windows that show it. The constructor builds the
 * services first, then the conversations on top of them, then the chat desk and the control plane
 * that take the windows' messages. Control requests go to the control plane and all other messages
 * to the chat desk, while the inbox sends its messages to every attached window. A context ends
 * with either close or abandon.
 */
import { type AgentPortMessage, type AppContext, isPlainObject, type RendererPortMessage } from "@korvane/protocol";
import type { Port } from "@korvane/shell/helper";
import { ChatDesk } from "../chat/ChatDesk.ts";
import { SessionStreams } from "../chat/SessionStreams.ts";
import { ControlPlane } from "../control/ControlPlane.ts";
import { controlHandlers } from "../control/controlHandlers.ts";
import { Inbox } from "../inbox/Inbox.ts";
import type { Surroundings } from "../process/Surroundings.ts";
import { playedServiceTools } from "../scripted/playedServiceTools.ts";
import { SkillShelf } from "../skills/SkillShelf.ts";
import type { CompanyStore } from "../store/CompanyStore.ts";
import { conversationTools } from "../tools/conversationTools.ts";
import { execTool } from "../tools/execTool.ts";
import { fileTools } from "../tools/fileTools.ts";
import { webFetchTool } from "../tools/webFetchTool.ts";
import { Conversations } from "../turn/Conversations.ts";
import type { TurnServices } from "../turn/Run.ts";
import { checkOutgoing, WindowPort } from "./WindowPort.ts";

/** One account and company while it is loaded: builds its services and serves the windows' ports. */
export class ServedContext {
  readonly runtimeInstanceId: string;
  /** For calls to the cloud services. */
  accessToken: string | null = null;
  /**
   * Keyed by window id, so a window has one port at most.
   */
  readonly #ports = new Map<number, WindowPort>();
  readonly #services: TurnServices;
  readonly #conversations: Conversations;
  readonly #chat: ChatDesk;
  readonly #control: ControlPlane;

  constructor(
    readonly context: AppContext,
    store: CompanyStore,
    surroundings: Surroundings,
  ) {
    this.runtimeInstanceId = surroundings.newId();
    this.#services = {
      store,
      surroundings,
      log: surroundings.log.within(store.folder.path),
      streams: new SessionStreams(this.runtimeInstanceId, surroundings.timestamp),
      inbox: new Inbox(store, (message) => this.#broadcast(message), surroundings),
      skills: new SkillShelf(surroundings.settings.runtimeRoot, store.folder.path),
      // The tools for memory, scheduled tasks, skills, plugins, boards, the browser and MCP are to join here.
      tools: [...fileTools(), execTool(), webFetchTool(), ...conversationTools(), ...playedServiceTools()],
    };
    this.#conversations = new Conversations(this.#services);
    this.#chat = new ChatDesk(this.#services, this.#conversations);
    this.#control = new ControlPlane(controlHandlers(this.#services, this.#conversations), surroundings);
    // Runs before the constructor returns, so no window can attach and start a turn in between.
    this.#conversations.settleAfterCrash();
  }

  get runningSessionCount(): number {
    return this.#conversations.runningSessionCount;
  }

  attach(window: RendererPortMessage, given: Port): void {
    const port = new WindowPort(window, given, this.#services.surroundings);
    const earlier = this.#ports.get(port.windowId);
    // A window that attaches again replaces its earlier port. That one has to go before the new
    // one takes its place under the same id.
    if (earlier) this.#detach(earlier);
    this.#ports.set(port.windowId, port);
    port.listen(
      (message) => {
        // The control plane's promise isn't awaited, so a slow control request doesn't hold up the
        // messages behind it.
        if (isPlainObject(message) && message.event === "control.request") void this.#control.serve(port, message);
        else this.#chat.receive(port, message);
      },
      () => this.#detach(port),
    );
  }

  /** Ends the runs as interrupted, while the windows can still hear of it, and closes the store. */
  close(reason: string): void {
    this.#conversations.stopAll(reason);
    this.#services.store.close();
  }

  /**
   * Unlike close, this gives no reason to pass on and shuts the ports itself.
   */
  abandon(): void {
    this.#conversations.abandon();
    for (const port of this.#ports.values()) port.close();
    this.#services.store.abandon();
  }

  #detach(port: WindowPort): void {
    // A port that was replaced may report its closing only after its successor is stored under the
    // same window id. Without the comparison it would remove the successor.
    if (this.#ports.get(port.windowId) === port) this.#ports.delete(port.windowId);
    this.#services.streams.forgetPort(port);
    port.close();
  }

  #broadcast(message: AgentPortMessage): void {
    // Checked once here, so that the loop needn't repeat the check for each window.
    const checked = checkOutgoing(message);
    for (const port of this.#ports.values()) port.postChecked(checked);
  }
}
