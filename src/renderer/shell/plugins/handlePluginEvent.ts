/*
 * Applies one plugin event from the agent to the page. An event without a name or a current lease
 * is dropped; otherwise a failure is reported, the plugin's queries are invalidated, and then the
 * event's type decides what happens to the install flow and the sync status. After an install or
 * update the flow ends only once the plugin is found healthy, while a setback clears the sync
 * status at once. The failure gate is shared by all events, so it remembers failing plugins from
 * one call to the next.
 */
import type { PluginLifecycleEvent } from "@korvane/protocol";
import type { QueryClient } from "@tanstack/react-query";
import { translate } from "../../i18n/i18n.ts";
import { trackTelemetryEvent } from "../../telemetry/trackTelemetryEvent.ts";
import { toast } from "../../ui-kit/feedback/toast.ts";
import { acquireContextLease, type ContextLease } from "../operations/contextLease.ts";
import { createDedupedFailureReporter, createOperationReport } from "../operations/reportOperationFailure.ts";
import type { PluginSlots } from "../slots/PluginSlots.ts";
import { shellSlots } from "../slots/shellSlots.ts";
import { getPluginDisplayName } from "./getPluginDisplayName.ts";

interface PluginEventOptions {
  event: PluginLifecycleEvent;
  queryClient: QueryClient;
  contextLease?: ContextLease | null;
}

/** The plugin that an event is about, and all that is needed to act on it. */
interface Subject extends PluginSlots {
  name: string;
  lease: ContextLease;
  queryClient: QueryClient;
}

type ListedPlugin = { id?: string; name: string; pluginType?: string };

const pluginEventFailureReporter = createDedupedFailureReporter();

/** Brings the plugin pages in line with a step that the agent has taken. Never fails. */
export async function handlePluginEvent(options: PluginEventOptions): Promise<void> {
  // The default stands in only for an absent lease. A caller that passes null has no context, and
  // its event is dropped below.
  const { event, queryClient, contextLease: lease = acquireContextLease() } = options;
  const name = event.name.trim();
  if (!name || !lease?.isCurrent()) return;
  // This comes before the branches because it must see the good states too: they open the gate for
  // the next failure.
  reportFailureOnce(event, name, lease);

  const { plugins } = shellSlots();
  const subject = { ...plugins, name, lease, queryClient };
  invalidatePluginQueries(subject);
  if (event.type === "plugin.installed" || event.type === "plugin.updated") {
    // The profile sync shows its own warning, and an unhealthy plugin leaves its flow open.
    await Promise.allSettled([
      endFlowOnceHealthy(subject, event.type === "plugin.installed"),
      plugins.syncPluginUserProfile({ pluginName: name, queryClient, contextLease: lease }),
    ]);
  } else if (event.type === "plugin.install_failed") {
    onSetback(subject, "install_failed");
  } else if (event.type === "plugin.state_changed" && event.state !== "install_failed") {
    // A state change to `install_failed` clears nothing here; that is left to the event type of
    // the same name.
    onSetback(subject, event.state);
  }
}

/**
 * The key holds the context generation, so a plugin that still fails in a new context is reported
 * once more. Any state but the two failures takes the key out of the gate, `pending_auth` and
 * `updating` included.
 */
function reportFailureOnce(event: PluginLifecycleEvent, pluginName: string, lease: ContextLease): void {
  const { accountId, companyId, contextLifecycleGeneration } = lease;
  const operation = ["update_failed", "updating", "updated"].includes(event.state) ? "update" : "install";
  const base = createOperationReport("plugins", operation, { accountId, companyId, contextLifecycleGeneration });
  pluginEventFailureReporter(
    JSON.stringify([accountId, companyId, contextLifecycleGeneration, pluginName]),
    event.state === "install_failed" || event.state === "update_failed",
    new Error("reason" in event ? event.reason : `Plugin ${operation} failed`),
    {
      ...base,
      stage: "final",
      code: operation === "update" ? "PLUGIN_UPDATE_FAILED" : "PLUGIN_INSTALL_FAILED",
      context: { ...base.context, pluginName, event },
    },
  );
}

function invalidatePluginQueries({ pluginQueryKeys, queryClient, name, lease: { accountId, companyId } }: Subject) {
  const { list, health, skills, update, userProfile } = pluginQueryKeys;
  for (const keyOf of [list, health, skills, update, userProfile]) {
    // Nobody waits for the refetches, so a slow query doesn't hold up the steps that follow.
    void queryClient.invalidateQueries({ queryKey: keyOf(accountId, companyId, name) });
  }
}

function onSetback(subject: Subject, state: string): void {
  const { name, lease } = subject;
  if (!["install_failed", "update_failed", "pending_auth", "not_installed"].includes(state)) return;
  subject.usePluginSyncStatusStore.getState().clear(lease.accountId, lease.companyId, name);
  // A plugin that waits for authorization keeps its flow open, since the flow is what the
  // authorization will complete.
  if (state !== "pending_auth") subject.usePluginInstallFlowStore.getState().markCompleted(name);
  if (state !== "not_installed") return;
  toast.warning({
    title: translate("plugins:pluginAuthorizationInvalidated"),
    description: translate("plugins:pluginAuthorizationInvalidatedHint", { name: getPluginDisplayName(name) }),
  });
}

async function endFlowOnceHealthy(subject: Subject, wasInstalled: boolean): Promise<void> {
  const { name, lease, queryClient } = subject;
  // The flow and the listed plugin are read before the wait, so the telemetry describes the flow
  // that was open when the event came, even if the store changes meanwhile.
  const { flows, markCompleted } = subject.usePluginInstallFlowStore.getState();
  const flow = flows[name];
  const listKey = subject.pluginQueryKeys.list(lease.accountId, lease.companyId);
  const { id, pluginType } =
    queryClient.getQueryData<ListedPlugin[]>(listKey)?.find((plugin) => plugin.name === name) ?? {};

  // A health query that fails rejects here. The caller's `allSettled` takes that in, and the flow
  // stays open as it does for an unhealthy plugin.
  const { healthy } = await queryClient.fetchQuery(subject.pluginHealthQuery(lease.accountId, lease.companyId, name));
  // The account or company may have changed during the wait, and the flow store would then belong
  // to another context.
  if (!healthy || !lease.isCurrent()) return;
  // Only an install that ends an open flow counts as an authorization. An update, or a plugin that
  // the cached list doesn't hold, completes its flow without telemetry.
  if (wasInstalled && flow && flow.kind !== "update" && id && pluginType) {
    const plugin = { plugin_id: id, plugin_name: name, plugin_type: pluginType };
    trackTelemetryEvent("plugin_authorized", { ...plugin, authorization_method: flow.kind });
  }
  markCompleted(name);
}
