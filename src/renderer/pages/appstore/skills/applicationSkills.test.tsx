/*
 * Tests the skills tab together with its sync against a scripted agent. The agent's list and its
 * sync status share one variable, so a reported success is also what makes the new skills appear.
 * The cases cover a sync that ends well, one that fails and is retried, and an application whose
 * skills can't be synced at all.
 */
import { fireEvent, screen, waitFor } from "@testing-library/react";
import { expect, test } from "vitest";
import { renderPage } from "../appStorePage.fixture.tsx";
import { makeApplicationDetail } from "../service/applicationDetail.fixture.ts";
import { ApplicationSkillsTab } from "./ApplicationSkillsTab.tsx";

const offered = (skillCode: string, sha256 = "new") => ({
  skillCode,
  sha256,
  skillName: "Review",
  category: "",
  description: "Finds orders",
});
const held = (skillCode: string, sha256: string, source = "AMAZON_VC") => ({
  name: skillCode,
  skillCode,
  sha256,
  source,
  description: "About it",
  skillPath: "/skills/a",
});

/** The agent starts with `before`, and has `after` once a sync has succeeded. */
function showSkills(skills: object[], before: object[], after: object[], outcomes: string[]) {
  // Read by `skill.list` and replaced by the status call, so the comparison after a sync sees
  // `after`.
  let current = before;
  const agent = {
    "skill.list": () => current,
    "skillSync.sync": () => ({ started: ["AMAZON_VC"] }),
    "skillSync.getStatus": () => {
      // Each poll uses up one outcome, so the length of the list sets how many polls a sync takes.
      const state = outcomes.shift();
      if (state === "success") current = after;
      // A success from long ago says nothing about this sync.
      if (state === "old success") return [{ source: "AMAZON_VC", state: "success", lastSuccessAt: 1 }];
      return [{ source: "AMAZON_VC", state, lastSuccessAt: Date.now() }];
    },
  };
  return renderPage(<ApplicationSkillsTab detail={makeApplicationDetail({ skills })} />, { services: {}, agent });
}

test("skills that differ are synced, and can be used once the agent has them", async () => {
  // The old success and "syncing" each cost a wait of one second before the third poll succeeds.
  // The switch thus comes after about two seconds, which is why the wait for it below is allowed
  // 5000 ms.
  const outcomes = ["old success", "syncing", "success"];
  const { events } = showSkills(
    [offered("a")],
    [held("a", "old")],
    [held("a", "new"), held("b", "x", "OTHER")],
    outcomes,
  );
  await screen.findByText("Skills updating");
  fireEvent.click(screen.getByText("Review"));
  expect(screen.getByRole("dialog").textContent).toContain("Finds orders");
  fireEvent.click(screen.getByRole("button", { name: "Close" }));
  await screen.findByRole("switch", undefined, { timeout: 5000 });
  expect(screen.queryByText("Skills updating")).toBeNull();
  expect(events.map(({ properties }) => properties)).toEqual([{ target: "app", source: "hash_mismatch" }]);
});

test("a failed sync says so, and a retry can end it well", async () => {
  const { events } = showSkills([offered("a")], [], [held("a", "new")], ["failed", "success"]);
  await screen.findByText("Skills update failed");
  expect(screen.queryByRole("switch")).toBeNull();
  fireEvent.click(screen.getByText("Retry"));
  await screen.findByRole("switch");
  expect(events.at(-1)?.properties).toEqual({ target: "app", source: "manual_retry" });
});

test("an application that names a skill twice asks for no sync", async () => {
  // Two entries with the code "a" leave one key in the comparison's map, and 1 < 2 makes the
  // application "invalid". That ends as a failure before any sync is asked for.
  const { bridge } = showSkills([offered("a"), offered("a", "other")], [], [], []);
  await screen.findByText("Skills update failed");
  await waitFor(() => expect(bridge("control").mock.calls.map(([{ action }]) => action)).not.toContain("sync"));
});
