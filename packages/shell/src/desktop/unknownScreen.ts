import type { Screen } from "../api/desktop.ts";

export const unknownScreen: Screen = { cursor: () => null, displayAt: () => null };
