import { expect, test } from "vitest";
import { serializeDiagnostic } from "./serializeDiagnostic.ts";

test("a diagnostic keeps what JSON would lose, and names what it has met before", () => {
  const shared = { big: 1n, at: new Date(0), absent: undefined };
  const error = Object.assign(new TypeError("broken"), { shared });
  const diagnostic = {
    list: [shared],
    get secret() {
      throw new Error("denied");
    },
  };
  expect(JSON.parse(serializeDiagnostic(Object.assign(error, { self: error }), diagnostic))).toEqual({
    diagnostic: {
      list: [{ big: "1", at: "1970-01-01T00:00:00.000Z", absent: { $type: "undefined" } }],
      secret: { $propertyReadError: "Error: denied" },
    },
    error: {
      name: "TypeError",
      message: "broken",
      stack: error.stack,
      shared: { $ref: "$.diagnostic.list[0]" },
      self: { $ref: "$.error" },
    },
  });
});
