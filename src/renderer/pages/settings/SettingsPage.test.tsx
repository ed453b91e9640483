/*
 * Tests the settings page as a user meets it: which section is shown, which views are counted, and
 * how the notification switch stores a change. The fixture renders the page, shows it again with
 * other props and stands in for the system bridge.
 */
import { screen } from "@testing-library/react";
import { userEvent } from "@testing-library/user-event";
import { expect, test } from "vitest";
import { settle, showSettings } from "./settingsPage.fixture.tsx";

/**
 * The level 1 heading belongs to the navigation, so the first of level 2 is the shown section's.
 */
const heading = () => screen.getAllByRole("heading", { level: 2 })[0]?.textContent;
const goTo = (section: string) => userEvent.click(screen.getByRole("button", { name: section }));

test("only a new wish from outside moves the page, and each section that comes into view is counted once", async () => {
  const page = await showSettings();
  await goTo("Notifications");
  // The page began with "general", so this is no new wish, and the user's own choice stays.
  await page.show({ section: "general" });
  expect(heading()).toBe("Notifications");

  // While inactive the new section isn't counted; it is once the page becomes active, which gives
  // the single "usage" below.
  await page.show({ section: "usage", isActive: false });
  await page.show({ section: "usage" });
  await goTo("Notifications");
  await page.show({ section: "no such section" });
  expect(heading()).toBe("General Settings");
  expect(page.events).toEqual(
    ["general", "notifications", "usage", "notifications", "general"].map((it) => `settings_section_view ${it}`),
  );
});

test("the chosen section is still shown when the page has been built anew", async () => {
  const page = await showSettings("usage");
  await goTo("Notifications");
  await page.buildAnew();
  expect(heading()).toBe("Notifications");
});

test("the notification switch takes one change at a time, and goes back when it can't be stored", async () => {
  // The read fails, so the switch starts as off and can still be used.
  const { bridge } = await showSettings("notifications", undefined, (page) =>
    page.bridge("getEnabled").mockRejectedValue(new Error("No answer")),
  );
  const toggle = screen.getByRole("switch", { name: "System message notifications" });
  // Held open so that the second click falls into the time of storing.
  const storing = Promise.withResolvers<boolean>();
  bridge("setEnabled").mockReturnValue(storing.promise);
  await userEvent.click(toggle);
  expect(toggle).toBeChecked();
  await userEvent.click(toggle);
  expect(bridge("setEnabled").mock.calls).toEqual([[true]]);

  storing.reject(new Error("Disk full"));
  await settle();
  expect(toggle).not.toBeChecked();
  expect(toggle).toBeEnabled();
});
