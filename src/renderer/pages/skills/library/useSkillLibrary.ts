/*
 * Gathers what the library page draws: the list query, the source tabs, and one group of items for
 * each real source. Records and sync state meet in a single memo, which turns records into skills,
 * adds the placeholders and works out the group's status. Apart from that, an effect reports the
 * user's skills to telemetry once.
 */
import { PERSONAL_SOURCE } from "@korvane/protocol";
import { useEffect, useMemo, useRef } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { trackTelemetryEvent } from "../../../telemetry/trackTelemetryEvent.ts";
import { toSkillItem } from "../model/SkillItem.ts";
import { ALL_SOURCES, buildSkillSourceTabs, type SkillSourceTab } from "../model/skillSources.ts";
import { useSkillSync } from "../model/useSkillSync.ts";
import { useSkillList } from "../service/skillQueries.ts";
import { resolveGroupSyncStatus, type SkillGroupSyncStatus } from "./resolveGroupSyncStatus.ts";
import { type SkillGridItem, withLiveSyncState } from "./SkillGridItem.ts";

export interface SkillGroup {
  tab: SkillSourceTab;
  items: SkillGridItem[];
  /** Without the placeholders. */
  skillCount: number;
  status: SkillGroupSyncStatus;
}

/** The personal and the built-in skills. Those of applications and plugins are shown on their own pages. */
export function useSkillLibrary() {
  const { t } = useTranslation("skills");
  const list = useSkillList();
  const sync = useSkillSync();
  const records = list.data;
  const tabs = useMemo(() => buildSkillSourceTabs(t), [t]);

  const groups = useMemo(() => {
    // The tab for all sources is a filter and has no skills of its own.
    const sources = tabs.filter(({ id }) => id !== ALL_SOURCES);
    return sources.map((tab): SkillGroup => {
      // Until the list has loaded, each group exists but holds no skills of its own. A record
      // whose source matches no tab lands in no group.
      const own = records?.filter(({ source }) => source === tab.id) ?? [];
      const skills = own.map((record) => toSkillItem(record, tabs, sync));
      const items = withLiveSyncState(skills, [tab], sync);
      return { tab, items, skillCount: skills.length, status: resolveGroupSyncStatus(tab.id, sync, t) };
    });
  }, [records, tabs, sync, t]);

  // A ref, since setting it needn't redraw anything. It keeps later refetches from sending the
  // report again while the component stays mounted.
  const isInventoryTold = useRef(false);
  useEffect(() => {
    if (!records || isInventoryTold.current) return;
    isInventoryTold.current = true;
    // A record without `enabled` counts as enabled below, as it does in `toSkillItem`.
    const personal = records.filter(({ source }) => source === PERSONAL_SOURCE);
    trackTelemetryEvent("skill_inventory_snapshot", {
      personal_skill_total: personal.length,
      personal_skill_enabled_count: personal.filter(({ enabled }) => enabled !== false).length,
    });
  }, [records]);

  return { list, tabs, groups };
}
