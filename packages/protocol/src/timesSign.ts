/** Beside a digit, a single "*" within a word multiplies, as in "10*20*30cm", and emphasizes nothing. */
export const TIMES_SIGN = /(?<=\d)\*(?=[\p{L}\p{N}])|(?<=[\p{L}\p{N}])\*(?=\d)/gu;
