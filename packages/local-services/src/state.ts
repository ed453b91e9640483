import type { TrafficRoutingRule } from "@korvane/protocol";
import type { RuntimeSession, Store } from "./stores/storeRecords.ts";

/** Everything the services remember. Records are kept by id, so that a test can patch a single one. */
export interface State {
  port: number;
  tlsPort: number;
  keys: { control: string; signing: string; pluginPublisher?: string };
  /** `frozenAt` null means the machine's time; `offsetMs` is added to either. */
  clock: { frozenAt: number | null; offsetMs: number };
  counters: Record<string, number>;
  accessTokenSeconds: number;
  proxyTokenSeconds: number;
  /** Who continues on the sign-in page when the server plays the person. */
  visitor: Identity;
  people: Record<string, Person>;
  companies: Record<string, Company>;
  members: Record<string, Member>;
  /** What members may use up, by member. */
  creditAccounts: Record<string, CreditAccount>;
  /** What the App Store lists: by company, then by application code. */
  applications: Record<string, Record<string, Application>>;
  /** What is connected to those applications, by company. */
  applicationAccounts: Record<string, ApplicationAccount[]>;
  /** What the data service keeps, by company. */
  datasets: Record<string, Dataset[]>;
  /** What the scheduled tasks' page suggests, by company. */
  taskSuggestions: Record<string, TaskSuggestions>;
  stores: Record<string, Store>;
  runtimeSessions: Record<string, RuntimeSession>;
  loginSessions: Record<string, Identity & { expiresAt: number }>;
  logins: Record<string, Login>;
  handoffs: Record<string, Identity & { targetPath: string; expiresAt: number }>;
  /** By the value of the console's cookie. */
  consoleSessions: Record<string, Identity>;
  /** By the code that the authorization page has handed out. */
  mcpCodes: Record<string, Identity & { clientId: string; redirectUri: string; challenge: string; expiresAt: number }>;
  mcpTokens: Record<string, Identity & { expiresAt: number }>;
  /** By company. What no rule names goes through the point of presence. */
  routingRules: Record<string, Omit<TrafficRoutingRule, "id">[]>;
  /** What each company's rules were last published as. */
  routingPacks: Record<string, { version: number; generatedAt: string; sha256: string }>;
  notificationFeeds: Record<string, NotificationFeed>;
  /** The services' id of each piece of turn feedback, by the client's. */
  turnFeedbackIds: Record<string, string>;
  uploadTokens: Record<string, { expiresAt: number }>;
  objects: Record<string, { contentType: string }>;
  release: Release | null;
}

export interface Identity {
  account: string;
  company: string;
}

export interface Person {
  email: string;
  status: string;
}

export interface Company {
  name: string;
  status: string;
  businessApps: BusinessApp[];
}

export interface BusinessApp {
  code: string;
  name: string;
  resourceTree: MenuNode[];
}

export interface MenuNode {
  id: string;
  code: string;
  name: string;
  routingPath: string | null;
  children: MenuNode[];
}

export interface Application {
  appId: string;
  appType: string;
  appName: string;
  summary: string;
  description: string;
  introduction: string | null;
  /** The captions of the pictures. */
  introImages: string[];
  bizCategory: string;
  authProvider: "custom" | "composio" | null;
  toolkitSlug: string | null;
  userAppStatus: "authorized" | "pending_authorization" | "comingsoon" | "unactivated";
  tools: ApplicationTool[];
  skills: ApplicationSkill[];
  templates: ApplicationTemplate[];
}

export interface ApplicationAccount {
  accountId: string;
  appCode: string;
  accountCode: string;
  /** Of the seller, who may have several. */
  name: string;
  aliasName: string;
  marketplaceCode: string | null;
  authState: "authorized" | "unauthorized" | "connecting" | "pending_device_binding" | "failed" | "expired";
  campaigns?: Campaign[];
}

export interface Campaign {
  id: string;
  name: string;
  adType: string;
}

export interface Dataset {
  urn: string;
  appCode: string;
  name: string;
  category: string;
  updatedAt: string;
  bytes: number | null;
  metricCount: number;
  /** One a day, the last one now. */
  loadCount: number;
}

export interface ApplicationTool {
  toolCode: string;
  toolName: string;
  description: string;
  category: string | null;
  iconKey: string | null;
  operationType: "read" | "write";
  authorization: { status: "authorized" | "unauthorized" | "unknown"; resourceCode: string | null };
}

export interface ApplicationSkill {
  skillCode: string;
  skillName: string;
  description: string | null;
  category: string;
  sha256: string;
}

export interface ApplicationTemplate {
  templateCode: string;
  templateName: string;
  description: string | null;
  category: string;
  templateTag: string[];
  thumbnailUrl: string | null;
  status: string;
}

export interface TaskSuggestions {
  templates: { id: string; name: string; description: string | null; query: string }[];
  guidePrompts: { id: string; name: string; icon: string; query: string }[];
}

export interface Member extends Identity {
  displayName: string;
  avatarUrl: string | null;
  status: string;
  roles: string[];
  resourceCodes: string[];
}

export interface CreditAccount {
  quotaStatus: "DEFAULT_AVAILABLE" | "NORMAL" | "CAPPED" | "DISABLED";
  /** The company has used up all of its credits. */
  orgCapped: boolean;
  quota: number | null;
}

/** One sign-in on one device. Of its refresh tokens only the last works. */
export interface Login extends Identity {
  refreshTokens: string[];
}

export interface NotificationFeed {
  messages: Notification[];
  reads: { seq: number; messageIds: string[]; deviceId: string }[];
  latestSeq: number;
}

export interface Notification {
  id: string;
  seq: number;
  channel: string;
  title: string;
  summary: string;
  actionUrl: string | null;
  isRead: boolean;
  createdAt: string;
}

export interface Release {
  version: string;
  mandatory: boolean;
  date: string;
  file: { name: string; sha512: string; size: number };
}
