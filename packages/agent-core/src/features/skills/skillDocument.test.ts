import { expect, test } from "vitest";
import { descriptionOf, skillDocument, withName } from "./skillDocument.ts";

test.each([
  ["---\r\nname: a\r\ndescription: Plain: text\r\n---\r\nBody", "Plain: text"],
  ["\uFEFF---\ndescription: 'It''s here'\n---", "It's here"],
  ["---\ndescription: >-\n  Two\n  lines\nname: a\n---\n", "Two lines"],
  ["Text\n---\ndescription: below a rule\n---\n", ""],
  [skillDocument("a", 'One "line"\n---\nname: b', "Body"), 'One "line"\n---\nname: b'],
])("the description of %j is %j", (document, description) => {
  expect(descriptionOf(document)).toBe(description);
});

test("a new name changes nothing else", () => {
  expect(withName("---\nlicense: x\nname: old\n---\nname: kept\n", "$&")).toBe(
    '---\nname: "$&"\nlicense: x\n---\nname: kept\n',
  );
  expect(withName("# Bare\n", "new")).toBe('---\nname: "new"\n---\n# Bare\n');
});
