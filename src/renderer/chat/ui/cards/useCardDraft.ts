import { z } from "@korvane/protocol";
import { useState } from "react";

const STORAGE_KEY = "korvane.card-drafts";
/** Older ones belong to cards that nobody has come back to. */
const MOST_DRAFTS = 50;

const StoredDrafts = z.array(z.tuple([z.string(), z.unknown()]));

/** What has been typed or chosen on a card, whose key begins with its session's id. It outlasts a look at another session, and a restart, until it is handed in. */
export function useCardDraft<Draft>(cardKey: string, schema: z.ZodType<Draft>, untouched: Draft) {
  const [draft, setDraft] = useState(() => {
    const stored = schema.safeParse(readDrafts().find(([key]) => key === cardKey)?.[1]);
    return stored.success ? stored.data : untouched;
  });
  return {
    draft,
    change(changed: Draft): void {
      setDraft(changed);
      store(cardKey, changed);
    },
    forget: () => store(cardKey),
  };
}

/** Of a session that was deleted. */
export function forgetCardDrafts(sessionId: string): void {
  storeAll(readDrafts().filter(([key]) => !key.startsWith(`${sessionId}:`)));
}

function readDrafts(): z.infer<typeof StoredDrafts> {
  try {
    return StoredDrafts.parse(JSON.parse(localStorage.getItem(STORAGE_KEY) ?? "[]"));
  } catch {
    // The next change replaces a record that can't be read.
    return [];
  }
}

function store(cardKey: string, draft?: unknown): void {
  const others = readDrafts().filter(([key]) => key !== cardKey);
  storeAll(draft === undefined ? others : [...others, [cardKey, draft]]);
}

function storeAll(drafts: z.infer<typeof StoredDrafts>): void {
  try {
    localStorage.setItem(STORAGE_KEY, JSON.stringify(drafts.slice(-MOST_DRAFTS)));
  } catch (error) {
    console.warn("[chat-cards] a card's draft can't be stored", error);
  }
}
