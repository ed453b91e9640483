import { type ChannelConfig, ChannelRecord, type CheckedControlParams, checked } from "@korvane/protocol";
import { omit } from "es-toolkit";
import { ControlRefusal } from "../../ground/control/ControlPlane.ts";
import { patched } from "../../ground/control/patched.ts";
import type { SecretBox } from "../../ground/store/SecretBox.ts";
import type { Sql } from "../../ground/store/Sql.ts";

interface ChannelRow {
  config: string;
  sealed_secret: string;
}

/** The bots of chat apps. A bot's secret is stored sealed and apart, so that no record can carry it. */
export class Channels {
  constructor(
    private readonly sql: Sql,
    private readonly secrets: SecretBox,
  ) {}

  create(channel: ChannelConfig): ChannelRecord {
    const [config, secret] =
      channel.kind === "telegram"
        ? [{ ...channel, telegram: omit(channel.telegram, ["botToken"]) }, channel.telegram.botToken]
        : [{ ...channel, feishu: omit(channel.feishu, ["appSecret"]) }, channel.feishu.appSecret];
    const row = [channel.id, JSON.stringify(config), this.secrets.seal(secret)];
    if (this.sql.run("INSERT OR IGNORE INTO channel VALUES (?, ?, ?)", ...row) === 0) {
      throw new ControlRefusal("INVALID_STATE", `There is already a channel ${channel.id}`);
    }
    return this.require(channel.id);
  }

  require(id: string): ChannelRecord {
    const row = this.sql.first<ChannelRow>("SELECT * FROM channel WHERE id = ?", id);
    if (!row) throw new ControlRefusal("NOT_FOUND", `Unknown channel: ${id}`);
    return this.#read(row);
  }

  /** Newest first. */
  all(): ChannelRecord[] {
    return this.sql.all<ChannelRow>("SELECT * FROM channel ORDER BY rowid DESC").map((row) => this.#read(row));
  }

  update({ id, name, enabled, telegram, feishu }: CheckedControlParams<"channel", "update">): ChannelRecord {
    const channel = patched(this.require(id), { name, enabled });
    if (channel.kind === "telegram" ? feishu : telegram) {
      throw new ControlRefusal("INVALID_PARAMS", `The channel ${id} is of the kind ${channel.kind}`);
    }
    const { botToken, ...telegramRules } = telegram ?? {};
    const { appSecret, ...feishuRules } = feishu ?? {};
    if (channel.kind === "telegram") channel.telegram = patched(channel.telegram, telegramRules);
    else channel.feishu = patched(channel.feishu, feishuRules);
    const secret = botToken ?? appSecret;
    this.sql.run(
      "UPDATE channel SET config = ?, sealed_secret = coalesce(?, sealed_secret) WHERE id = ?",
      JSON.stringify(omit(channel, ["connectionStatus"])),
      secret ? this.secrets.seal(secret) : null,
      id,
    );
    return this.require(id);
  }

  delete(id: string): void {
    this.require(id);
    this.sql.run("DELETE FROM channel WHERE id = ?", id);
  }

  /** Never "ready": no bot is contacted. "error" asks for the secret again, which another machine has sealed. */
  #read(row: ChannelRow): ChannelRecord {
    const config: { enabled: boolean } = JSON.parse(row.config);
    const whenEnabled = this.secrets.open(row.sealed_secret) === undefined ? "error" : "unknown";
    return checked(ChannelRecord, { ...config, connectionStatus: config.enabled ? whenEnabled : "disabled" });
  }
}
