/*
 * Registers the handlers for workspace sessions, project history, drafts, favourites and plans on
 * one registry. Arguments from a page arrive untyped, so a handler first settles the ready context
 * and then passes values on to a store. Sessions and project history compare the context that the
 * page names with the ready one; favourites name none and use the ready one directly. Writes in
 * this code go through the write gate, and reads don't.
 */
import { checked, z } from "@korvane/protocol";
import { IpcChannels } from "#shared/channels/IpcChannels.ts";
import type { IpcRegistry } from "../app/IpcRegistry.ts";
import { registerChatDraftIpc } from "./chatDraftIpc.ts";
import { createFavoritesStore } from "./favoritesStore.ts";
import { type LocalDataAccess, readyContextNamed } from "./LocalDataAccess.ts";
import { type PlanDocumentAccess, registerPlanDocumentIpc } from "./planDocumentIpc.ts";
import { createProjectHistoryStore } from "./projectHistoryStore.ts";
import { loadWorkspaceSession, saveWorkspaceSession } from "./workspaceSession.ts";

const anyText = z.string();
/**
 * Throws for anything but a string, null and undefined included.
 */
const text = (value: unknown) => checked(anyText, value);

/**
 * Everything that pages keep in the main process. For another context than the ready one, drafts and plans fail,
 * since somebody's words would be lost; the rest reads as empty and stores nothing.
 */
export function registerLocalDataIpc(registry: IpcRegistry, access: LocalDataAccess & PlanDocumentAccess): void {
  registerWorkspaceSessionIpc(registry, access);
  registerProjectHistoryIpc(registry, access);
  registerChatDraftIpc(registry, access);
  registerFavoritesIpc(registry, access);
  registerPlanDocumentIpc(registry, access);
}

function registerWorkspaceSessionIpc(registry: IpcRegistry, access: LocalDataAccess): void {
  registry
    .handle(IpcChannels.WORKSPACE_LOAD_SESSION, (_sender, scope) => {
      const ready = readyContextNamed(access, scope);
      // Null without a matching context, otherwise what was stored for it.
      return ready && loadWorkspaceSession(access.database, ready);
    })
    .handle(IpcChannels.WORKSPACE_SAVE_SESSION, async (_sender, request) => {
      // A missing request becomes an empty object, so it has no valid scope and nothing is saved.
      const { scope, snapshot }: Record<string, unknown> = Object(request);
      const ready = readyContextNamed(access, scope);
      // Awaited, so that a refusal by the gate reaches the page as a failed call.
      if (ready) await access.writeGate.runWrite(() => saveWorkspaceSession(access.database, ready, snapshot));
    });
}

function registerProjectHistoryIpc(registry: IpcRegistry, access: LocalDataAccess): void {
  const history = createProjectHistoryStore(access.database);
  registry
    .handle(IpcChannels.CHAT_PROJECT_HISTORY_LIST, (_sender, accountId, companyId) => {
      // The two separate ids are joined into a scope, so that the same comparison applies as for
      // sessions.
      const ready = readyContextNamed(access, { accountId, companyId });
      return ready ? history.list(ready.accountId, ready.companyId) : [];
    })
    .handle(IpcChannels.CHAT_PROJECT_HISTORY_RECORD, async (_sender, accountId, companyId, path, name) => {
      const ready = readyContextNamed(access, { accountId, companyId });
      // Ends without an error, and before path and name are looked at.
      if (!ready) return;
      // A path or name that isn't text throws before `record` is called.
      await access.writeGate.runWrite(() => history.record(ready.accountId, ready.companyId, text(path), text(name)));
    });
}

function registerFavoritesIpc(registry: IpcRegistry, access: LocalDataAccess): void {
  const favorites = createFavoritesStore(access.database);
  // Builds the four leading arguments of the store's methods in their order, to be spread into the
  // call. Without a ready context it gives null and leaves type and id unchecked.
  function item(itemType: unknown, itemId: unknown) {
    const ready = access.getReadyContext();
    return ready && ([ready.accountId, ready.companyId, text(itemType), text(itemId)] as const);
  }
  registry
    .handle(IpcChannels.FAVORITES_LIST, (_sender, itemType) => {
      const ready = access.getReadyContext();
      // A type that is undefined or null asks for favourites of every type; any other value that
      // isn't text throws.
      return ready ? favorites.list(ready.accountId, ready.companyId, text(itemType ?? "")) : [];
    })
    .handle(IpcChannels.FAVORITES_ADD, async (_sender, itemType, itemId, data) => {
      const key = item(itemType, itemId);
      // Without a key the call succeeds and stores nothing.
      if (key) await access.writeGate.runWrite(() => favorites.add(...key, data));
    })
    .handle(IpcChannels.FAVORITES_REMOVE, async (_sender, itemType, itemId) => {
      const key = item(itemType, itemId);
      if (key) await access.writeGate.runWrite(() => favorites.remove(...key));
    })
    .handle(IpcChannels.FAVORITES_IS_FAVORITE, (_sender, itemType, itemId) => {
      const key = item(itemType, itemId);
      // The comparison with null makes the answer a plain false when there is no context.
      return key !== null && favorites.isFavorite(...key);
    });
}
