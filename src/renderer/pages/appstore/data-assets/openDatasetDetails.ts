import { openWorkspaceTarget } from "../../../workbench/open/openWorkspaceTarget.ts";

/** Opens the console's page about a dataset as a tab. */
export function openDatasetDetails(datasetUrn: string): void {
  // Most of an URN may stand in an address as it is.
  const urn = datasetUrn.replace(/[%&#+]/g, encodeURIComponent);
  const params = { url: `/data-assets?targetPath=/datasets/${urn}`, name: "指标详情" };
  const workspaceOrigin = {
    type: "business",
    appCode: "data-assets",
    fallbackName: "数据资产",
    fallbackIcon: null,
  } as const;
  openWorkspaceTarget({ kind: "erp", params, workspaceOrigin }, { reuse: "navigate" });
}
