/** Words that say nothing about what a text is about. */
const ENGLISH_FILLERS = new Set(
  `a about after all also am an and any are as at be been before but by can could did do does for from get give had has
   have he hello her here hi his how i if in into is it its just let like make me more my need no not now of on only or
   our out please remember she should show so some tell than thanks that the their them then there these they this those
   to up want was we were what when where which who why will with would you your`.split(/\s+/),
);
// Single characters only where they are hardly ever part of a word.
const CHINESE_FILLERS =
  /我们|你们|你好|记住|帮我|给我|请问|谢谢|什么|怎么样|怎么|如何|哪些|哪个|多少|是否|可以|需要|一下|一个|这个|那个|这些|那些|[的了吗呢吧啊我你是]/g;

const WORD = /(\p{Script=Han}+)|(?:(?!\p{Script=Han})[\p{L}\p{M}\p{N}])+/gu;

/**
 * What a text is found by: its telling words, each once. Chinese has no spaces, and a dictionary would split a brand's
 * name differently from one sentence to the next, so there every two neighbouring characters count as a word.
 */
export function searchTermsOf(text: string): string[] {
  const plain = text
    .normalize("NFKC")
    .toLowerCase()
    .replace(/['’](?:s|t|d|m|ll|re|ve)\b/g, "")
    .replace(CHINESE_FILLERS, " ");
  const terms = [...plain.matchAll(WORD)].flatMap(([word, chinese]) => (chinese ? pairsOf(chinese) : word));
  return [...new Set(terms)].filter((term) => !ENGLISH_FILLERS.has(term));
}

function pairsOf(run: string): string[] {
  const characters = [...run];
  return characters.length === 1 ? characters : characters.slice(1).map((second, index) => characters[index] + second);
}
