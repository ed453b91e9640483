import type { ContextServices } from "../../ground/context/ContextServices.ts";
import type { Boards } from "./Boards.ts";
import { boardRefusal, refuseIfUnloaded } from "./boardRefusal.ts";
import { headingOf } from "./headingOf.ts";

/** The board that a pasted link names: one of our own, else one that a member of the company has published. */
export async function readSharedBoard(
  { context, life, store }: ContextServices,
  boards: Boards,
  { fileName, sourceOwnerUserId: owner = context.accountId }: { fileName: string; sourceOwnerUserId?: string },
): Promise<{ name: string; markdown: string }> {
  if (!isOnePathStep(owner) || !isOnePathStep(fileName)) {
    throw boardRefusal(store, "BOARD_INSTALL_INVALID_REQUEST", "boards.notABoardLink");
  }
  const own = owner === context.accountId && boards.tree.all().find(({ content }) => content?.fileName === fileName);
  if (own) return { name: own.name, markdown: boards.read(own.id).markdown };

  const markdown = await boards.published.get(owner, fileName);
  refuseIfUnloaded(life);
  if (!markdown) throw boardRefusal(store, "NOT_FOUND", "boards.sharedBoardMissing");
  // The pages make a name of their own from a name that is just the file's.
  return { name: headingOf(markdown) ?? fileName, markdown };
}

const isOnePathStep = (name: string) => !/^\.+$|[/\\\p{Cc}\p{Cs}]/u.test(name);
