import type { BiBoardSnapshot } from "@korvane/protocol";
import { render, screen } from "@testing-library/react";
import { userEvent } from "@testing-library/user-event";
import { expect, test } from "vitest";
import { BiReferenceCard } from "./BiReferenceCard.tsx";

const board = { url: "https://bi.example/bi/ann/sales" };

async function previewOf(locatorType: "url" | "metricId", context: BiBoardSnapshot) {
  render(<BiReferenceCard card={{ placeholderId: "p", title: "Sales", locatorType, locator: "gmv", context }} />);
  await userEvent.click(screen.getByRole("button", { name: "Preview Sales" }));
  return (await screen.findByRole("dialog", { name: "Sales" })).textContent;
}

test("a board shows what each module held, and leaves the focus where it was", async () => {
  const module = (moduleId: string, values: { label: string; value: string; currency?: string }[]) =>
    ({ moduleId, title: moduleId, type: "kpi", snapshot: { status: "ready", summary: "", values } }) as const;
  const modules = [module("Revenue", [{ label: "Total", value: "12", currency: "USD" }]), module("Returns", [])];
  const captured = { capturedAt: "2026-01-01T12:00:00Z", dataRevision: 0, filterEntries: [], modules };
  const shown = await previewOf("url", { scope: "board", version: 1, board, ...captured });
  expect(shown).toMatch(
    /Entire dashboard · 2 modules.*No filters applied.*Total12Currency: USD.*No values were saved.*Data revision0$/,
  );
  expect(shown).not.toContain("Node ID");
  expect(screen.getByRole("button", { name: "Preview Sales" })).toHaveFocus();
});

test("a metric shows its id and its filter conditions only", async () => {
  const filters = { entries: [], clauses: [{ dimensionId: "site", operator: "in", values: ["US", 1] }] };
  const shown = await previewOf("metricId", { scope: "metric", version: 1, board, filters });
  expect(shown).toContain('Metric IDgmvApplied filtersFilter conditionssite in["US",1]');
  expect(shown).not.toMatch(/module|Snapshot captured|Data revision/);
});
