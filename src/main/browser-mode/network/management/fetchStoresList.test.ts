import { expect, test } from "vitest";
import { startTestManagement } from "./management.fixture.ts";

const SHOPS = "/browser/v1/browser-management/shops";

test("the list reads each store under the names that the service may use, and tells a refusal", async () => {
  const { management, services } = await startTestManagement();
  const envs = [
    7,
    { id: "e1", launchable: false },
    { id: "e2", launchable: true, envName: "ebay", concurrencyLimit: 3 },
  ];
  const shops = [
    { shopName: "No id" },
    { id: " s1 ", storeName: " ", maskedAccount: " ", account: "annabelle", envs, proxy: { city: "Ulm", host: "h" } },
    { shopId: "s2", name: "Two", username: "four", envs: [{ launchable: "false", activeSessionCount: "2" }] },
  ];
  services.addFault({ path: SHOPS, status: 200, body: { shops }, times: 1 });
  expect((await management.fetchStoresList()).stores).toMatchObject([
    {
      storeId: "s1",
      envId: "e2",
      storeName: "未命名店铺",
      platform: "ebay",
      location: "Ulm",
      ip: "h",
      maskedAccount: "an***le",
      concurrencyLimit: 3,
    },
    { storeId: "s2", envId: null, site: "", ip: null, maskedAccount: "four", launchable: true, activeSessionCount: 0 },
  ]);
  services.addFault({ path: SHOPS, status: 500 });
  await expect(management.fetchStoresList()).rejects.toThrow("browser-management shops list failed: 500");
});
