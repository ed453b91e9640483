/*
 * Takes the user's pick of a company from the click to the main process's answer. The request
 * store drives the question, while the shared switch store marks the switch itself. A pick goes
 * straight to the switch, or waits as "asking" when a store browser runs or the main process wants
 * a confirmation; confirming repeats the call with force. Success clears the request alone, as the
 * switch goes on until the new company is usable.
 */
import { check, openRecord, z } from "@korvane/protocol";
import { create } from "zustand";
import { assertNever } from "#shared/assertNever.ts";
import { translate } from "../../i18n/i18n.ts";
import { toast } from "../../ui-kit/feedback/toast.ts";
import { getAppState } from "../state/useAppStateStore.ts";
import { useCompanySwitchStore } from "../state/useCompanySwitchStore.ts";
import { isOnline } from "../useOnlineStatus.ts";

interface Pick {
  companyId: string;
  companyName: string | null;
}

/** The user's pick, from the click until the main process has answered for good. */
type SwitchRequest = { status: "none" } | ({ status: "requested" | "asking" | "confirmed" } & Pick);

/**
 * The status is any string, so that one unknown here does not invalidate the whole snapshot.
 */
const BrowserRuntimes = openRecord({ runtimes: z.array(openRecord({ status: z.string() })) });

export const useSwitchRequestStore = create<SwitchRequest>(() => ({ status: "none" }));

/**
 * Replaces the state instead of merging, or "none" would keep the company of the last pick.
 */
const setRequest = (request: SwitchRequest) => useSwitchRequestStore.setState(request, true);

/** Asks first when the switch would end running work. The app runtime shows that question. */
export async function requestCompanySwitch(companyId: string, companyName: string | null = null): Promise<void> {
  // Both stores count: after "switched" the request is "none" again, though the switch is still
  // under way.
  const isUnderWay = useCompanySwitchStore.getState().switchingTargetCompanyId !== null;
  const isBusy = isUnderWay || useSwitchRequestStore.getState().status !== "none";
  // The offline check comes last because it shows a toast; a repeated pick or the current company
  // is passed over in silence.
  if (isBusy || companyId === getAppState().session.companyId || refusesOffline()) return;

  const pick = { companyId, companyName };
  // Set before the await, so that a second click during the browser check finds the store busy.
  setRequest({ status: "requested", ...pick });
  if (await isStoreBrowserRunning()) setRequest({ status: "asking", ...pick });
  else await switchCompany(pick, false);
}

export async function confirmCompanySwitch(): Promise<void> {
  const request = useSwitchRequestStore.getState();
  // A second click finds "confirmed" here and does not start another switch.
  if (request.status !== "asking" || refusesOffline()) return;
  setRequest({ ...request, status: "confirmed" });
  await switchCompany(request, true);
}

export function cancelCompanySwitch(): void {
  // A switch already sent can't be withdrawn, so a cancel during "requested" or "confirmed" does
  // nothing.
  if (useSwitchRequestStore.getState().status !== "asking") return;
  setRequest({ status: "none" });
  useCompanySwitchStore.getState().finishSwitch();
}

async function switchCompany({ companyId, companyName }: Pick, force: boolean): Promise<void> {
  const { beginSwitch, finishSwitch } = useCompanySwitchStore.getState();
  beginSwitch(companyId);
  try {
    // Without force the key is absent, not false: the call gets just the companyId.
    const result = await window.authAPI.switchCompany({ companyId, ...(force && { force }) });
    switch (result.status) {
      case "switched":
        // The switch itself ends when the new company's access and agent have arrived.
        return setRequest({ status: "none" });
      case "noop":
        finishSwitch();
        return setRequest({ status: "none" });
      case "confirmation_required":
        finishSwitch();
        // The company comes from the answer, so a later confirm is for the one the main process
        // asked about. The switch mark is lifted while the user decides.
        return setRequest({ status: "asking", companyId: result.targetContext.companyId, companyName });
      case "failed":
      case "rolled_back":
        return fail(result.error.message);
      default:
        return assertNever(result);
    }
  } catch (error) {
    fail(error instanceof Error ? error.message : translate("unknownCompanySwitchError"));
  }
}

function fail(description: string): void {
  setRequest({ status: "none" });
  useCompanySwitchStore.getState().failSwitch(description);
  toast.error({ title: translate("switchCompanyFailed"), description });
}

function refusesOffline(): boolean {
  if (isOnline()) return false;
  toast.error({ title: translate("switchCompanyFailed"), description: translate("youAreOfflineReconnectAndTryAgain") });
  return true;
}

export async function isStoreBrowserRunning(): Promise<boolean> {
  // Without a snapshot there is nothing to warn of; the main process closes the browsers either way.
  const snapshot = check(BrowserRuntimes, await window.browserModeAPI.getSnapshot().catch(() => null));
  // A browser that is still launching counts too. A failed read gives null, which does not fit the
  // schema and so counts as none running.
  return snapshot.ok && snapshot.value.runtimes.some(({ status }) => status === "launching" || status === "running");
}
