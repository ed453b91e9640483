/** Every endpoint lies under it, at "/v1/browser-management/". */
export function browserManagementBaseUrl(businessOrigin: string): string {
  return `${businessOrigin.replace(/\/+$/, "")}/browser`;
}

/** What is missing leaves its header out: it is the service that refuses. */
export function buildBrowserManagementHeaders(request: {
  accessToken: string | null;
  companyId: string | null;
  hasBody?: boolean;
}): Record<string, string> {
  return {
    "X-App-Code": "quorell",
    ...(request.hasBody && { "Content-Type": "application/json" }),
    ...(request.accessToken && { Authorization: `Bearer ${request.accessToken}` }),
    ...(request.companyId && { "X-Korvane-company-Id": request.companyId }),
  };
}
