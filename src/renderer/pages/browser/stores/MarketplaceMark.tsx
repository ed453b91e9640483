import { cn } from "../../../ui-kit/cn.ts";

const AMBER = "bg-tag-amber text-tag-amber-strong";
const BLUE = "bg-tag-blue text-tag-blue-strong";
const ORANGE = "bg-tag-orange text-tag-orange-strong";

/** The first that fits the platform's name counts. */
const MARKETPLACES: [pattern: RegExp, name: string, letters: string, colors: string][] = [
  [/^amazon\s+advertising$/i, "Amazon Advertising", "Ad", AMBER],
  [/^amazon\s+ams$/i, "Amazon AMS", "Ms", AMBER],
  [/^amazon.*(\bsc\b|seller)/i, "Amazon SC", "Sc", AMBER],
  [/^amazon.*(\bvc\b|vendor)/i, "Amazon VC", "Vc", AMBER],
  [/^amazon/i, "Amazon", "Am", AMBER],
  [/^tiktok/i, "TikTok", "Tk", "bg-gray-800 text-white"],
  [/^wayfair/i, "Wayfair", "Wf", "bg-tag-purple text-tag-purple-strong"],
  [/^temu/i, "Temu", "Te", ORANGE],
  [/^home\s*depot/i, "Home Depot", "Hd", ORANGE],
  [/^walmart/i, "Walmart", "Wm", BLUE],
  [/^(commercehub|rithum)/i, "CommerceHub", "Ch", "bg-tag-cyan text-tag-cyan-strong"],
  [/^lowe'?s/i, "Lowe's", "Lo", BLUE],
  [/^shopify/i, "Shopify", "Sh", "bg-tag-green text-tag-green-strong"],
  [/^target/i, "Target", "Tg", "bg-tag-red text-tag-red-strong"],
];

/** Two letters on a colour. A platform that we don't know has none. */
export function MarketplaceMark({ platform }: { platform: string }) {
  const marketplace = MARKETPLACES.find(([pattern]) => pattern.test(platform));
  if (!marketplace) return null;
  const [, name, letters, colors] = marketplace;
  return (
    <span
      role="img"
      aria-label={name}
      className={cn("grid size-5 select-none place-items-center rounded-sm font-semibold text-2xs", colors)}
    >
      {letters}
    </span>
  );
}
