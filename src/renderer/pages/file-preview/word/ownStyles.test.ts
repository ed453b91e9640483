/*
 * Puts style sheets that name a remote address in various spellings through the filter, then one
 * with embedded data that has to come out unchanged but for its bullet.
 */
import { expect, test } from "vitest";
import { readableSymbols, withoutRemoteParts } from "./ownStyles.ts";

test.each([
  "a { color: #f00;background:url(https://evil.example/a) }",
  "a { background: URL( '//evil.example' ) }",
  '@import "https://evil.example"; a { --b: u\\72l(https://evil.example) }',
  '/*"*/ a { background: u\\72 l(https://evil.example) } /*"*/',
  "a { background: image-set('https://evil.example' 1x) }",
  'a { content: "\n; background: url(https://evil.example) }',
  'a { content: "\r; background: url(https://evil.example); quotes: "" }',
  "a { background: u\\rl(https://evil.example) }",
  "a { --b: curl(data:'a)b'); background: url(https://evil.example); --c: '' }",
])("a Word file's style calls nobody: %s", (css) => {
  // A `url(` may remain only with `data` right behind it. `\72` is looked for as well, since CSS
  // reads it as the letter r, so that `u\72l(` would be a `url(` again.
  expect(withoutRemoteParts(css)).not.toMatch(/url\((?!data)|image-set|@import|\\72/i);
});

test("what lies in the file stays, and a list has its bullets", () => {
  const css =
    '@font-face { src: url(data:font/ttf;base64,AAA=) } li::before { content: "\uF0B7\\9"; font-family: Symbol }';
  expect(readableSymbols(withoutRemoteParts(css))).toBe(css.replace("\uF0B7", "•"));
});
