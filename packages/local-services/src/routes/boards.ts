import { bytes, NO_CONTENT, Refusal } from "../http/answers.ts";
import { forMember, type MemberCall, type Service } from "../http/routing.ts";
import type { World } from "../World.ts";
import { readObject, removeObject, storeObject } from "./objectStorage.ts";

const MARKDOWN = "text/markdown; charset=utf-8";

/** A member publishes boards in their own name, and reads those of the whole company. */
export const boardService: Service = {
  name: "boards",
  host: "api",
  routes: {
    "PUT /boards/*/*": forMember(publish),
    "GET /boards/*/*": forMember(download),
    "DELETE /boards/*/*": forMember(withdraw),
  },
};

/** Owner and file as they stand in an address. */
export function readBoard(world: World, company: string, [owner = "", file = ""]: string[]): Buffer | undefined {
  return readObject(world, keyOf(company, owner, file));
}

function publish({ world, request, member, wildcards: [owner = "", file = ""] }: MemberCall) {
  requireOwner(member, owner);
  if (!file || request.bytes.length === 0) throw new Refusal(400, "BAD_REQUEST", "A board needs a name and a text.");
  storeObject(world, keyOf(member.company, owner, file), request.bytes, MARKDOWN);
  return NO_CONTENT;
}

function withdraw({ world, member, wildcards: [owner = "", file = ""] }: MemberCall) {
  requireOwner(member, owner);
  removeObject(world, keyOf(member.company, owner, file));
  return NO_CONTENT;
}

function requireOwner({ account }: MemberCall["member"], owner: string): void {
  if (owner !== account) throw new Refusal(403, "PERMISSION_DENIED", "Only its owner publishes or withdraws a board.");
}

function download({ world, member, wildcards }: MemberCall) {
  const board = readBoard(world, member.company, wildcards);
  if (!board) throw new Refusal(404, "NOT_FOUND", "No such board.");
  return bytes(board, MARKDOWN);
}

/** Without a slash in front, so that no path of the public object storage is such a key. */
const keyOf = (company: string, owner: string, file: string) => `board:${company}/${owner}/${file}`;
