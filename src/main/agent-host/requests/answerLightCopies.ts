import { check, checked, LightCopyRequest, LightCopyResult } from "@korvane/protocol";
import type { Shell } from "@korvane/shell";
import type { AgentSupervisor } from "../process/AgentSupervisor.ts";

/** The agent can't read the pixels of a picture that is too large for its model. */
export function answerLightCopies(
  supervisor: Pick<AgentSupervisor, "send" | "onMessage">,
  { images }: Pick<Shell, "images">,
): () => void {
  return supervisor.onMessage(async (message) => {
    const request = check(LightCopyRequest, message);
    if (!request.ok) return;
    const { requestId, path, longestSide, mostBytes } = request.value.payload;
    const jpegBase64 = await images.lightCopy(path, longestSide, mostBytes);
    supervisor.send(
      checked(LightCopyResult, { event: "picture.light-copy-result", payload: { requestId, jpegBase64 } }),
    );
  });
}
