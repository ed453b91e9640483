import { nonBlankText, strictRecord, taggedBy } from "../checkKit.ts";
import * as z from "../z.ts";
import { NewBiDashboardReference } from "./boardReference.ts";
import { BoardUrl } from "./boardSnapshot.ts";

export const BI_HANDOFF_VERSION = 2;
export const BI_REQUIRED_CAPABILITIES = ["card-v2", "board-snapshot", "data-readiness"] as const;

export const BiHandoffMessageType = z.enum([
  "KORVANE_BI_REQUEST_CAPABILITIES",
  "KORVANE_BI_CAPABILITIES",
  "KORVANE_BI_REQUEST_BOARD_CARD",
  "KORVANE_BI_BOARD_CARD_RESULT",
  "KORVANE_BI_OPEN_CHAT",
  "KORVANE_ADMIN_OPEN_CHAT",
  "KORVANE_BI_CARD_HANDOFF_RESULT",
  "KORVANE_BI_REGISTER_BOARD",
]);
export type BiHandoffMessageType = z.infer<typeof BiHandoffMessageType>;

export const BiHandoffFailure = z.enum([
  "not_ready",
  "unsupported",
  "invalid_card",
  "stale_board",
  "timeout",
  "unavailable",
]);
export type BiHandoffFailure = z.infer<typeof BiHandoffFailure>;

const handoff = <Type extends BiHandoffMessageType, Fields extends z.ZodRawShape>(type: Type, fields: Fields) =>
  strictRecord({ type: z.literal(type), version: z.literal(BI_HANDOFF_VERSION), requestId: nonBlankText, ...fields });

const board = { boardUrl: BoardUrl, registrationId: nonBlankText.optional() };
const registeredBoard = { boardUrl: BoardUrl, registrationId: nonBlankText };
const card = { registrationId: nonBlankText, biDashboard: NewBiDashboardReference };

/** The window messages by which a card moves from an embedded board to the desktop page. */
export const BiHandoffMessage = taggedBy("type", [
  handoff("KORVANE_BI_REQUEST_CAPABILITIES", board),
  handoff("KORVANE_BI_CAPABILITIES", { ...board, capabilities: z.array(z.enum(BI_REQUIRED_CAPABILITIES)).max(3) }),
  handoff("KORVANE_BI_REQUEST_BOARD_CARD", registeredBoard),
  taggedBy("ok", [
    handoff("KORVANE_BI_BOARD_CARD_RESULT", { ok: z.literal(true), ...card }),
    handoff("KORVANE_BI_BOARD_CARD_RESULT", { ok: z.literal(false), code: BiHandoffFailure }),
  ]),
  handoff("KORVANE_BI_OPEN_CHAT", card),
  handoff("KORVANE_ADMIN_OPEN_CHAT", card),
  handoff("KORVANE_BI_CARD_HANDOFF_RESULT", { ok: z.boolean(), code: BiHandoffFailure.optional() }),
  handoff("KORVANE_BI_REGISTER_BOARD", registeredBoard),
]);
export type BiHandoffMessage = z.infer<typeof BiHandoffMessage>;
