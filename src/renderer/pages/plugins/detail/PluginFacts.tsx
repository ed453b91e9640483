/*
 * Lists the plugin's version, installation time, author and website. The version takes the most
 * specific form available: the step from old to new during an update, then the single known
 * version, then the status text. Time and website are left out when there is nothing to show.
 */
import type { PluginRecord, PluginUpdateResponse } from "@korvane/protocol";
import { ArrowSquareOutIcon } from "@phosphor-icons/react/ArrowSquareOut";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { openExternalLink } from "../../../shell/openExternalLink.ts";
import { Fact } from "../../../ui-kit/display/Fact.tsx";
import { isPluginInstalledLike, type PluginDisplayStatus } from "../service/pluginStatus.ts";
import { formatPluginDateTime } from "./formatPluginDateTime.ts";
import { STATUS_TEXTS } from "./PluginStatusBadge.tsx";
import { Section } from "./Section.tsx";

interface PluginFactsProps {
  plugin: PluginRecord;
  status: PluginDisplayStatus;
  /**
   * Empty when no source knows a version.
   */
  version: string;
  update: PluginUpdateResponse | undefined;
}

export function PluginFacts({ plugin, status, version, update }: PluginFactsProps) {
  const { t } = useTranslation("plugins");
  // A website without an http or https scheme is displayed as it stands, but opened with https put
  // in front.
  const { author, website, updateTime } = plugin;
  // "pending-auth" counts too, since a flow can show that status whatever the record says.
  const isInPlace = isPluginInstalledLike(plugin) || status === "pending-auth";
  // Becomes `false` when the plugin isn't in place and "" when it has no valid time; both hide the
  // fact.
  const installedAt = isInPlace && formatPluginDateTime(updateTime, { withSeconds: true });
  const isChanging = status === "update-available" || status === "updating";
  // The arrow needs both versions, as in "1.2.0 → 1.3.0". If the update check has given only one
  // of them, the plain version is shown instead.
  return (
    <Section title={t("infoSectionTitle")}>
      <dl className="flex flex-wrap gap-x-10 gap-y-4">
        <Fact name={t("versionLabel")}>
          {isChanging && update?.currentVersion && update.latestVersion ? (
            <>
              {update.currentVersion} →{" "}
              <span className={status === "updating" ? "text-info" : "text-warning"}>{update.latestVersion}</span>
            </>
          ) : (
            version || t(STATUS_TEXTS[status])
          )}
        </Fact>
        {installedAt && <Fact name={t("installedAtLabel")}>{installedAt}</Fact>}
        <Fact name={t("authorLabel")}>{author}</Fact>
        {website && (
          <Fact name={t("websiteLabel")}>
            <button
              type="button"
              className="focus-ring inline-flex cursor-pointer items-center gap-1 rounded-sm text-primary hover:underline"
              onClick={() => openExternalLink(/^https?:\/\//i.test(website) ? website : `https://${website}`)}
            >
              {website}
              <ArrowSquareOutIcon size={14} />
            </button>
          </Fact>
        )}
      </dl>
    </Section>
  );
}
