import { useEffect, useState } from "react";
import { useInboxBadgeStore } from "../../shell/inbox/useInboxBadgeStore.ts";
import { InboxList } from "./InboxList.ts";

/** A list that is loaded while the page is open, and follows what the agent announces. */
export function useInboxList(): InboxList {
  const [list] = useState(() => new InboxList());
  useEffect(() => {
    void list.show();
    const stop = useInboxBadgeStore.subscribe((badge, before) => {
      const { filter, items } = list.store.getState();
      // With no row on show there is nothing to keep still, and "No messages" would be untrue.
      const takesNewAtOnce = badge.pendingCount > before.pendingCount && (filter.tab === "all" || items.length === 0);
      if (takesNewAtOnce || badge.mutationVersion !== before.mutationVersion) void list.reload();
    });
    return () => {
      stop();
      list.close();
    };
  }, [list]);
  return list;
}
