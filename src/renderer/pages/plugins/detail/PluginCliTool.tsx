/*
 * Renders a section with the command-line tool's name, version and description, or nothing when
 * all three are blank. Each value is trimmed once up front, so the checks further down treat a
 * string of spaces as absent.
 */
import type { PluginRecord } from "@korvane/protocol";
import { TerminalWindowIcon } from "@phosphor-icons/react/TerminalWindow";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { Section } from "./Section.tsx";

/** The command-line tool through which the agent reaches the platform. */
export function PluginCliTool({ plugin }: { plugin: PluginRecord }) {
  const { t } = useTranslation("plugins");
  // Only the name may be missing; the version and description must be strings.
  const name = plugin.cliName?.trim();
  const version = plugin.cliVersion.trim();
  const description = plugin.cliDescription.trim();
  // One value is enough to show the section: with only a version, the name falls back to the
  // display name followed by "CLI".
  if (!name && !version && !description) return null;
  return (
    <Section title={t("cliToolsSectionTitle")}>
      <div className="flex gap-3">
        <TerminalWindowIcon size={18} className="mt-px shrink-0 text-gray-500" />
        <div className="wrap-anywhere min-w-0">
          <p>
            <span className="font-medium">{name || `${plugin.displayName} CLI`}</span>
            {version && <span className="ml-2 text-muted-foreground text-xs">v{version}</span>}
          </p>
          {description && <p className="text-muted-foreground">{description}</p>}
        </div>
      </div>
    </Section>
  );
}
