import type { ModelOption, ToolPresentationSnapshot } from "@korvane/protocol";
import { createContext, type ReactNode, use, useMemo } from "react";
import type { localFiles } from "../../shell/chat-environment/localFiles.ts";
import { ToolPresentationContext } from "./ToolPresentationContext.ts";
import { toFileUrl } from "./toFileUrl.ts";
import type { ChatTransport } from "./transport/ChatTransport.ts";

export interface ModelCatalogHandle {
  /** None while the list isn't loaded or the catalog isn't enabled. */
  models: ModelOption[] | undefined;
  enabled: boolean;
  scope: string;
  refresh(): Promise<unknown>;
  update(models: ModelOption[]): void;
}

type LocalFiles = typeof localFiles;

export interface ChatProviderValue extends Partial<Omit<LocalFiles, "revealLocalFile">> {
  transport: ChatTransport;
  modelCatalog?: ModelCatalogHandle;
  buildLocalFileUrl(path: string): string;
  revealLocalFile(path: string): void;
}

type ChatProviderProps = Omit<ChatProviderValue, "buildLocalFileUrl"> & {
  buildLocalFileUrl?: ChatProviderValue["buildLocalFileUrl"];
  toolPresentationSnapshot?: ToolPresentationSnapshot;
  children: ReactNode;
};

const ChatContext = createContext<ChatProviderValue | null>(null);

/** Gives every chat view the transport, and its host's ways to local files. */
export function ChatProvider({
  transport,
  modelCatalog,
  buildLocalFileUrl = toFileUrl,
  buildLocalVideoThumbnailUrl,
  revealLocalFile,
  getLocalFileInfo,
  readCsvPage,
  readLocalText,
  toolPresentationSnapshot,
  children,
}: ChatProviderProps) {
  const value = useMemo(
    () => ({
      transport,
      modelCatalog,
      buildLocalFileUrl,
      buildLocalVideoThumbnailUrl,
      revealLocalFile,
      getLocalFileInfo,
      readCsvPage,
      readLocalText,
    }),
    [
      transport,
      modelCatalog,
      buildLocalFileUrl,
      buildLocalVideoThumbnailUrl,
      revealLocalFile,
      getLocalFileInfo,
      readCsvPage,
      readLocalText,
    ],
  );
  return (
    <ChatContext value={value}>
      <ToolPresentationContext value={toolPresentationSnapshot}>{children}</ToolPresentationContext>
    </ChatContext>
  );
}

export const useChatTransport = () => useProvidedChat("useChatTransport").transport;
export const useBuildLocalFileUrl = () => useProvidedChat("useBuildLocalFileUrl").buildLocalFileUrl;
export const useRevealLocalFile = () => useProvidedChat("useRevealLocalFile").revealLocalFile;

// Callers of these do without the service where there is none.
export const useModelCatalog = () => use(ChatContext)?.modelCatalog;
export const useGetLocalFileInfo = () => use(ChatContext)?.getLocalFileInfo;
export const useBuildLocalVideoThumbnailUrl = () => use(ChatContext)?.buildLocalVideoThumbnailUrl;
export const useReadCsvPage = () => use(ChatContext)?.readCsvPage;
export const useReadLocalText = () => use(ChatContext)?.readLocalText;

function useProvidedChat(hookName: string): ChatProviderValue {
  const value = use(ChatContext);
  if (!value) throw new Error(`${hookName} must be used within <ChatProvider>`);
  return value;
}
