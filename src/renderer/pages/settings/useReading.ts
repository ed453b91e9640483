import { keepPreviousData, type QueryKey, useQuery } from "@tanstack/react-query";
import { queryClient } from "../../shell/operations/queryClient.ts";
import { useSessionScope } from "../../shell/state/sessionScope.ts";

export interface Reading<Value> {
  /** Stays while it is read again. */
  value: Value | undefined;
  status: "waiting" | "reading" | "failed" | "read";
  retry(): void;
  /** Puts what is known now in the place of what was read. */
  update(value: Value): void;
}

interface ReadingOptions {
  /** Until this is true, nothing is asked. */
  enabled?: boolean;
  /** Under a new key, the value of the last one stands until there is an answer. */
  keepsPrevious?: boolean;
}

/**
 * Reads a setting each time it is shown, once: a failure is told, and `retry` is the user's. What is answered
 * to an earlier key, or for another company, is dropped.
 */
export function useReading<Value>(
  key: QueryKey,
  read: () => Promise<Value>,
  { enabled = true, keepsPrevious = false }: ReadingOptions = {},
): Reading<Value> {
  const queryKey = ["settings", useSessionScope(), ...key];
  const { data, fetchStatus, status, refetch } = useQuery({
    queryKey,
    queryFn: read,
    enabled,
    placeholderData: keepsPrevious ? keepPreviousData : undefined,
    retry: false,
    gcTime: 0,
    refetchOnWindowFocus: false,
    refetchOnReconnect: false,
  });
  const settled = { pending: "waiting", error: "failed", success: "read" } as const;
  return {
    value: data,
    status: fetchStatus === "fetching" ? "reading" : settled[status],
    retry: () => void refetch(),
    update: (value) => void queryClient.setQueryData(queryKey, value),
  };
}
