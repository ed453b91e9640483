/*
 * Draws one chat plugin as a card whose lower part depends on a single display status. The status
 * is worked out from the plugin's name and from whether the agent's list has arrived. A plugin
 * that isn't installed gets a connect button, other known states get a mark, and an unknown state
 * gets neither. Both the card and the button lead to the plugin's detail tab.
 */
import type { PluginRecord } from "@korvane/protocol";
import { ChatsCircleIcon } from "@phosphor-icons/react/ChatsCircle";
import { PlugsIcon } from "@phosphor-icons/react/Plugs";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { ImageWithFallback } from "../../../ui-kit/display/ImageWithFallback.tsx";
import { installPlugin, openPluginDetailTab } from "../../plugins/flows/pluginActions.ts";
import { type PluginDisplayStatus, resolvePluginDisplayStatus } from "../../plugins/service/pluginStatus.ts";
import { EntryCard, EntryGlyph } from "../EntryCard.tsx";
import { StateMark, type StateTone } from "../StateMark.tsx";

/** Those that the agent can set up. */
const CONNECTABLE_PLUGINS = ["lark", "feishu", "dingtalk"];

/**
 * "not-installed" is left out on purpose of the table's use: the card draws a button for it. The
 * `satisfies` clause checks the keys and tones but keeps the exact key set, which stateLabel takes
 * as its parameter type.
 */
const STATES = {
  installed: { key: "pluginConnected", tone: "success" },
  "coming-soon": { key: "pluginComingSoon", tone: "neutral" },
  "pending-auth": { key: "pluginAwaitingAuthorization", tone: "warning" },
  installing: { key: "pluginConnecting", tone: "info" },
  updating: { key: "pluginConnecting", tone: "info" },
  "install-failed": { key: "pluginFailed", tone: "error" },
  "update-failed": { key: "pluginFailed", tone: "error" },
  "update-available": { key: "pluginPendingUpdate", tone: "warning" },
} as const satisfies Partial<Record<PluginDisplayStatus, { key: string; tone: StateTone }>>;

interface PluginConnectionCardProps {
  plugin: PluginRecord;
  /** Until the agent has listed its plugins, nobody can say whether this one is connected. */
  isStateKnown: boolean;
}

export function PluginConnectionCard({ plugin, isStateKnown }: PluginConnectionCardProps) {
  const { t } = useTranslation("appstore");
  const { name, displayName, description, icon, state } = plugin;
  const status = statusOf(plugin, isStateKnown);
  const openDetails = () => openPluginDetailTab({ pluginId: name, title: displayName });

  function stateLabel(known: keyof typeof STATES): string {
    // Only these two names have a text of their own, with keys ending in _lark and _dingtalk.
    // Feishu is connectable as well but uses the general text, so a new name here needs its
    // translation first.
    if (known === "pending-auth" && (name === "lark" || name === "dingtalk")) {
      return t(`pluginAwaitingAuthorization_${name}`);
    }
    return t(STATES[known].key);
  }

  // Opens the details first, so the tab is asked for whatever becomes of the installation. The
  // state handed over is the one this card was last rendered with.
  function connect() {
    openDetails();
    // Tells of its progress and its failure by itself.
    void installPlugin(name, state);
  }

  // Stands in when the icon isn't an absolute URL. Without a base, URL.canParse refuses a bare
  // path such as "icons/lark.png", and the image then gets null as its source.
  const glyph = (
    <EntryGlyph>
      <ChatsCircleIcon size={18} />
    </EntryGlyph>
  );
  return (
    <EntryCard
      data-plugin={name}
      icon={
        <ImageWithFallback
          src={URL.canParse(icon) ? icon : null}
          fallback={glyph}
          className="size-10 shrink-0 rounded-md object-cover"
        />
      }
      title={displayName}
      description={description}
      disabled={status === undefined || status === "coming-soon"}
      onOpen={openDetails}
    >
      {status === "not-installed" ? (
        <Button
          variant="outline"
          size="sm"
          aria-label={t("connectPlugin", { name: displayName })}
          className="relative"
          onClick={connect}
        >
          <PlugsIcon size={16} />
          {t("connect")}
        </Button>
      ) : (
        status && <StateMark tone={STATES[status].tone} label={stateLabel(status)} />
      )}
    </EntryCard>
  );
}

/**
 * Undefined means that nobody knows yet, which is different from not installed: the card is
 * disabled and shows no mark, so no connect button is offered too early.
 */
function statusOf(plugin: PluginRecord, isStateKnown: boolean): PluginDisplayStatus | undefined {
  // The name is checked before anything the agent says. A plugin called "teams" is coming soon
  // even if the agent lists it, and "wecom" is so even while the agent is away.
  if (!CONNECTABLE_PLUGINS.includes(plugin.name)) return "coming-soon";
  return isStateKnown ? resolvePluginDisplayStatus({ plugin }) : undefined;
}
