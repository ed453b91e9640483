import { useState } from "react";
import { fileNameFromPath } from "../../../files/fileNames.ts";
import type { ChatComposerProps } from "./ChatComposerProps.ts";
import type { SelectedProject } from "./withProjectBinding.ts";

/** The folder that the next message names: the host's, until the user picks one or the host's changes. */
export function useProjectBinding({ initialProject, onPickDirectory }: ChatComposerProps) {
  const [selectedProject, setSelectedProject] = useState<SelectedProject>();
  const given = initialProject === undefined ? undefined : JSON.stringify([initialProject?.path, initialProject?.name]);
  const [lastGiven, setLastGiven] = useState<string>();
  if (given !== lastGiven) {
    setLastGiven(given);
    const { path, name } = initialProject ?? {};
    if (given) setSelectedProject(path && name ? { path, name } : undefined);
  }

  async function pickProject(): Promise<void> {
    const path = await onPickDirectory?.();
    // The root of a drive has no last name.
    if (path) setSelectedProject({ path, name: fileNameFromPath(path) || path });
  }

  return { selectedProject, pickProject };
}
