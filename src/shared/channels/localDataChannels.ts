import type { Request, Unsettled } from "./channelKinds.ts";

export interface LocalDataChannels {
  "plan-document:read": Request<Unsettled[], Unsettled>;
  "plan-document:write": Request<Unsettled[], Unsettled>;
  "chat:project-history:list": Request<Unsettled[], Unsettled>;
  "chat:project-history:record": Request<Unsettled[], Unsettled>;
  "chat:draft:load": Request<Unsettled[], Unsettled>;
  "chat:draft:save": Request<Unsettled[], Unsettled>;
  "chat:draft:clear": Request<Unsettled[], Unsettled>;
  "chat:draft:associate": Request<Unsettled[], Unsettled>;
  "chat:draft:list-pending": Request<Unsettled[], Unsettled>;
  "chat:draft:discard-pending": Request<Unsettled[], Unsettled>;
  "chat:draft:inspect-unreadable": Request<Unsettled[], Unsettled>;
  "chat:draft:backup-unreadable": Request<Unsettled[], Unsettled>;
  "chat:draft:list-unreadable-backups": Request<Unsettled[], Unsettled>;
  "chat:draft:read-unreadable-backup": Request<Unsettled[], Unsettled>;
  "chat:draft:delete-unreadable-backup": Request<Unsettled[], Unsettled>;
  "chat:draft:check-attachments": Request<Unsettled[], Unsettled>;
  "favorites:list": Request<Unsettled[], Unsettled>;
  "favorites:add": Request<Unsettled[], Unsettled>;
  "favorites:remove": Request<Unsettled[], Unsettled>;
  "favorites:is-favorite": Request<Unsettled[], Unsettled>;
  "workspace:load-session": Request<Unsettled[], Unsettled>;
  "workspace:save-session": Request<Unsettled[], Unsettled>;
}
