/*
 * Holds the event shapes for skills, scheduled tasks, plugins, dashboards and the app store. Each
 * group is a plain object from event name to property checks, which the catalog merges into one
 * table, so an event name must be unique across all groups or a later one replaces it. Many
 * properties are literals: they accept a single value, and a new case in the interface has to be
 * added here before it can be reported.
 */
import { nonNegativeNumber } from "../checkKit.ts";
import * as z from "../z.ts";
import { count, flag, text } from "./propertyChecks.ts";

/**
 * The two totals of the snapshot are checked one by one; nothing compares the enabled count with
 * the total.
 */
export const skillEvents = {
  skill_toggle_changed: { skill_id: text, skill_source: text, enabled_after: flag },
  skill_search_submitted: { search_scope: text },
  skill_added_to_chat: { skill_id: text, skill_source: text },
  skill_personal_copied: { source_skill_id: text, new_skill_id: text },
  skill_personal_deleted: { skill_id: text, skill_source: text },
  skill_builtin_update_failed: { skill_id: text, skill_source: text },
  skill_inventory_snapshot: { personal_skill_total: count, personal_skill_enabled_count: count },
};

/**
 * The same five names as the types of `TaskSchedule`, but not derived from them, so a new type
 * there must be added here too.
 */
const scheduleType = z.enum(["daily", "weekly", "monthly", "interval", "manual"]);
/**
 * One object serves all three view events, so a property added here appears in each. The view
 * switched to is told by the event name; only the previous one is a property, and it may be
 * missing.
 */
const scheduleViewChange = {
  previous_view_type: z.enum(["calendar", "timeline", "task_card"]).optional(),
  change_source: z.enum(["default", "user_switch", "restore"]),
};

/**
 * The keep-awake event covers only a successful switch-on: `keep_awake_after` must be true, while
 * `keep_awake_before` may be either. A run needs its `execution_id` as well as the task's id.
 */
export const scheduleEvents = {
  scheduled_task_created_manually: { task_id: text, schedule_type: scheduleType },
  scheduled_task_status_changed: {
    task_id: text,
    operation_type: z.enum(["enable", "disable"]),
    status_after: z.enum(["enabled", "disabled"]),
  },
  scheduled_task_edited: { task_id: text, schedule_type_after: scheduleType },
  scheduled_task_deleted: { task_id: text },
  scheduled_task_detail_opened: { task_id: text },
  scheduled_task_run_now: { task_id: text, execution_id: text },
  scheduled_task_keep_awake_enabled: {
    keep_awake_before: flag,
    keep_awake_after: z.literal(true),
    entry_source: z.literal("schedule_header"),
    result: z.literal("success"),
  },
  scheduled_task_inventory_snapshot: { task_total: count, task_enabled_count: count, task_disabled_count: count },
  schedule_view_calendar: scheduleViewChange,
  schedule_view_timeline: scheduleViewChange,
  schedule_view_task_card: scheduleViewChange,
};

export const pluginEvents = {
  plugin_authorized: {
    plugin_id: text,
    plugin_name: text,
    plugin_type: text,
    authorization_method: z.enum(["install", "reauthorize"]),
  },
};

const analysisBoard = z.literal("analysis_board");

/**
 * The handoff durations accept fractions such as 12.5, which `count` would refuse. A dashboard
 * search passes only with `filter_count` 0, so a search with 1 filter is refused as a whole.
 */
export const boardEvents = {
  desktop_handoff_session_created: {
    duration_ms: nonNegativeNumber,
    result: z.enum(["success", "forbidden", "error"]),
  },
  desktop_handoff_iframe_loaded: { duration_ms: nonNegativeNumber },
  dashboard_opened: { dashboard_id: text, dashboard_type: z.enum(["published", "draft"]) },
  dashboard_search_submitted: {
    search_scope: z.literal("dashboard_tree"),
    filter_count: z.literal(0),
    result_count: count,
    has_result: flag,
  },
  dashboard_imported: {
    dashboard_id: text,
    import_source_type: z.literal("share_link"),
    import_mode: z.literal("new"),
  },
  dashboard_template_installed: {
    template_id: text,
    dashboard_id: text,
    install_source: z.enum(["overview", "template_center", "preview"]),
  },
  dashboard_added_to_chat: { dashboard_id: text, dashboard_source: analysisBoard },
  dashboard_summary_requested: { dashboard_id: text, dashboard_source: analysisBoard },
  dashboard_shared: {
    dashboard_id: text,
    dashboard_source: analysisBoard,
    share_channel: z.literal("copy_link"),
    share_scope: z.literal("link"),
  },
  dashboard_favorited: {
    dashboard_id: text,
    dashboard_source: analysisBoard,
    action: z.enum(["favorite", "unfavorite"]),
    entry_source: z.literal("board_menu"),
  },
  dashboard_deleted: {
    dashboard_id: text,
    dashboard_source: analysisBoard,
    delete_source: z.enum(["board_menu", "tree_menu"]),
  },
};

/**
 * Narrower than the `install_source` of `dashboard_template_installed`, which also accepts
 * "overview".
 */
const installSource = z.enum(["template_center", "preview"]);

/**
 * Start, success and fail of an install share the same three properties, so they can be compared;
 * a failure must also give its `code`.
 */
export const appStoreEvents = {
  appstore_list_view: {
    view: z.enum(["mine", "all"]),
    category_filter_count: count,
    connection_status_filter_count: count,
    has_search: flag,
  },
  appstore_app_open: { app_id: text },
  appstore_asset_install_start: { app_id: text, template_id: text, install_source: installSource },
  appstore_asset_install_success: { app_id: text, template_id: text, install_source: installSource },
  appstore_asset_install_fail: { app_id: text, template_id: text, install_source: installSource, code: text },
  appstore_refresh_trigger: { target: z.literal("app"), source: z.enum(["hash_mismatch", "manual_retry"]) },
  appstore_admin_console_open: { app_id: text },
  appstore_channel_error: { channel: z.enum(["http", "agent"]), code: text },
};
