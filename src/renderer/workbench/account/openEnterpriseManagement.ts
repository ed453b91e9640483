/*
 * Opens one fixed web admin page, without awaiting the result.
 */
import { openWebAdminPage } from "../../shell/web-admin/openWebAdminPage.ts";

export function openEnterpriseManagement(): void {
  void openWebAdminPage("/app/enterprise/my-apps");
}
