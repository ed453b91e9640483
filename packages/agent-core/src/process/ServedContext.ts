/*
 * Builds all that one loaded account and company needs, and connects the windows' ports to it. The
 * constructor goes from the ground services to the conversations, the features and finally the
 * chat and control desks, each using what came before; `start` then sets them to work. A port's
 * control requests go to the `ControlPlane` and its other messages to the `ChatDesk`, while
 * broadcasts go out to the attached ports. An orderly end is `close` followed by `abandon`, and
 * `abandon` alone ends it without settling the runs.
 */
import { type AgentPortMessage, type AppContext, isPlainObject, type RendererPortMessage } from "@korvane/protocol";
import type { Port } from "@korvane/shell/helper";
import { sumBy } from "es-toolkit";
import { ChatDesk } from "../conversation/chat/ChatDesk.ts";
import { SessionStreams } from "../conversation/chat/SessionStreams.ts";
import { Conversations } from "../conversation/turn/Conversations.ts";
import { ModelQueue } from "../conversation/turn/ModelQueue.ts";
import { Boards } from "../features/boards/Boards.ts";
import type { Feature } from "../features/Feature.ts";
import type { FeatureServices } from "../features/FeatureServices.ts";
import { Inbox } from "../features/inbox/Inbox.ts";
import { Memories } from "../features/memory/Memories.ts";
import type { StandIns } from "../features/StandIns.ts";
import { SkillShelf } from "../features/skills/SkillShelf.ts";
import { CloudClient } from "../ground/context/CloudClient.ts";
import type { ContextServices } from "../ground/context/ContextServices.ts";
import { KnownStores } from "../ground/context/KnownStores.ts";
import { checkOutgoing, WindowPort } from "../ground/context/WindowPort.ts";
import { ControlPlane } from "../ground/control/ControlPlane.ts";
import { GatewayLine } from "../ground/model/gateway/GatewayLine.ts";
import { GatewayModel } from "../ground/model/gateway/GatewayModel.ts";
import { ModelCatalog } from "../ground/model/ModelCatalog.ts";
import type { CompanyStore } from "../ground/store/CompanyStore.ts";
import { SecretBox } from "../ground/store/SecretBox.ts";
import type { MainLine } from "../ground/surroundings/MainLine.ts";
import type { Surroundings } from "../ground/surroundings/Surroundings.ts";
import { createFeatures } from "./createFeatures.ts";

/** One account and company while it is loaded: builds its services and serves the windows' ports. */
export class ServedContext {
  /**
   * New for each load, so the same company loaded twice has two ids.
   */
  readonly runtimeInstanceId: string;
  /**
   * By window id, so a window has at most one port here.
   */
  readonly #ports = new Map<number, WindowPort>();
  /**
   * Its signal goes to the services, and `abandon` aborts it.
   */
  readonly #life = new AbortController();
  readonly #services: FeatureServices;
  readonly #conversations: Conversations;
  readonly #features: Feature[];
  readonly #chat: ChatDesk;
  readonly #control: ControlPlane;
  #hasHadToken = false;

  constructor(
    readonly context: AppContext,
    store: CompanyStore,
    main: MainLine,
    surroundings: Surroundings,
    standIns: StandIns | undefined,
  ) {
    this.runtimeInstanceId = surroundings.newId();
    const life = this.#life.signal;
    const { settings, pause, now, faults } = surroundings;
    const cloud = new CloudClient(context, main, life);
    const log = surroundings.log.within(store.folder.path);
    const model =
      surroundings.model ??
      standIns?.createModel(pause) ??
      new GatewayModel(new GatewayLine(settings.ai, cloud), { autoModel: settings.ai.model, life, now });
    const ground: ContextServices = {
      context,
      runtimeInstanceId: this.runtimeInstanceId,
      life,
      store,
      main,
      surroundings,
      secrets: new SecretBox(surroundings.settings.home),
      stores: new KnownStores(),
      cloud,
      log,
      model,
      catalog: new ModelCatalog(model, faults.unlistedModels, log),
      broadcast: (message) => this.#broadcast(message),
      // Windows can differ in their generation, so the message is made anew for each port.
      broadcastByGeneration: (messageFor) => {
        for (const port of this.#ports.values()) port.post(messageFor(port.generation));
      },
    };
    this.#services = {
      ...ground,
      streams: new SessionStreams(this.runtimeInstanceId, surroundings.timestamp),
      modelQueue: new ModelQueue(pause),
      boards: new Boards(ground),
      inbox: new Inbox(store, ground.broadcast, surroundings),
      memories: new Memories(store.sql, surroundings),
      skills: standIns?.createSkillShelf(surroundings, store) ?? new SkillShelf(settings.runtimeRoot, store),
      // Filled below: the features that bring them need these services first.
      tools: [],
    };
    this.#conversations = new Conversations(this.#services);
    this.#features = createFeatures(this.#services, this.#conversations, standIns);
    // The services were already handed out, so this array must be filled in place. A new one would
    // leave the earlier holders with the empty list.
    this.#services.tools.push(...this.#features.flatMap(({ tools = [] }) => tools));
    this.#chat = new ChatDesk(this.#services, this.#conversations);
    // If two features name the same handler, the later one wins.
    const handlers = Object.assign({}, ...this.#features.map((feature) => feature.handlers));
    this.#control = new ControlPlane(handlers, surroundings);
  }

  /** Settles what a crash left behind, and sets the features going. */
  start(): void {
    const { catalog, surroundings } = this.#services;
    // Nobody waits for the list. A gateway that wants the user's token is asked when that has come.
    if (surroundings.settings.isScripted || surroundings.settings.ai.key) void catalog.refresh();
    // Comes before the features start, so they don't meet runs that a crash left open.
    this.#conversations.settleAfterCrash();
    // Demo content goes only into a store that was just created, and before any feature starts.
    if (this.#services.store.isNew) {
      for (const feature of this.#features) feature.seedDemo?.();
    }
    for (const feature of this.#features) feature.start?.();
  }

  /** The token itself isn't kept: each cloud call asks for a fresh one. */
  noteToken(): void {
    // Later tokens change nothing here: the catalog is refreshed and the features are told once
    // per load.
    if (this.#hasHadToken) return;
    this.#hasHadToken = true;
    void this.#services.catalog.refresh();
    for (const feature of this.#features) feature.onFirstToken?.();
  }

  /**
   * Read before a switch to decide whether the user must confirm it. Features without jobs count
   * as 0.
   */
  get runningWork() {
    return {
      runningSessionCount: this.#conversations.runningSessionCount,
      runningInstallJobCount: sumBy(this.#features, (feature) => feature.runningJobCount?.() ?? 0),
    };
  }

  attach(window: RendererPortMessage, given: Port): void {
    const port = new WindowPort(window, given, this.#services.surroundings);
    const earlier = this.#ports.get(port.windowId);
    // The old port goes before the new one takes its place, so a renewed window isn't served
    // twice.
    if (earlier) this.#detach(earlier);
    this.#ports.set(port.windowId, port);
    port.listen(
      (message) => {
        if (isPlainObject(message) && message.event === "control.request") void this.#control.serve(port, message);
        else this.#chat.receive(port, message);
      },
      () => this.#detach(port),
    );
  }

  /** Ends the runs as interrupted, while the windows can still hear of it, and closes the store. */
  close(reason: string): void {
    // The runs must end before the store closes, since their end is still written to it.
    this.#conversations.stopAll(reason);
    this.#services.store.close();
  }

  abandon(): void {
    // Also runs after `close`, so the store is then abandoned when it is already closed.
    this.#life.abort();
    this.#conversations.abandon();
    for (const port of this.#ports.values()) port.close();
    this.#services.store.abandon();
  }

  #detach(port: WindowPort): void {
    // A replaced port can report its closing late. If port A gave way to port B for window 1, the
    // entry is B by then and must stay.
    if (this.#ports.get(port.windowId) === port) this.#ports.delete(port.windowId);
    this.#services.streams.forgetPort(port);
    port.close();
  }

  #broadcast(message: AgentPortMessage): void {
    // The message is the same for each port, so it is checked once and not again per window.
    const checked = checkOutgoing(message);
    for (const port of this.#ports.values()) port.postChecked(checked);
  }
}
