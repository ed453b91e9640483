/*
 * Holds the paging that list actions build on: params on the way in, a page of items on the way
 * out.
 */
import { nonBlankText, openRecord, positiveInteger, strictRecord } from "../checkKit.ts";
import * as z from "../z.ts";

/**
 * `{}` becomes page 1 of 20 items; a `pageSize` of 100 passes and 101 fails.
 */
export const ControlPaging = strictRecord({
  page: positiveInteger.default(1),
  pageSize: positiveInteger.max(100).default(20),
});
export type ControlPaging = z.infer<typeof ControlPaging>;

export const ControlListParams = ControlPaging.extend({
  keyword: nonBlankText.optional(),
  status: nonBlankText.optional(),
});
export type ControlListParams = z.infer<typeof ControlListParams>;

/** The answer of a list action; `total` counts the matches on all pages. */
export const pageOf = <Item extends z.ZodType>(item: Item) =>
  openRecord({ items: z.array(item), page: z.number(), pageSize: z.number(), total: z.number() });

/**
 * Written by hand beside `pageOf`, so a field added to one must be added to the other.
 */
export interface ControlPage<Item> {
  items: Item[];
  page: number;
  pageSize: number;
  total: number;
}
