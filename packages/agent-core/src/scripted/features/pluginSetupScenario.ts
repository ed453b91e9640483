import { oneCall } from "../oneCall.ts";

export const pluginSetup = oneCall("plugin_setup", ({ skillId }) => ({ skill: skillId }));
