/*
 * Keeps the selected model in step with what the agent reports and accepts. A change is written to
 * the store first and then sent through the transport; loading and listing write only what comes
 * back in time. Since answers can arrive late or out of order, counters and the identity of the
 * stored object tell whether an answer still counts. beforeSend checks a message's model against
 * the catalog and may start a switch to the automatic model.
 */
import type { ModelOption } from "@korvane/protocol";
import { delay } from "es-toolkit";
import { createStore, type StoreApi } from "zustand";
import { translate } from "../../../../i18n/i18n.ts";
import type { ModelCatalogHandle } from "../../../runtime/ChatProvider.tsx";
import type { ChatSendPayload } from "../../../runtime/requests/ChatSendPayload.ts";
import type { ChatTransport } from "../../../runtime/transport/ChatTransport.ts";
import { resolveDefaultModel } from "../../../runtime/transport/resolveDefaultModel.ts";
import { NO_MODEL, type SelectedModel } from "./modelSelectionStore.ts";
import { AUTO_MODEL } from "./useModelCatalogQuery.ts";

export interface ModelChoiceHost {
  catalog: ModelCatalogHandle | undefined;
  /**
   * Called once the agent has accepted the latest change, and only while open.
   */
  onModelChanged?(): void;
  notify?(message: string): void;
}

/**
 * Four waits make up to five attempts, with 3750 ms of waiting in all.
 */
const LOAD_RETRY_DELAYS_MS = [250, 500, 1000, 2000];

/** The model of one session, or of the next new one. */
export class ModelChoice {
  readonly selection: StoreApi<SelectedModel>;
  readonly state = createStore(() => ({ models: [] as ModelOption[], lastTurnModelRef: null as string | null }));
  #isOpen = false;
  /** What the agent answers to an earlier change or listing than the latest is dropped. */
  #latestChange = 0;
  #latestListing = 0;
  /**
   * While true, beforeSend holds messages back without a further notice.
   */
  #isLeavingRetiredModel = false;

  constructor(
    private readonly transport: ChatTransport,
    private readonly sessionId: string | undefined,
    private readonly forNewSessions: StoreApi<SelectedModel> | undefined,
    private readonly host: () => ModelChoiceHost,
  ) {
    // A session gets a store of its own. Without a session the shared store is used if there is
    // one, so a choice made here shows wherever else that store is read.
    this.selection = (!sessionId && forNewSessions) || createStore(() => NO_MODEL);
  }

  /** Loads the agent's choice. Returns the function after which nothing is shown or told any more. */
  open(): () => void {
    // A model already in the store is kept and not loaded over.
    this.#isOpen = true;
    if (!this.selection.getState().modelRef) void this.#load();
    return () => {
      this.#isOpen = false;
    };
  }

  readonly loadModelList = async (): Promise<void> => {
    if (!this.transport.listModels) return;
    // If listing 1 is still under way when listing 2 starts, the answer to 1 finds 2 as the latest
    // and is dropped.
    const listing = ++this.#latestListing;
    const models = await this.transport.listModels().catch(() => []);
    if (listing !== this.#latestListing || !this.#isOpen) return;
    this.state.setState({ models });
    this.host().catalog?.update(models);
  };

  /** Shown at once, and taken back if the agent refuses. */
  readonly handleModelChange = ({ modelRef, displayName }: Pick<ModelOption, "modelRef" | "displayName">): void => {
    if (!this.transport.setModel) return;
    const previous = this.selection.getState();
    const change = ++this.#latestChange;
    this.selection.setState({ modelRef, displayName: displayName ?? null });
    // A refusal puts back the whole earlier state, but only if no newer change has been made
    // since.
    this.transport.setModel(modelRef, this.sessionId).then(
      () => change === this.#latestChange && this.#isOpen && this.host().onModelChanged?.(),
      () => change === this.#latestChange && this.selection.setState(previous, true),
    );
  };

  /** False holds the message back, and the user is told why. */
  readonly beforeSend = ({ modelRef }: Pick<ChatSendPayload, "modelRef">): boolean => {
    const { catalog } = this.host();
    // Without a catalog there is nothing to check against, so the message goes out.
    if (!catalog) return true;
    if (this.#isLeavingRetiredModel) return false;
    if (catalog.enabled && modelRef?.trim()) {
      // The automatic model passes without being looked up in the list.
      if (modelRef === AUTO_MODEL || catalog.models?.some((model) => model.modelRef === modelRef)) return true;
      if (catalog.models) {
        void this.#leaveRetiredModel();
        return false;
      }
      // The list isn't known yet. It is requested for a later try, while this message is held back
      // with a notice.
      void catalog.refresh();
    }
    this.host().notify?.(translate("chat:model.checkFailed"));
    return false;
  };

  readonly setLastTurnModelRef = (lastTurnModelRef: string | null): void => this.state.setState({ lastTurnModelRef });

  async #load(): Promise<void> {
    const before = this.selection.getState();
    // Each setState on the store makes a new object, so comparing identity notices a choice made
    // during a wait, even of the same model.
    const isWanted = () => this.#isOpen && this.selection.getState() === before;
    for (const retryDelayMs of [...LOAD_RETRY_DELAYS_MS, undefined]) {
      const { modelRef, displayName, catalog, retryable } = await resolveDefaultModel(this.transport, this.sessionId);
      if (!isWanted()) return;
      if (catalog) this.state.setState({ models: catalog });
      // This also ends isWanted, so a model once found stops the retries even if the answer was
      // retryable.
      if (modelRef) this.selection.setState({ modelRef, displayName });
      if (this.sessionId) this.setLastTurnModelRef(modelRef);
      if (!retryable || retryDelayMs === undefined) return;
      await delay(retryDelayMs);
      if (!isWanted()) return;
    }
  }

  async #leaveRetiredModel(): Promise<void> {
    const before = this.selection.getState();
    // Taking a new number makes answers to earlier changes stale.
    const change = ++this.#latestChange;
    const isWanted = () => this.#isOpen && change === this.#latestChange && this.selection.getState() === before;
    this.#isLeavingRetiredModel = true;
    // The async wrapper turns a synchronous throw into a rejection, and allSettled never rejects,
    // so the flag below is reset in any case.
    const [outcome] = await Promise.allSettled([(async () => this.transport.setModel?.(AUTO_MODEL, this.sessionId))()]);
    this.#isLeavingRetiredModel = false;
    if (!isWanted()) return;
    const answer = outcome.status === "fulfilled" ? outcome.value : undefined;
    if (answer) {
      const auto = { modelRef: AUTO_MODEL, displayName: answer.displayName ?? null };
      this.selection.setState(auto);
      this.forNewSessions?.setState(auto);
    }
    this.host().notify?.(translate(answer ? "chat:model.removedSwitchedToAuto" : "chat:model.checkFailed"));
  }
}
