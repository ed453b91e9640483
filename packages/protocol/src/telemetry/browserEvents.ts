/*
 * Lists the browser events with the check of each property, as plain shapes that the event catalog
 * spreads in and turns into strict records when an event is parsed. Event and property names are
 * therefore part of what is sent, and renaming a key changes the data. Small shared checks at the
 * top keep the allowed values the same across events.
 */
import { positiveInteger } from "../checkKit.ts";
import * as z from "../z.ts";
import { anyText, count, flag, optionalText, text } from "./propertyChecks.ts";

const triggerSource = z.enum(["manual_click", "agent_auto_open"]);
const browserVariant = z.enum(["store", "direct"]);
/**
 * Each of these may be left out, but null and an empty string are refused. `store_id` stays
 * outside because some events require it and others don't.
 */
const storeDetails = { store_name: optionalText, platform: optionalText, site: optionalText };

// "brower" is how the analytics service knows these two events.
export const browserEvents = {
  brower_store_started: {
    store_id: text,
    ...storeDetails,
    env_id: text,
    session_id: text,
    launch_duration_ms: count,
    trigger_source: triggerSource,
  },
  browser_normal_opened: { launch_duration_ms: count, trigger_source: triggerSource },
  brower_channel_console_entered: { store_id: text, ...storeDetails },
  browser_sidebar_message_sent: {
    session_id: text,
    store_id: optionalText,
    ...storeDetails,
    has_attachment: flag,
    has_reference: flag,
    reference_types: z.array(anyText),
    input_length: count,
    page_ref_count: count,
  },
  browser_tabs_shared: { store_id: optionalText, ...storeDetails, page_ref_count: count },
  browser_ai_action_triggered: {
    tool_name: text,
    browser_variant: browserVariant,
    store_id: optionalText,
    ...storeDetails,
    duration_ms: count,
  },
  browser_ask_korvane_submitted: { store_id: optionalText, ...storeDetails, input_length: count },
  browser_translation_started: {
    browser_variant: browserVariant.optional(),
    store_id: optionalText,
    ...storeDetails,
    source_lang: text,
    target_lang: text,
    input_length: count,
  },
  browser_account_close: { account_alias: optionalText, platform: optionalText, session_duration: count.optional() },
  browser_launch_fail: { account_alias: optionalText, error_type: optionalText, status_before: optionalText },
  browser_usage_summary: {
    browser_variant: browserVariant,
    store_id: text,
    ...storeDetails,
    active_ms: positiveInteger,
    source: z.literal("browser_mode_extension"),
  },
};
