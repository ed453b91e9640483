import { useAppState } from "../state/useAppStateStore.ts";

const MANAGING_ROLES = ["owner", "admin"];

/** Whether the user may manage the current company. */
export function useIsAdministrator(): boolean {
  return useAppState(({ access }) => access.context?.roles.some((role) => MANAGING_ROLES.includes(role)) ?? false);
}
