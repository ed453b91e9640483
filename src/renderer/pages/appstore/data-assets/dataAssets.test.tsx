/*
 * Checks the formatters directly and the data-assets tab as a whole, rendered on scripted
 * services. The tab tests start from one helper that mounts it and returns the mock behind the
 * dataset query. Through that mock they read which queries were sent and swap the answers midway.
 */
import { fireEvent, screen, waitFor } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { HttpError } from "../../../shell/http/apiErrors.ts";
import { workspaceTabs } from "../../../workbench/tabs/useWorkspaceTabsStore.ts";
import { renderPage } from "../appStorePage.fixture.tsx";
import { DataAssetsTab } from "./DataAssetsTab.tsx";
import { formatDatasetBytes, formatDatasetCount, formatDatasetTime } from "./formatDataset.ts";

test("sizes, counts and times read as the service has them", () => {
  // Units change at 1024, not 1000: 1023 stays in bytes, and 1536 / 1024 gives 1.50 KB. TB is the
  // largest unit, so 1024 to the fifth power reads 1024.00 TB.
  const sizes = [undefined, 0, 1023, 1536, 1_048_576, 1024 ** 5].map(formatDatasetBytes);
  expect(sizes).toEqual(["--", "0.00 B", "1023.00 B", "1.50 KB", "1.00 MB", "1024.00 TB"]);
  expect([null, 1234567].map(formatDatasetCount)).toEqual(["--", "1,234,567"]);
  // A text that is no time comes back unchanged, while an empty one counts as missing.
  const times = ["2025-01-09T08:00:00.000Z", "yesterday", ""].map(formatDatasetTime);
  expect(times).toEqual(["2025-01-09 08:00:00", "yesterday", "--"]);
});

const OVERVIEW = { datasetCount: 1, totalPhysicalBytes: 1536, totalRowCount: 50, incrementRowCount: 14 };
/**
 * The URN holds "&" and "#" for the address test. There is no increment record count, which is why
 * the button to click reads "0 次".
 */
const DATASET = {
  datasetUrn: "urn:a&b#c",
  datasetName: "Orders",
  businessCategoryName: "销售",
  relatedMetricCount: 3,
  updatedAt: "2025-06-02T08:00:00Z",
};

function showDatasets() {
  // With 20 rows a page, a total of 60 makes three pages, so there is a next page to go to. The
  // answer is the same for every query.
  const datasets = vi.fn((_query: Record<string, unknown>) => ({ data: [DATASET], totalNum: 60, currentPage: 1 }));
  // "ODD" is none of the statuses the panel knows, so finding it on screen proves the fallback to
  // the raw text.
  const loads = { data: [{ statAt: "x", incrementRowCount: 1, cumulativeRowCount: 2, status: "ODD" }], totalNum: 1 };
  const services = {
    "/overview/query": () => ({ ...OVERVIEW, incrementChangeRate: -3 }),
    "/categories": () => [{ code: "sales", name: "销售" }],
    "/datasets/query": datasets,
    "/increment-records/query": () => ({ ...loads, currentPage: 1 }),
  };
  renderPage(<DataAssetsTab appCode="AMAZON_ADS" />, { services });
  return datasets;
}

test("sorting and searching lead back to the first page, which replaces the rows only once it is there", async () => {
  const datasets = showDatasets();
  await screen.findByText("较上 14 天 -3%");
  await screen.findByText("Orders");
  // The match covers the whole request, so it also shows that an empty keyword and category are
  // left out.
  expect(datasets).toHaveBeenLastCalledWith({
    applicationCodes: ["AMAZON_ADS"],
    sortBy: "UPDATED_AT",
    sortOrder: "DESC",
    pageNo: 1,
    pageSize: 20,
  });
  // Queries go out after the event, and a search only after its 300 ms pause, so the last call has
  // to be waited for.
  const sorts = async (expected: object) =>
    waitFor(() => expect(datasets).toHaveBeenLastCalledWith(expect.objectContaining(expected)));

  fireEvent.click(screen.getByRole("button", { name: "Go to next page" }));
  // Deliberately not awaited: right after the click the rows of page 1 must still be there while
  // page 2 loads.
  screen.getByText("Orders");
  await sorts({ pageNo: 2 });
  fireEvent.click(screen.getByText("总大小"));
  // Sorting happens from page 2, so the page number 1 here is a real change and not the starting
  // value.
  await sorts({ pageNo: 1, sortBy: "PHYSICAL_BYTES", sortOrder: "DESC" });
  fireEvent.click(screen.getByText("总大小"));
  await sorts({ sortBy: "PHYSICAL_BYTES", sortOrder: "ASC" });
  fireEvent.change(screen.getByLabelText("搜索数据集"), { target: { value: "ord" } });
  await sorts({ keyword: "ord", pageNo: 1 });
});

test("a dataset shows its loads, and opens in the console under an address that its name can't change", async () => {
  showDatasets();
  fireEvent.click(await screen.findByText("0 次"));
  await screen.findByText("ODD");
  fireEvent.click(screen.getByText("详情"));
  // In the address "&" becomes %26 and "#" becomes %23. Left as they are, the first would start
  // another parameter and the second would cut off the rest as a fragment.
  expect(workspaceTabs().tabs.at(-1)).toMatchObject({
    title: "指标详情",
    payload: { url: "/data-assets?targetPath=/datasets/urn:a%26b%23c" },
  });
});

test("a page that fails can be tried again or left, and takes nothing else away", async () => {
  const datasets = showDatasets();
  await screen.findByText("Orders");
  // Only page 2 fails, so page 1 remains a place to return to.
  datasets.mockImplementation(({ pageNo }) => {
    if (pageNo === 2) throw new HttpError({ status: 403 });
    return { data: [DATASET], totalNum: 60, currentPage: 1 };
  });
  fireEvent.click(screen.getByRole("button", { name: "Go to next page" }));
  await screen.findByText("Unable to load assets");
  // These two are looked up without waiting: the summary and the search must still stand beside
  // the failure.
  screen.getByText("较上 14 天 -3%");
  screen.getByLabelText("搜索数据集");
  // This button exists only because the tab remembers the total of 60 when the failed page brings
  // none.
  fireEvent.click(screen.getByRole("button", { name: "Go to previous page" }));
  await screen.findByText("Orders");

  fireEvent.click(screen.getByRole("button", { name: "Go to next page" }));
  const retry = await screen.findByRole("button", { name: "Retry" });
  // Replaces the failing answer before the retry is clicked. The new name tells the retried page
  // from the rows of page 1.
  datasets.mockReturnValue({ data: [{ ...DATASET, datasetName: "Refunds" }], totalNum: 60, currentPage: 2 });
  fireEvent.click(retry);
  await screen.findByText("Refunds");
});
