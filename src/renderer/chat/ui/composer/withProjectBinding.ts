import type { ChatRequestData } from "@korvane/protocol";

export interface SelectedProject {
  path: string;
  name: string;
}

/** A copy of a message's data that names the folder in which the agent is to work. */
export function withProjectBinding(
  data: ChatRequestData | undefined,
  project?: SelectedProject | null,
): ChatRequestData {
  if (!project) return { ...data };
  const { path, name } = project;
  return { ...data, project: { projectId: path, projectName: name, projectPath: path, bindingMode: "explicit" } };
}
