/*
 * Describes what the shell can read and call of the plugin layer. The two stores are typed with
 * `getState` alone, so through this type the shell can act on them at any moment but can't
 * subscribe to them.
 */
import type { FetchQueryOptions, QueryClient, QueryKey } from "@tanstack/react-query";
import type { ContextLease } from "../operations/contextLease.ts";

type PluginKey = (accountId: string, companyId: string, pluginName: string) => QueryKey;

export interface PluginSlots {
  usePluginInstallFlowStore: {
    getState(): {
      /** By the plugin's name. */
      flows: Record<string, { kind: "install" | "update" | "reauthorize" }>;
      markCompleted(pluginName: string): void;
      reset(): void;
    };
  };
  usePluginSyncStatusStore: {
    getState(): { clear(accountId: string, companyId: string, pluginName: string): void; reset(): void };
  };
  /**
   * The list covers a company as a whole, so its key takes no plugin name; the other four need
   * one.
   */
  pluginQueryKeys: { list(accountId: string, companyId: string): QueryKey } & Record<
    "health" | "skills" | "update" | "userProfile",
    PluginKey
  >;
  pluginHealthQuery(accountId: string, companyId: string, pluginName: string): FetchQueryOptions<{ healthy: boolean }>;
  syncPluginUserProfile(request: {
    pluginName: string;
    queryClient: QueryClient;
    contextLease: ContextLease;
  }): Promise<unknown>;
}
