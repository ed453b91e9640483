/*
 * Starts the application signed in and counts the log lines of successful routing refreshes after
 * a sign-in, a company switch and a restart, then checks which company each download was for.
 */
import { expect, test } from "vitest";
import { launchKorvane } from "./launchKorvane.ts";

test("the company's routing pack is taken after a sign-in, a company switch and a restart", async () => {
  const app = await launchKorvane({ signIn: true });
  const taken = () => app.log().filter(({ message }) => message.includes("[traffic-routing] refresh updated")).length;
  await expect.poll(taken, { timeout: 20_000 }).toBe(1);
  await app.page.call("authAPI.switchCompany", { companyId: "c2" });
  await expect.poll(taken, { timeout: 20_000 }).toBe(2);
  const again = await app.restart();
  // The count goes on from two, so the log read here spans both runs of the application.
  await expect.poll(taken, { timeout: 20_000 }).toBe(3);

  const downloads = app.services.calls({ path: "*/traffic-routing/pack" });
  expect(downloads.map(({ company }) => company)).toEqual(["c1", "c2", "c2"]);
  expect(app.log().filter(({ level, message }) => level === "warn" && message.includes("[traffic-"))).toEqual([]);
  expect(await again.page.call("browserModeAPI.getTrafficLog")).toEqual({ entries: [] });
});
