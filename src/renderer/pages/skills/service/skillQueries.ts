/*
 * Wraps the skills service in React Query hooks. The queries wait for the agent, and some for the
 * context as well, before they ask; the mutations record telemetry on success and then mark the
 * keys they touched as stale, which makes the mounted queries read again. Each hook names its
 * operation in `meta`, which goes with the query or mutation into the cache.
 */
import { PERSONAL_SOURCE } from "@korvane/protocol";
import { type QueryKey, useMutation, useQuery } from "@tanstack/react-query";
import { DEFERRED_OBSERVATION } from "../../../shell/operations/observeOperation.ts";
import { buildObservabilityMeta, queryClient } from "../../../shell/operations/queryClient.ts";
import { useAppState } from "../../../shell/state/useAppStateStore.ts";
import { trackTelemetryEvent } from "../../../telemetry/trackTelemetryEvent.ts";
import { skillQueryKeys } from "./skillQueryKeys.ts";
import { skillsService } from "./skillsService.ts";

const SKILLS_FRESH_MS = 60_000;
const STATUS_FRESH_MS = 5_000;
const ACCESS_POLL_MS = 1_000;
const MAX_DETAIL_RETRIES = 3;

/**
 * The same service with its reporting deferred: a failure here is left to the cache instead of
 * being reported by the call itself.
 */
const service = skillsService.withObservation(DEFERRED_OBSERVATION);
const queryMeta = (operation: keyof typeof service) => buildObservabilityMeta("skills", operation, "query");
const mutationMeta = (operation: keyof typeof service) => buildObservabilityMeta("skills", operation, "mutation");
const useAgentReady = () => useAppState(({ agentReady }) => agentReady);
/**
 * Stricter than `useAgentReady`: both flags must be set.
 */
const useContextReady = () => useAppState(({ agentReady, contextReady }) => agentReady && contextReady);

export function useSkillList() {
  return useQuery({
    queryKey: skillQueryKeys.list,
    // Wrapped in a function, because React Query would otherwise pass its own context object as
    // the scope.
    queryFn: () => service.listSkills(),
    staleTime: SKILLS_FRESH_MS,
    enabled: useContextReady(),
    meta: queryMeta("listSkills"),
  });
}

/** The scope is a source: an application's code, or "plugin:" and a plugin's name. */
export function useScopedSkillList(scope: string, { enabled }: { enabled: boolean }) {
  return useQuery({
    queryKey: skillQueryKeys.scopedList(scope),
    queryFn: () => service.listSkills(scope),
    staleTime: SKILLS_FRESH_MS,
    enabled: useContextReady() && enabled && scope.trim() !== "",
    meta: queryMeta("listSkills"),
  });
}

export function useSkillDetail(name: string, source: string | undefined) {
  return useQuery({
    queryKey: skillQueryKeys.detail(name, source),
    queryFn: () => service.getSkillDetail(name, source),
    staleTime: SKILLS_FRESH_MS,
    enabled: useAgentReady() && name.trim() !== "",
    // A skill that is gone doesn't come back by asking again.
    retry: (failures, error) => failures < MAX_DETAIL_RETRIES && Reflect.get(error, "code") !== "NOT_FOUND",
    meta: queryMeta("getSkillDetail"),
  });
}

export function useSkillSyncStatuses() {
  return useQuery({
    queryKey: skillQueryKeys.syncStatus,
    queryFn: () => service.getSkillSyncStatuses(),
    staleTime: STATUS_FRESH_MS,
    enabled: useAgentReady(),
    meta: queryMeta("getSkillSyncStatuses"),
  });
}

export function useEnterpriseSkillAccess() {
  return useQuery({
    queryKey: skillQueryKeys.enterpriseAccess,
    queryFn: () => service.getEnterpriseSkillAccess(),
    staleTime: STATUS_FRESH_MS,
    // Asks every second until the answer says "ready", also while there is no data yet, and then
    // stops polling.
    refetchInterval: ({ state }) => (state.data?.state === "ready" ? false : ACCESS_POLL_MS),
    enabled: useContextReady(),
    meta: queryMeta("getEnterpriseSkillAccess"),
  });
}

export function useSetSkillEnabled() {
  return useMutation({
    mutationFn: service.setSkillEnabled,
    onSuccess(_answer, { name, source, enabled }) {
      trackTelemetryEvent("skill_toggle_changed", { skill_id: name, skill_source: source, enabled_after: enabled });
      // Both detail keys are needed. The source stands before the name, so the key without a
      // source is no prefix of the key with one. The list key does reach the scoped lists, whose
      // keys begin with it.
      invalidate(skillQueryKeys.list, skillQueryKeys.detail(name), skillQueryKeys.detail(name, source));
    },
    meta: mutationMeta("setSkillEnabled"),
  });
}

export function useCopySkillAsPersonal() {
  return useMutation({
    mutationFn: service.copySkillAsPersonal,
    // `copy.name` is the name in the agent's answer, while `name` is that of the skill copied
    // from.
    onSuccess(copy, { name }) {
      trackTelemetryEvent("skill_personal_copied", { source_skill_id: name, new_skill_id: copy.name });
      // Not only the list: a deleted skill of the same name may have left its files in the cache.
      invalidate(skillQueryKeys.all);
    },
    meta: mutationMeta("copySkillAsPersonal"),
  });
}

export function useDeleteSkill() {
  return useMutation({
    mutationFn: service.deleteSkill,
    onSuccess(_answer, name) {
      trackTelemetryEvent("skill_personal_deleted", { skill_id: name, skill_source: PERSONAL_SOURCE });
      invalidate(skillQueryKeys.list);
      // Removed rather than invalidated, so nothing asks for a skill that is gone. Without `exact`
      // the key would work as a prefix: deleting a skill named "x" would also drop the details of
      // all skills from a source "x".
      queryClient.removeQueries({ queryKey: skillQueryKeys.detail(name), exact: true });
    },
    meta: mutationMeta("deleteSkill"),
  });
}

export function useRetryAllSkillSync() {
  return useMutation({
    mutationFn: () => service.retryAllSkillSync(),
    onSuccess: () => invalidate(skillQueryKeys.list, skillQueryKeys.syncStatus),
    meta: mutationMeta("retryAllSkillSync"),
  });
}

/**
 * Nothing waits for the rereads, so a mutation counts as done while the lists may still show old
 * data.
 */
function invalidate(...keys: QueryKey[]): void {
  for (const queryKey of keys) void queryClient.invalidateQueries({ queryKey });
}
