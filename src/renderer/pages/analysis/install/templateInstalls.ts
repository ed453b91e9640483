/*
 * Installs board templates through the agent and follows the job until it ends.
 * startTemplatesInstall checks access, sends the batch, puts a first job into the store and hands
 * over to follow, which polls once a second without being awaited. When the job completes,
 * complete records telemetry, refreshes the tree and the templates, shows the outcome and opens
 * the board if there was just one. The session scope is compared again after waiting, so that
 * nothing from a company that was left reaches the screen.
 */
import { type BatchInstallStatus, type BoardTemplate, isSameContext } from "@korvane/protocol";
import { create } from "zustand";
import { errorMessage } from "#shared/errorMessage.ts";
import { isRetryableAgentError } from "../../../chat/runtime/transport/isRetryableAgentError.ts";
import { translate } from "../../../i18n/i18n.ts";
import { rereadQueries } from "../../../shell/operations/queryClient.ts";
import { getSessionScope } from "../../../shell/state/sessionScope.ts";
import { getAppState } from "../../../shell/state/useAppStateStore.ts";
import { trackTelemetryEvent } from "../../../telemetry/trackTelemetryEvent.ts";
import { toast } from "../../../ui-kit/feedback/toast.ts";
import { fromHere } from "../../../workbench/open/fromHere.ts";
import type { OpenTabOptions } from "../../../workbench/tabs/useWorkspaceTabsStore.ts";
import { appStoreClient } from "../../appstore/service/appStoreClient.ts";
import { analysisQueryKeys } from "../service/analysisQueries.ts";
import { openAnalysisBoard } from "../service/openAnalysisBoard.ts";
import { stripErrorCodePrefix } from "../service/stripErrorCodePrefix.ts";

/** Where the user started an install. */
export type TemplateInstallSource = "overview" | "template_center" | "preview";

/** One node for all templates, or one for each by its code. Null is the top level. */
export type TemplateParentSelection = string | null | Record<string, string | null>;

export interface TemplateInstall {
  templates: BoardTemplate[];
  /** The board's name, if there is only one. */
  name: string;
  /**
   * With a record, a template whose code is missing from it goes to the top level.
   */
  target: TemplateParentSelection;
  source?: TemplateInstallSource;
  onCompleted?(status: BatchInstallStatus): void;
}

interface InstallsState {
  /**
   * Covers the time before a job id exists: the access check and the agent's answer to the start.
   */
  isStarting: boolean;
  /** The last job, until shortly after its end. */
  job: BatchInstallStatus | null;
}

const POLL_MS = 1000;
const SHOWN_AFTER_END_MS = 3000;
const PARTIAL_TOAST_MS = 6000;

/** One for the window: whoever leaves the page that started an install still hears how it ended. */
export const useTemplateInstalls = create<InstallsState>(() => ({ isStarting: false, job: null }));

/**
 * A completed job remains in the store for a while so that its result can be seen, but it no
 * longer counts as installing.
 */
export const isBatchInstalling = ({ isStarting, job }: InstallsState) =>
  isStarting || (job !== null && job.state !== "completed");

/**
 * Hides the job without stopping it. Its loop goes on and still tells the outcome, but can't bring
 * the job back, since show needs the same job id in the store.
 */
export function dismissBatchInstall(): void {
  useTemplateInstalls.setState({ job: null });
}

/** Settles when the install has begun, or couldn't. Never rejects: the user is told. */
export async function startTemplatesInstall(install: TemplateInstall): Promise<void> {
  const scope = getSessionScope();
  // Taken before the first await, while the user is still where the install began. The function is
  // called at the end, when the board opens.
  const getOptions = fromHere();
  useTemplateInstalls.setState({ isStarting: true });
  try {
    await requireAccess(install.templates);
    const { jobId, total } = await window.dashboardInstallAPI.startBatchInstall({ items: itemsOf(install) });
    if (!isSameContext(scope, getSessionScope())) return;
    // Stands in the store until the first poll answers, about a second later. It is set before
    // isStarting turns false, so isBatchInstalling has no gap between the two.
    const job = { jobId, total, state: "queued", completed: 0, succeeded: 0, failed: 0, items: [] };
    useTemplateInstalls.setState({ job });
    toast.success(translate("analysis:installationStarted"));
    // Not awaited: the caller's promise settles once the job has begun, not when it ends.
    void follow(job, install, getOptions);
  } catch (error) {
    if (isSameContext(scope, getSessionScope())) showInstallFailure(error);
  } finally {
    // Runs on the early return too; otherwise a change of company during the start would leave
    // isStarting true.
    useTemplateInstalls.setState({ isStarting: false });
  }
}

export function showInstallFailure(error: unknown): void {
  if (codeOf(error) === "NOT_IMPLEMENTED") toast.info(translate("analysis:installComingSoon"));
  else toast.error(stripErrorCodePrefix(errorMessage(error) || "Install failed"));
}

async function requireAccess(templates: BoardTemplate[]): Promise<void> {
  const codes = await appStoreClient.listAccessibleAppCodes();
  // Templates with no appType, or a blank one, need no access. The first refused template stops
  // the whole batch before anything is sent.
  const refused = templates.find(({ appType }) => appType?.trim() && !codes.includes(appType.trim()));
  if (refused) throw new Error(`TEMPLATE_APP_ACCESS_DENIED: No access to ${refused.appType}`);
}

function itemsOf({ templates, name, target }: TemplateInstall) {
  // A single template takes the name given for the install, several keep their own. Null has to be
  // ruled out before the lookup because typeof null is "object" as well.
  return templates.map(({ templateCode, templateName }) => ({
    templateCode,
    name: templates.length === 1 ? name : templateName,
    parentNodeId: target !== null && typeof target === "object" ? (target[templateCode] ?? null) : target,
  }));
}

/** Asks for one job until it ends. Each has its own loop, so that no answer can be taken for another job's. */
async function follow(
  started: BatchInstallStatus,
  install: TemplateInstall,
  getOptions: ReturnType<typeof fromHere>,
): Promise<void> {
  const scope = getSessionScope();
  const { jobId } = started;
  // Writes only while the store still holds this job. A late answer for j1 leaves j2 in place, and
  // so does the delayed clearing after j1 has ended.
  const show = (job: BatchInstallStatus | null) =>
    useTemplateInstalls.setState((state) => (state.job?.jobId === jobId ? { job } : {}));

  for (;;) {
    // The wait comes before each request and starts after the last answer, so the requests of one
    // job never overlap.
    await new Promise((resolve) => setTimeout(resolve, POLL_MS));
    if (!isSameContext(scope, getSessionScope())) return show(null);
    // An agent that starts anew settles its jobs, and tells of them when it is back.
    if (!getAppState().contextReady) continue;
    try {
      const status = await window.dashboardInstallAPI.getBatchInstallStatus({ jobId });
      // The company may have changed while the request was under way, so the check from before it
      // isn't enough.
      if (!isSameContext(scope, getSessionScope())) return show(null);
      show(status);
      if (status.state !== "completed") continue;
      complete(status, install, getOptions());
      setTimeout(() => show(null), SHOWN_AFTER_END_MS);
      return;
    } catch (error) {
      // The agent is away or changes its company. The next round sees which.
      if (!getAppState().contextReady || isRetryableAgentError(error) || codeOf(error) === "INVALID_STATE") continue;
      // Any other failure ends the polling. Some boards may have been installed by then, so the
      // lists are read again although the outcome is unknown.
      show(null);
      void rereadInstalled();
      toast.error(errorMessage(error) || "Installation status unavailable");
      return;
    }
  }
}

/**
 * Object() turns null and undefined into an empty object, so any thrown value can be asked for its
 * code.
 */
const codeOf = (error: unknown): unknown => Object(error).code;

function complete(status: BatchInstallStatus, install: TemplateInstall, options: OpenTabOptions) {
  const { templates, source = "template_center", onCompleted } = install;
  const nameOf = (code: string) => templates.find(({ templateCode }) => templateCode === code)?.templateName;
  for (const { templateCode: template_id, state, nodeId: dashboard_id } of status.items) {
    if (state !== "succeeded" || !dashboard_id) continue;
    trackTelemetryEvent("dashboard_template_installed", { template_id, dashboard_id, install_source: source });
  }
  void rereadInstalled();
  showOutcome(status, (code) => nameOf(code) ?? code);
  const [first] = status.items;
  // Only a batch of one opens its board; after several, the user stays where they are.
  if (status.total === 1 && first?.state === "succeeded" && first.nodeId) {
    const name = install.name || translate("analysis:installedBoard");
    openAnalysisBoard({ nodeId: first.nodeId, url: first.url ?? "", name }, options);
  }
  onCompleted?.(status);
}

async function rereadInstalled(): Promise<void> {
  await Promise.all([rereadQueries(analysisQueryKeys.tree), rereadQueries(analysisQueryKeys.templates)]);
}

/**
 * With 1 succeeded and 1 failed, neither count is zero, so the warning names the failed templates
 * and stays for six seconds.
 */
function showOutcome({ items, succeeded, failed }: BatchInstallStatus, nameOf: (code: string) => string): void {
  if (failed === 0) {
    toast.success(translate("analysis:installationSuccessCount", { count: succeeded }));
  } else if (succeeded === 0) {
    toast.error(translate("analysis:installationFailedCount", { count: failed }));
  } else {
    const names = items.filter(({ state }) => state === "failed").map(({ templateCode }) => nameOf(templateCode));
    toast.warning({
      title: translate("analysis:installationPartialTitle", { succeeded, failed }),
      description: translate("analysis:installationPartialDescription", {
        names: names.join(translate("analysis:nameSeparator")),
      }),
      duration: PARTIAL_TOAST_MS,
    });
  }
}
