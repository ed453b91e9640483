import type { AppContext } from "@korvane/protocol";
import type { AppWindow } from "@korvane/shell";
import { IpcChannels } from "#shared/channels/IpcChannels.ts";
import { sendToWindow } from "../../main/app/pageEvents.ts";
import type { MainCore } from "../mainCore.ts";
import type { InfrastructureServices } from "./infrastructurePhase.ts";

export interface AuthServices {
  auth: { getReadyContext(): AppContext | null; dispose(): void };
}

/** The session isn't connected yet: nobody is ever signed in. */
export async function runAuthPhase(_core: MainCore, _services: InfrastructureServices): Promise<AuthServices> {
  return { auth: { getReadyContext: () => null, dispose: () => {} } };
}

/** Until the session is connected, every link goes to the page. */
export function deliverDeepLink(url: string, services: AuthServices & { windowManager: { ensureMain(): AppWindow } }) {
  sendToWindow(services.windowManager.ensureMain(), IpcChannels.DEEP_LINK, url);
}
