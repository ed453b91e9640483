import { mutationOptions, type QueryClient } from "@tanstack/react-query";
import { chatQueryKeys } from "./chatQueryKeys.ts";
import { patchSessionLists, type SessionListPatch } from "./patchSessionLists.ts";

interface Change {
  patch: SessionListPatch;
  /** The lists without this change. */
  before: ReturnType<QueryClient["getQueriesData"]>;
  settled: boolean;
}

/** In the order they were made. A settled one stays for as long as an earlier one may yet be taken back. */
const changesByCache = new WeakMap<QueryClient, Change[]>();
const lists = { queryKey: chatQueryKeys.sessionLists };

/** The lists show the change at once. If the agent refuses, it goes, and the changes made after it stay. */
export function createOptimisticSessionListMutation<Argument>(
  action: (argument: Argument) => Promise<void>,
  patchFor: (argument: Argument) => SessionListPatch,
) {
  return mutationOptions({
    mutationFn: (argument: Argument) => action(argument),
    async onMutate(argument, { client }) {
      await client.cancelQueries(lists);
      const change: Change = { patch: patchFor(argument), before: [], settled: false };
      changesOf(client).push(change);
      apply(client, change);
      return change;
    },
    onError(_error, _argument, change, { client }) {
      if (!change) return;
      for (const [key, list] of change.before) client.setQueryData(key, list);
      const changes = changesOf(client);
      const position = changes.indexOf(change);
      changes.splice(position, 1);
      for (const later of changes.slice(position)) apply(client, later);
    },
    onSettled(_result, _error, _argument, change, { client }) {
      if (change) change.settled = true;
      const changes = changesOf(client);
      while (changes[0]?.settled) changes.shift();
      // Lists fetched now would lack the changes that are still on their way; the last of those has them fetched.
      if (changes.length === 0) void client.invalidateQueries(lists);
    },
  });
}

/** Takes the copy anew each time, or a later refusal would bring an earlier one's change back. */
function apply(queryClient: QueryClient, change: Change): void {
  change.before = queryClient.getQueriesData(lists);
  patchSessionLists(queryClient, change.patch);
}

function changesOf(queryClient: QueryClient): Change[] {
  const changes = changesByCache.get(queryClient) ?? [];
  changesByCache.set(queryClient, changes);
  return changes;
}
