import { nonBlankText, oneOf, z } from "@korvane/protocol";

/** Some ids come as numbers. Here they are texts. */
export const id = oneOf([nonBlankText, z.int().transform(String)]);
/** Like `id`, for numbers of any size. */
export const longId = oneOf([nonBlankText, z.number().refine(Number.isInteger).transform(String)]);

/** Some counts come as text. */
export const countFrom = (minimum: number) =>
  oneOf([z.number(), nonBlankText.transform(Number)]).pipe(z.int().min(minimum));
export const count = countFrom(0);
