/*
 * Builds a valid application detail for tests by parsing it with the real record: `fields`
 * override the defaults, and a value that doesn't fit throws.
 */
import { ApplicationDetail } from "./applicationRecords.ts";

export const makeApplicationDetail = (fields: object = {}): ApplicationDetail =>
  ApplicationDetail.parse({
    appId: "1",
    appCode: "AMAZON_VC",
    appName: "Vendor Central",
    summary: "Orders",
    description: "",
    iconUrl: null,
    bizCategory: "erp",
    userAppStatus: "authorized",
    connection_status: "connected",
    toolCount: 0,
    skillCount: 0,
    templateCount: 0,
    tools: [],
    skills: [],
    templates: [],
    ...fields,
  });
