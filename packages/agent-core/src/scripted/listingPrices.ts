/*
 * Defines a played marketplace tool that changes many prices in one operation, and the sample
 * listings to try it on. The tool shows each listing as a target for approval, then pauses and
 * gives each one its own outcome. Which listings are refused depends on fixed SKUs, and the
 * samples are numbered so that three of them are hit. Nothing is changed outside.
 */
import { nonBlankText, openRecord, z } from "@korvane/protocol";
import { toBeAllowed } from "../conversation/tools/leave.ts";
import { defineTool, previewItems } from "../conversation/tools/Tool.ts";
import type { TargetOutcome } from "../ground/store/ActionExecution.ts";
import { type InBothLanguages, inLanguageOf } from "./inBothLanguages.ts";

export const UPDATE_LISTING_PRICES = "dunmere:amazon-seller#updateListingPrices";

/**
 * Prices and quantities are texts, shown as they come and never calculated with.
 */
const PriceChange = openRecord({
  sku: nonBlankText,
  name: nonBlankText,
  oldPrice: nonBlankText,
  newPrice: nonBlankText,
  quantityPrices: z.array(openRecord({ from: nonBlankText, price: nonBlankText })).default([]),
});
type PriceChange = z.infer<typeof PriceChange>;

/** A played remote tool: one operation on many listings, of which the marketplace refuses some. */
export const listingPricesTool = (pauseMs: number) =>
  defineTool({
    name: UPDATE_LISTING_PRICES,
    description: "Changes the prices of several listings.",
    args: openRecord({ listings: z.array(PriceChange).min(1) }),
    // Only describes the operation and returns the work. The targets and the outcomes both follow
    // the order of the listings, so a place means the same listing in each.
    prepare({ listings }, scope) {
      const { run } = scope;
      const say = inLanguageOf(run);
      return {
        operation: toBeAllowed("useService", run, {
          title: say(`Change the prices of ${listings.length} listings`, `修改 ${listings.length} 个商品的价格`),
          targets: listings.map((listing, place) => targetOf(listing, place, say)),
        }),
        async work() {
          await run.services.surroundings.pause(pauseMs, run.signal);
          const targetOutcomes = listings.map(({ sku }) => outcomeOf(sku, say));
          // Pairs each listing with the outcome at its place and keeps those with a reason; an
          // empty array drops the others.
          const refused = listings.flatMap(({ sku }, place) => {
            const reason = targetOutcomes[place]?.failureReason;
            return reason ? { sku, reason } : [];
          });
          const changed = listings.length - refused.length;
          // One changed price is enough for success. The forty samples give 37 changed and 3
          // refused, and the tool fails only if all are refused.
          return { ok: changed > 0, data: { changed, refused }, targetOutcomes };
        },
      };
    },
  });

/** Forty listings, each a tenth cheaper. */
export function samplePriceChanges(say: InBothLanguages): PriceChange[] {
  // The names are split at commas, so none may contain one, and both languages need eight products
  // to keep the count at forty.
  const products = say(
    "Steel flask,Garden hose,Desk lamp,Lunch box,Yoga mat,Tea kettle,Door mat,Wall clock",
    "保温杯,花园水管,台灯,饭盒,瑜伽垫,烧水壶,门垫,挂钟",
  ).split(",");
  const colors = say("black,white,green,blue,red", "黑色,白色,绿色,蓝色,红色").split(",");
  const names = products.flatMap((product) =>
    colors.map((color) => say(`${product}, ${color}`, `${product}（${color}）`)),
  );
  return names.map((name, place) => {
    // The price rises by 1 with each place. The first listing costs 19.90 and drops to 17.91,
    // always with two decimals.
    const priceAt = (share: number) => ((19.9 + place) * share).toFixed(2);
    const quantityPrices = [
      { from: "10", price: priceAt(0.85) },
      { from: "50", price: priceAt(0.8) },
    ];
    // The SKUs run from SKU-1001 to SKU-1040. Places 1, 11, 21 and 31 have quantity prices, so
    // both kinds of preview appear.
    return {
      sku: `SKU-${1001 + place}`,
      name,
      oldPrice: priceAt(1),
      newPrice: priceAt(0.9),
      quantityPrices: place % 10 === 1 ? quantityPrices : [],
    };
  });
}

function targetOf({ sku, name, oldPrice, newPrice, quantityPrices }: PriceChange, place: number, say: InBothLanguages) {
  const change = previewItems([
    ["field", say("Field", "字段"), say("Price", "价格")],
    ["oldValue", say("Old value", "原值"), oldPrice],
    ["newValue", say("New value", "新值"), newPrice],
  ]);
  // One item holds all quantity prices as rows in its details, so its own value stays empty.
  const table = {
    itemKey: "quantityPrices",
    itemName: say("Quantity prices", "数量折扣价"),
    itemValue: "",
    itemValueDetails: quantityPrices.map(({ from, price }) =>
      previewItems([
        ["from", say("From quantity", "起订量"), from],
        ["price", say("Unit price", "单价"), price],
      ]),
    ),
  };
  // The table is added only if it has rows; a listing without quantity prices shows just the price
  // change.
  return {
    targetObj: { targetObjName: name, targetObjKey: sku, targetObjSort: place },
    targetItemList: quantityPrices.length > 0 ? [...change, table] : change,
  };
}

/**
 * Among the samples these SKUs are places 3, 17 and 32. The tests count on those places.
 */
function outcomeOf(sku: string, say: InBothLanguages): TargetOutcome {
  const failureReason = new Map([
    ["SKU-1004", say("The price is below the listing's minimum price.", "价格低于该商品的最低限价。")],
    ["SKU-1018", say("A running deal locks the price.", "商品正在参加促销，价格已锁定。")],
    ["SKU-1033", say("The listing is suppressed.", "该商品已被禁止显示。")],
  ]).get(sku);
  return failureReason ? { executionStatus: "failed", failureReason } : { executionStatus: "completed" };
}
