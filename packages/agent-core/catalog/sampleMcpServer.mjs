// A small MCP server over standard input and output, with the stock of a made-up shop. It needs nothing but Node.js.
import { createInterface } from "node:readline";

/**
 * The keys double as the enum of the tool's input, so a product added here is offered without
 * another change.
 */
const STOCK = new Map([
  ["FLASK-500", { units: 42, soldPerDay: 3 }],
  ["HOSE-20M", { units: 310, soldPerDay: 5 }],
]);

const CHECK_STOCK = {
  name: "check_stock",
  title: "Check stock",
  description: "Tells how many units of a product are in stock, and for how many days they last.",
  inputSchema: {
    type: "object",
    properties: { sku: { type: "string", enum: [...STOCK.keys()] } },
    required: ["sku"],
  },
};

const METHODS = new Map(
  Object.entries({
    initialize: () => ({
      protocolVersion: "2025-06-18",
      capabilities: { tools: {} },
      serverInfo: { name: "sample-shop", version: "1.0.0" },
    }),
    // An empty object still counts as a result, whereas undefined would be answered as an unknown
    // method.
    ping: () => ({}),
    "tools/list": () => ({ tools: [CHECK_STOCK] }),
    "tools/call": ({ name, arguments: args }) =>
      name === CHECK_STOCK.name ? checkStock(args?.sku) : failure(`There is no tool ${name}.`),
  }),
);

function checkStock(sku) {
  const stock = STOCK.get(sku);
  if (!stock) return failure(`There is no product ${sku}.`);
  // FLASK-500 gives floor(42 / 3) = 14 days and HOSE-20M gives 310 / 5 = 62.
  const structuredContent = { sku, units: stock.units, days: Math.floor(stock.units / stock.soldPerDay) };
  return { content: [{ type: "text", text: JSON.stringify(structuredContent) }], structuredContent };
}

/**
 * A failed tool call is still a normal result, marked with isError. Only a method that isn't in
 * METHODS becomes a JSON-RPC error.
 */
const failure = (text) => ({ isError: true, content: [{ type: "text", text }] });

for await (const line of createInterface({ input: process.stdin })) {
  const { id, method, params } = JSON.parse(line);
  // A message without an id is a notification, which JSON-RPC forbids answering.
  if (id === undefined) continue;
  const result = METHODS.get(method)?.(params);
  const outcome = result ? { result } : { error: { code: -32601, message: "Method not found" } };
  process.stdout.write(`${JSON.stringify({ jsonrpc: "2.0", id, ...outcome })}\n`);
}
