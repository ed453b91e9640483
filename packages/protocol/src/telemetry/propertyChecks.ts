/*
 * Gives the event tables short names for the property checks they share.
 */
import { nonEmptyText, nonNegativeInteger } from "../checkKit.ts";
import * as z from "../z.ts";

export const text = nonEmptyText;
export const optionalText = nonEmptyText.optional();
export const anyText = z.string();
export const count = nonNegativeInteger;
export const flag = z.boolean();
