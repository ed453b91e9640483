import { useEffect, useState } from "react";
import { useInboxBadgeStore } from "../../shell/inbox/useInboxBadgeStore.ts";
import { InboxList } from "./InboxList.ts";

/** A list that is loaded while the page is open, and follows what the agent announces. */
export function useInboxList(): InboxList {
  const [list] = useState(() => new InboxList());
  useEffect(() => {
    void list.show();
    const stop = useInboxBadgeStore.subscribe((badge, before) => {
      const haveNewCome = badge.pendingCount > before.pendingCount;
      if (haveNewCome || badge.mutationVersion !== before.mutationVersion) void list.reload();
    });
    return () => {
      stop();
      list.close();
    };
  }, [list]);
  return list;
}
