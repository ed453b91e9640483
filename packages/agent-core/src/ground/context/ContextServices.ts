import type { AgentPortMessage, AppContext } from "@korvane/protocol";
import type { ModelCatalog } from "../model/ModelCatalog.ts";
import type { TurnModel } from "../model/TurnModel.ts";
import type { CompanyStore } from "../store/CompanyStore.ts";
import type { SecretBox } from "../store/SecretBox.ts";
import type { AgentLog } from "../surroundings/AgentLog.ts";
import type { MainLine } from "../surroundings/MainLine.ts";
import type { Surroundings } from "../surroundings/Surroundings.ts";
import type { CloudClient } from "./CloudClient.ts";
import type { KnownStores } from "./KnownStores.ts";

/** What everything that belongs to a loaded context stands on. */
export interface ContextServices {
  context: AppContext;
  runtimeInstanceId: string;
  /** Aborts when the context is unloaded. The store is closed then: what is still under way must not write. */
  life: AbortSignal;
  store: CompanyStore;
  secrets: SecretBox;
  stores: KnownStores;
  cloud: CloudClient;
  model: TurnModel;
  catalog: ModelCatalog;
  main: MainLine;
  log: AgentLog;
  surroundings: Surroundings;
  /** To every window. */
  broadcast(message: AgentPortMessage): void;
  /** To every window, for a message that names the generation of its port. */
  broadcastByGeneration(messageFor: (contextLifecycleGeneration: number) => AgentPortMessage): void;
}
