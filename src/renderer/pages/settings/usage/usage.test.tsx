/*
 * Drives the usage section of the settings page against a mocked fetch and reads the result off
 * the screen. Each test hands showUsage a function that answers by request path, so it decides
 * which card gets data, which fails and which waits. A promise that never settles keeps the cards
 * a test is not about from getting an answer. The last test also holds one answer back, to let it
 * arrive after a newer one.
 */
import { screen, within } from "@testing-library/react";
import { userEvent } from "@testing-library/user-event";
import { expect, test, vi } from "vitest";
import { settle, showSettings } from "../settingsPage.fixture.tsx";

const QUOTA = {
  quotaStatus: "NORMAL",
  orgCapped: false,
  periodUsage: 1200,
  quota: 5000,
  periodStart: "A",
  periodEnd: "Z",
};

interface RecordsQuery {
  startDate: string;
  endDate: string;
  currentPage: number;
}

type Answer = (path: string, body: RecordsQuery) => unknown;

/** `answer` gives the `data` of each answer; an error fails the request. */
async function showUsage(answer: Answer) {
  const sizes = { width: 600, height: 200, top: 0, left: 0, right: 600, bottom: 200, x: 0, y: 0, toJSON: () => ({}) };
  // Each element reports the same 600 by 200 box, so code that measures before it draws finds a
  // size other than zero.
  vi.spyOn(HTMLElement.prototype, "getBoundingClientRect").mockReturnValue(sizes);
  return showSettings("usage", undefined, ({ fetch }) =>
    fetch.mockImplementation(async (url, { body }) => {
      // A url ending in "/usage/quota" is answered as "quota". A request without a body is read as
      // {}, so its query fields are undefined.
      const data = await answer(url.split("/usage/")[1] ?? "", JSON.parse(String(body ?? "{}")));
      // The error has to be returned, not thrown: only then does it become a 500 response.
      return data instanceof Error ? new Response("", { status: 500 }) : Response.json({ data });
    }),
  );
}

const card = (name: string) => within(screen.getByRole("region", { name }));

// The last column is the progress bar's value: 1,200 of 5,000 is 24, and 6,000.5 of 5,000 stops at
// 100. CAPPED and DISABLED give 100 whatever was used. Where undefined stands, no bar may be drawn
// at all.
test.each([
  [{}, "1,200 / 5,000 Period: A ～ Z", 24],
  [{ quota: 0 }, "1,200 / 0 Period: A ～ Z", 0],
  [{ periodUsage: 6000.5 }, "6,000.5 / 5,000 Period: A ～ Z", 100],
  [{ quotaStatus: "CAPPED" }, "1,200 / 5,000 Period: A ～ Z You have reached the credit limit", 100],
  [{ quotaStatus: "DISABLED" }, "1,200 / 0 Period: A ～ Z Credits have been disabled by your admin.", 100],
  [
    { quotaStatus: "DEFAULT_AVAILABLE", quota: null, orgCapped: true },
    "My Usage 1,200 Period: A ～ Z Your organization has used all credits",
    undefined,
  ],
])("a quota with %j reads %j", async (fields, text, share) => {
  await showUsage((path) => (path === "quota" ? { ...QUOTA, ...fields } : new Promise(() => {})));
  const quota = card("Credit Quota");
  await quota.findByText(/^Period/);
  const paragraphs = [...document.querySelectorAll("[aria-labelledby] p")].map(({ textContent }) =>
    textContent?.trim(),
  );
  expect(paragraphs.join(" ")).toContain(text);
  expect(quota.queryByRole("progressbar")?.getAttribute("aria-valuenow")).toBe(share?.toString());
});

test("each card fails and tries again alone", async () => {
  let hasFailed = false;
  await showUsage((path) => {
    if (path === "quota") return QUOTA;
    if (path === "records") return { data: [], totalNum: 0 };
    // The first request that is neither for the quota nor for records fails and the next succeeds,
    // so "Credits" can appear only after Retry.
    if (hasFailed) return { items: [] };
    hasFailed = true;
    return new Error("Down");
  });
  expect(await card("Credit Quota").findByText("1,200")).toBeVisible();
  expect(await card("Usage Details").findByText("No usage records")).toBeVisible();
  await userEvent.click(await card("Usage Distribution").findByRole("button", { name: "Retry" }));
  expect(await card("Usage Distribution").findByText("Credits")).toBeVisible();
});

test("records are asked for once a range is complete, from its first page on, and a late answer is dropped", async () => {
  // Only Date is faked, so real timers go on running. Months count from 0, so this is noon on 20
  // June, and the first range asked for is 14 to 20 June.
  vi.useFakeTimers({ toFake: ["Date"], now: new Date(2025, 5, 20, 12) });
  const asked: string[] = [];
  const secondPage = Promise.withResolvers();
  await showUsage((path, { startDate, endDate, currentPage }) => {
    if (path !== "records") return new Promise(() => {});
    asked.push(`${startDate} ${endDate} ${currentPage}`);
    return currentPage > 1 ? secondPage.promise : { data: [{ occurredAt: `From ${startDate}` }], totalNum: 25 };
  });
  const details = card("Usage Details");
  expect(await details.findByRole("row", { name: "From 2025-06-14 – –" })).toBeVisible();
  expect(details.getByText("Total 25 items, 10 items/page")).toBeVisible();
  await userEvent.click(details.getByRole("button", { name: "Go to next page" }));

  await userEvent.click(details.getByRole("combobox", { name: "Usage Details" }));
  const [june] = await screen.findAllByRole("group", { name: "Calendar" });
  const pick = (day: string) =>
    userEvent.click(within(june as HTMLElement).getByText(day, { selector: ":not([data-outside])" }));
  await pick("10");
  // One end of the new range is not a range yet: still just the two requests for the old one.
  expect(asked).toHaveLength(2);
  await pick("12");
  expect(await details.findByText("From 2025-06-10")).toBeVisible();
  // Page two of the old range is answered only now, with the new range already on screen.
  secondPage.resolve({ data: [{ occurredAt: "Late" }], totalNum: 25 });
  await settle();
  expect(details.getAllByRole("row")).toHaveLength(2);
  expect(details.queryByText("Late")).toBeNull();
  expect(asked).toEqual(["2025-06-14 2025-06-20 1", "2025-06-14 2025-06-20 2", "2025-06-10 2025-06-12 1"]);
});
