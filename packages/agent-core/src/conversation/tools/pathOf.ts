import { homedir } from "node:os";
import { resolve } from "node:path";
import type { ToolScope } from "./Tool.ts";

/** As a shell takes it: "~" is the home folder. */
export const pathOf = ({ workspace }: ToolScope, given: string) =>
  resolve(workspace, given.replace(/^~(?=$|[\\/])/, homedir));
