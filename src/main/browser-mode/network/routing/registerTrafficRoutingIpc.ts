/*
 * Answers the traffic monitor's requests for the routing status, a page of rules and a refresh,
 * and pushes the status to its window on changes. The answers depend on currentScope(), which
 * compares the session with the service's scope; without a match they are empty, or a refusal for
 * a refresh. Routing changes and log resets are pushed at once, new traffic after a delay. All
 * pushes raise one sequence number, which the status carries in answers too.
 */
import { checked, type TrafficRoutingRule } from "@korvane/protocol";
import type { AppWindow } from "@korvane/shell";
import { isEqual } from "es-toolkit";
import {
  type MonitoredRoutingStatus,
  type RoutingRulesPage,
  RoutingRulesQuery,
} from "#shared/browser-mode/routingMonitorRecords.ts";
import type { TrafficRoutingScope } from "#shared/browser-mode/trafficRecords.ts";
import { IpcChannels } from "#shared/channels/IpcChannels.ts";
import type { IpcRegistry, PageSender } from "../../../app/IpcRegistry.ts";
import { sendToWindow } from "../../../app/pageEvents.ts";
import type { SessionCoordinator } from "../../../auth/session/sessionCoordinator.ts";
import type { TrafficLog } from "../traffic-log/TrafficLog.ts";
import type { TrafficRoutingService } from "./TrafficRoutingService.ts";

export interface TrafficRoutingIpcParts {
  routing: TrafficRoutingService;
  trafficLog: TrafficLog;
  coordinator: Pick<SessionCoordinator, "getNotificationContext">;
  /**
   * Asked at each request and push, so a monitor that is opened after registration is found too.
   */
  getTrafficMonitor(): AppWindow | null;
}

/** A burst of traffic makes one push in this time. */
const TRAFFIC_PUSH_DELAY_MS = 250;

const OUT_OF_SCOPE: Omit<MonitoredRoutingStatus, "sequence"> = {
  scope: null,
  source: "fallback",
  version: null,
  lastSuccessAt: null,
  lastResult: null,
  refreshing: false,
  traffic: { direct: 0, proxy: 0, failed: 0 },
};

/** These channels serve the traffic monitor's window only, and show it nothing of another session than the present. */
export function registerTrafficRoutingIpc(registry: IpcRegistry, parts: TrafficRoutingIpcParts): void {
  const { routing, trafficLog, coordinator, getTrafficMonitor } = parts;
  let sequence = 0;
  let duePush: NodeJS.Timeout | undefined;

  function currentScope(): TrafficRoutingScope | null {
    const context = coordinator.getNotificationContext();
    const scope = context && routing.getScope(context.accountId, context.companyId);
    // The same account and company aren't enough: a scope of revision 1 isn't given to a session
    // of revision 2. Without a context both sides are undefined, and the scope returned is empty
    // as well.
    return scope?.revision === context?.revision ? scope : null;
  }

  function status(): MonitoredRoutingStatus {
    return { ...(currentScope() ? { ...routing.getStatus(), traffic: trafficLog.summary() } : OUT_OF_SCOPE), sequence };
  }

  function rulesPage(query: RoutingRulesQuery): RoutingRulesPage {
    const scope = currentScope();
    const { config, version } = routing.getSnapshot(scope);
    return { scope, version, defaultAction: "PROXY", ...filterTrafficRoutingRules(config?.rules ?? [], query) };
  }

  async function refresh(): Promise<MonitoredRoutingStatus> {
    const scope = currentScope();
    if (!scope) throw refusal("NO_ROUTING_CONTEXT", "No active traffic routing context");
    await routing.refresh();
    // The session can change during the refresh, and the asker must not take another one's status
    // for its answer. The scopes are compared by content, as they needn't be the same object.
    if (!isEqual(scope, currentScope())) throw refusal("CONTEXT_CHANGED", "Traffic routing context changed");
    return status();
  }

  function cancelDuePush(): void {
    clearTimeout(duePush);
    duePush = undefined;
  }

  function push(): void {
    // A due push would only repeat this one. When the timer itself has called, this empties
    // duePush, without which pushSoon() would never set a timer again.
    cancelDuePush();
    // Raised before status() is built, so that the push carries its own number, and also while no
    // monitor is open.
    sequence++;
    const monitor = getTrafficMonitor();
    if (monitor) sendToWindow(monitor, IpcChannels.BROWSER_TRAFFIC_ROUTING_CHANGED, status());
  }

  function pushSoon(): void {
    // Only the first call sets the timer. Later ones don't put it off, so steady traffic still
    // gets its push every 250 ms.
    duePush ??= setTimeout(push, TRAFFIC_PUSH_DELAY_MS).unref();
  }

  function forMonitor<Answer>(answer: (given: unknown) => Answer) {
    return ({ window }: PageSender, given: unknown) => {
      // Comes before the argument is looked at, so another window gets this refusal even for a
      // malformed query.
      if (window !== getTrafficMonitor()) throw refusal("UNAUTHORIZED_SENDER", "Unauthorized traffic routing request");
      return answer(given);
    };
  }

  registry
    .addCleanup(routing.subscribe(push))
    .addCleanup(trafficLog.subscribe(pushSoon))
    .addCleanup(trafficLog.subscribeReset(push))
    .addCleanup(cancelDuePush)
    .handle(IpcChannels.BROWSER_TRAFFIC_ROUTING_GET, forMonitor(status))
    .handle(IpcChannels.BROWSER_TRAFFIC_ROUTING_REFRESH, forMonitor(refresh))
    .handle(
      IpcChannels.BROWSER_TRAFFIC_ROUTING_RULES_GET,
      forMonitor((query) => rulesPage(checked(RoutingRulesQuery, query))),
    );
}

/**
 * The total is counted before the page is cut: of 3 rules with 2 matches, offset 1 and limit 1
 * give totalRules 3, total 2 and one rule. An empty search matches every rule, and an offset past
 * the end gives an empty page.
 */
function filterTrafficRoutingRules(rules: readonly TrafficRoutingRule[], query: RoutingRulesQuery) {
  const { action, type, offset, limit } = query;
  const search = query.search.trim().toLowerCase();
  const matches = rules.filter(
    (rule) =>
      (action === "all" || action === rule.action) &&
      (type === "all" || type === rule.type) &&
      (rule.value.toLowerCase().includes(search) || rule.id.toLowerCase().includes(search)),
  );
  return { totalRules: rules.length, total: matches.length, offset, rules: matches.slice(offset, offset + limit) };
}

function refusal(code: string, message: string): Error {
  return Object.assign(new Error(message), { code });
}
