import type { Request, Unsettled } from "./channelKinds.ts";

export interface FileChannels {
  "shell:open-file": Request<[path: string], string>;
  "shell:show-item": Request<[path: string]>;
  "shell:open-external": Request<[url: string]>;
  "dialog:pick-file": Request<[], string | null>;
  "dialog:pick-files": Request<[], string[]>;
  "dialog:pick-directory": Request<[], string | null>;
  "file:save-temp-image": Request<Unsettled[], Unsettled>;
  "file:list-project-files": Request<Unsettled[], Unsettled>;
  "file-preview:stat": Request<Unsettled[], Unsettled>;
  "file-preview:read-text": Request<Unsettled[], Unsettled>;
  "file-preview:read-csv-page": Request<Unsettled[], Unsettled>;
  "file-preview:read-ipynb": Request<[path: string], never>;
  "file-preview:list-directory": Request<Unsettled[], Unsettled>;
  "file-preview:copy-image": Request<Unsettled[], Unsettled>;
  "file-preview:save-as": Request<Unsettled[], Unsettled>;
}
