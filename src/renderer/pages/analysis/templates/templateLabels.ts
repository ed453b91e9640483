import type { BoardTemplate } from "@korvane/protocol";
import { toTitleCase } from "#shared/toTitleCase.ts";
import { translate } from "../../../i18n/i18n.ts";

/** Stands for a template without an application, or without a business domain. */
const OTHER = "Other";

export const applicationKeyOf = ({ appType }: BoardTemplate) => appType?.trim() || OTHER;
export const domainOf = ({ templateType }: BoardTemplate) => templateType?.trim() || OTHER;

interface ApplicationScope {
  appCode: string;
  appName?: string | null;
}

/** From an application's key to its name. An application that the member doesn't have goes by its code. */
export function createApplicationLabelLookup(scopes: readonly ApplicationScope[] = []): (key: string) => string {
  const names = new Map(scopes.map(({ appCode, appName }) => [appCode, appName]));
  return (key) => names.get(key) || (key === OTHER ? domainLabelOf(key) : toTitleCase(key.toLowerCase()));
}

/** The agent's own names are in the user's language already. */
export const domainLabelOf = (key: string) => (key === OTHER ? translate("appstore:other") : key);

/** By the card's place in its grid. */
export function cardTintOf(index: number) {
  return CARD_TINTS[index % CARD_TINTS.length];
}

const CARD_TINTS = [
  { picture: "bg-tag-blue", title: "text-tag-blue-strong", border: "border-tag-blue" },
  { picture: "bg-tag-pink", title: "text-tag-pink-strong", border: "border-tag-pink" },
  { picture: "bg-tag-amber", title: "text-tag-amber-strong", border: "border-tag-amber" },
  { picture: "bg-tag-orange", title: "text-tag-orange-strong", border: "border-tag-orange" },
];

const CHIP_COLOURS = [
  "bg-tag-blue text-tag-blue-strong",
  "bg-tag-green text-tag-green-strong",
  "bg-tag-purple text-tag-purple-strong",
  "bg-tag-amber text-tag-amber-strong",
  "bg-tag-pink text-tag-pink-strong",
  "bg-tag-cyan text-tag-cyan-strong",
];

/** Always the same for the same label. */
export function chipColourOf(label: string): string | undefined {
  let hash = 0;
  for (let index = 0; index < label.length; index++) hash = (Math.imul(hash, 31) + label.charCodeAt(index)) >>> 0;
  return CHIP_COLOURS[hash % CHIP_COLOURS.length];
}
