import { BI_REQUIRED_CAPABILITIES, BiHandoffMessage, check } from "@korvane/protocol";

type BoardMessage<Type> = Extract<BiHandoffMessage, { type: Type }>;

/** Null unless the data is a valid message of that type. */
export function readBoardMessage<Type extends BiHandoffMessage["type"]>(type: Type, data: unknown) {
  const message = check(BiHandoffMessage, data);
  const isWanted = (value: BiHandoffMessage): value is BoardMessage<Type> => value.type === type;
  return message.ok && isWanted(message.value) ? message.value : null;
}

/** The registration id of a board that can do all that a handoff needs, else null. */
export function capableRegistrationOf(answer: BoardMessage<"KORVANE_BI_CAPABILITIES">): string | null {
  const isCapable = BI_REQUIRED_CAPABILITIES.every((capability) => answer.capabilities.includes(capability));
  return (isCapable && answer.registrationId) || null;
}
