/*
 * Holds the event shapes for the workbench itself: tabs, launch, settings, inbox, chat, feedback,
 * notifications and updates. They are plain objects without behaviour; the catalog spreads them
 * into one table, and a parsed event is checked against its shape as a strict record. An optional
 * property may be left out, a nullable one must be present even when it is null, and an unlisted
 * one makes the whole event fail.
 */
import { positiveInteger } from "../checkKit.ts";
import * as z from "../z.ts";
import { anyText, count, flag, optionalText, text } from "./propertyChecks.ts";

const tabSource = z.enum(["nav", "chat", "link", "deeplink", "restore", "system", "notification"]);

/**
 * Where a tab came from is required as `source` when it opens, but optional as `entry_source` when
 * it is viewed. `duration_ms` must be a whole number, so callers have to round a measured 12.5
 * first.
 */
export const tabEvents = {
  tab_open: { tab_type: text, tab_instance_id: text, source: tabSource, resource_type: optionalText },
  tab_view: {
    tab_type: text,
    tab_instance_id: text,
    view_reason: z.enum(["open_new", "open_existing", "switch"]),
    resource_type: optionalText,
    entry_source: tabSource.optional(),
  },
  tab_close: {
    tab_type: text,
    tab_instance_id: text,
    duration_ms: count,
    close_source: z.enum(["tab_button", "context_menu", "close_others", "system"]),
    was_active: flag,
    resource_type: optionalText,
  },
  workspace_origin_app_code_missing: { origin_type: text },
  workspace_origin_active_group_missing: { origin_type: text },
  workspace_origin_parent_missing: { origin_type: z.literal("child") },
};

/**
 * `launch_source` and `is_crash_relaunch` may be missing when they aren't known, but
 * `network_status` must always be given.
 */
export const launchEvents = {
  client_launch: {
    os: text,
    arch: text,
    launch_duration_ms: count,
    launch_source: z.enum(["cold", "relaunch", "auto_start"]).optional(),
    restore_tab_count: count,
    is_crash_relaunch: flag.optional(),
    network_status: z.enum(["online", "offline"]),
  },
};

/**
 * An empty shape means that the event's name says it all: sending any property with it is refused.
 */
export const settingsEvents = {
  settings_instructions_saved: {},
  settings_agent_memory_enabled: {},
  settings_agent_memory_disabled: {},
  settings_agent_memory_viewed: { memory_count: count },
  settings_agent_memory_deleted: { memory_id: text },
  settings_response_language_saved: { response_language: z.enum(["auto", "en", "zh"]) },
  settings_response_style_saved: { response_style: z.enum(["concise", "balance", "verbose"]) },
  settings_section_view: { section: z.enum(["general", "usage", "personalization", "data-transfer", "notifications"]) },
  logout_succeeded: { entry_source: z.literal("avatar_menu"), logout_result: z.literal("success") },
};

/**
 * A batch clear needs at least 1 message and at least 1 message type, so clearing an empty
 * selection can't be reported. Clearing all unread accepts 0 in its three counts, and nothing
 * checks that they add up. The literal `message_type` values tie each action event to its own kind
 * of message.
 */
export const inboxEvents = {
  inbox_search_or_filter_submitted: {
    operation_type: z.enum(["search", "filter"]),
    filter_type: z.enum(["keyword", "message_type", "time_range", "tab"]),
    filter_value_type: text,
  },
  inbox_intervention_actioned: {
    message_id: text,
    session_id: text,
    message_type: z.enum(["needs_authorization", "needs_intervention"]),
    action: z.enum(["snooze", "ignore", "open_session"]),
  },
  inbox_task_completion_opened: {
    message_id: text,
    session_id: text,
    message_type: z.literal("task_completed"),
    open_source: z.literal("view_session"),
  },
  inbox_alert_actioned: {
    message_id: text,
    session_id: text,
    message_type: z.literal("anomaly_alert"),
    action: z.enum(["analyze", "ignore", "open_session"]),
  },
  inbox_batch_cleared: {
    clear_scope: z.literal("selected"),
    message_count: positiveInteger,
    message_type_set: z.array(text).min(1),
    has_pending_items: flag,
  },
  inbox_unread_cleared: {
    clear_scope: z.literal("all_unread"),
    unread_before: count,
    unread_after: count,
    cleared_count: count,
  },
};

/**
 * A chat opened without a session sends `session_id: null`; leaving the key out fails, and so does
 * an empty string. The same holds for `task_id` and `task_stage` of a stopped task. The attachment
 * and reference lists of a sent message may be empty, unlike `message_type_set` in the inbox, and
 * aren't compared with their `has_` flags.
 */
export const chatEvents = {
  chat_module_opened: {
    session_id: text.nullable(),
    entry_source: z.enum(["new_session", "history", "notification", "deeplink"]),
    open_mode: z.enum(["new", "existing"]),
    restored_from_history: flag,
  },
  chat_message_sent: {
    session_id: text,
    message_id: text,
    has_attachment: flag,
    attachment_type_set: z.array(anyText),
    has_reference: flag,
    reference_type_set: z.array(anyText),
    send_source: z.enum(["composer", "retry", "quick_action"]),
  },
  chat_task_stopped: {
    session_id: text,
    task_id: text.nullable(),
    task_stage: text.nullable(),
    elapsed_ms: count,
    stop_source: z.literal("composer"),
  },
  chat_search_submitted: {
    search_scope: z.literal("session_history"),
    search_entry: z.literal("history_panel"),
    filter_count: count,
    result_count: count,
    has_result: flag,
  },
  chat_session_archived: { session_id: text, archive_source: z.literal("session_menu") },
  chat_session_deleted: { session_id: text, delete_source: z.literal("session_menu") },
};

/**
 * `source` is optional, but an empty string isn't a way to leave it out.
 */
export const feedbackEvents = {
  feedback_open: { source: optionalText },
  feedback_submit: {
    rating: z.enum(["satisfied", "neutral", "dissatisfied"]),
    has_screenshot: flag,
    result: z.enum(["success", "error"]),
  },
  feedback_cancel: {},
};

export const notificationEvents = {
  notification_open: {},
  notification_mark_read: { notification_id: text },
  notification_mark_all_read: {},
};

/**
 * The banner events need a non-empty `version`. The shown dialog may omit it or send an empty one,
 * and the dialog's action doesn't accept it at all. `updateSessionId` may be empty or missing
 * throughout. A failure is called "failed" on the banner but "error" in the dialog, so the two
 * variants can't be swapped.
 */
export const updateEvents = {
  update_banner_shown: {
    variant: z.enum(["available", "downloading", "downloaded", "failed"]),
    version: text,
    updateSessionId: anyText.optional(),
  },
  update_download_started: { version: text, updateSessionId: anyText.optional() },
  update_banner_action: {
    action: z.enum(["download", "install", "dismiss", "retry"]),
    version: text,
    updateSessionId: anyText.optional(),
  },
  update_dialog_shown: {
    variant: z.enum(["downloaded", "error"]),
    version: anyText.optional(),
    updateSessionId: anyText.optional(),
  },
  update_dialog_action: { action: z.enum(["install", "retry", "quit"]), updateSessionId: anyText.optional() },
};
