import type { Sender } from "../../api/channels.ts";
import type { Port } from "../../api/port.ts";
import { Emitter } from "../../Emitter.ts";
import type { ChannelTable } from "../../messaging/ChannelTable.ts";
import { PageConnection } from "../../messaging/PageConnection.ts";
import { PAGE_ORIGIN } from "../../pageOrigin.ts";
import { type DevToolsSession, ignoreDevToolsError } from "../devtools/DevToolsPipe.ts";
import { answerFilePaths } from "./answerFilePaths.ts";
import startBridgeWorld from "./bridgeWorld.page.ts?script";
import {
  BRIDGE_WORLD,
  type BridgeWorldOptions,
  ENTRANCE,
  type Entrance,
  PIECE_BINDING,
  REPORT_BINDING,
  type Report,
} from "./bridgeWorldTerms.ts";
import { Outbox } from "./Outbox.ts";
import startPageWorld from "./pageWorld.page.ts?script";
import { joinPieces } from "./pieces.ts";

type State =
  /** What is sent now goes to the next document. */
  | { status: "waiting" }
  | { status: "connected"; page: DevToolsSession; contextId: number; takePiece(piece: string): void }
  | { status: "lost" };

const ONLY_OUR_TOP_FRAME = `if (window === top && origin === ${JSON.stringify(PAGE_ORIGIN)})`;

/** The main process's end of a window's bridge, through all the documents that the window loads. */
export class PageBridge extends Emitter<{ report: [Report]; connected: []; disconnected: [] }> {
  /** How many documents have connected. */
  documents = 0;
  #state: State = { status: "waiting" };
  #outbox = new Outbox();
  #connection: PageConnection;

  constructor(
    private readonly channels: ChannelTable,
    private readonly sender: () => Sender,
  ) {
    super();
    this.#connection = this.#newConnection();
  }

  /** The bridge world of the present document. */
  get contextId(): number | undefined {
    return this.#state.status === "connected" ? this.#state.contextId : undefined;
  }

  /** Prepares a page that has not begun to run. `script` is the text of a built bridge script. */
  install(page: DevToolsSession, frameId: string, script: string, options: BridgeWorldOptions): void {
    page.on("Runtime.executionContextCreated", ({ context: { id, name, origin, auxData } }) => {
      if (name === BRIDGE_WORLD && origin === PAGE_ORIGIN && auxData?.frameId === frameId) this.#connect(page, id);
    });
    page.on("Runtime.executionContextDestroyed", ({ executionContextId }) => {
      if (executionContextId === this.contextId) this.#leaveDocument();
    });
    page.on("Runtime.executionContextsCleared", () => this.#leaveDocument());
    page.on("Runtime.bindingCalled", ({ name, payload, executionContextId }) => {
      const state = this.#state;
      if (state.status !== "connected" || executionContextId !== state.contextId) return;
      if (name === PIECE_BINDING) state.takePiece(payload);
      else this.emit("report", JSON.parse(payload));
    });
    const askPath = answerFilePaths(page);

    for (const name of [PIECE_BINDING, REPORT_BINDING]) {
      page.post("Runtime.addBinding", { name, executionContextName: BRIDGE_WORLD });
    }
    // The parentheses have the function compiled at once; without them the whole script would be parsed twice.
    const loadScript = `(function () { const script = ${script}\n; return script; })`;
    const args = `${JSON.stringify(options)}, ${askPath}, ${loadScript}`;
    page.post("Page.addScriptToEvaluateOnNewDocument", {
      source: `${ONLY_OUR_TOP_FRAME} ${startBridgeWorld}(${args});`,
      worldName: BRIDGE_WORLD,
    });
    page.post("Page.addScriptToEvaluateOnNewDocument", { source: `${ONLY_OUR_TOP_FRAME} ${startPageWorld}();` });
  }

  send(channel: string, payload: unknown, port?: Port): void {
    this.#connection.send(channel, payload, port);
  }

  /** Calls the bridge world. Undefined when there is no document, it goes meanwhile, or the call throws. */
  async call<Name extends keyof Entrance>(
    name: Name,
    ...args: Parameters<Entrance[Name]>
  ): Promise<Awaited<ReturnType<Entrance[Name]>> | undefined> {
    if (this.#state.status !== "connected") return undefined;
    const call = { ...callOf(name, args, this.#state.contextId), awaitPromise: true };
    const answer = await this.#state.page.send("Runtime.evaluate", call).catch(ignoreDevToolsError);
    return answer?.exceptionDetails ? undefined : (answer?.result.value as never);
  }

  /** The page has crashed or closed: its ports close, and what is sent is dropped until another document comes. */
  lose(): void {
    this.#state = { status: "lost" };
    this.#connection.close();
    this.emit("disconnected");
  }

  #leaveDocument(): void {
    if (this.#state.status === "waiting") return;
    this.lose();
    this.#state = { status: "waiting" };
    this.#outbox = new Outbox();
    this.#connection = this.#newConnection();
  }

  #connect(page: DevToolsSession, contextId: number): void {
    this.#leaveDocument();
    const takePiece = joinPieces((line) => this.#connection.receive(line));
    this.#state = { status: "connected", page, contextId, takePiece };
    this.documents++;
    this.#outbox.open((piece) =>
      page.send("Runtime.evaluate", callOf("receive", [piece], contextId)).catch(ignoreDevToolsError),
    );
    this.emit("connected");
  }

  #newConnection(): PageConnection {
    return new PageConnection(this.channels, this.sender, (line) => {
      if (this.#state.status !== "lost") this.#outbox.add(line);
    });
  }
}

/** One script with the arguments in it: Chromium would compile each argument of a function call apart. */
function callOf(name: keyof Entrance, args: unknown[], contextId: number): object {
  return { expression: `${ENTRANCE}.${name}(${args.map((value) => JSON.stringify(value)).join()})`, contextId };
}
