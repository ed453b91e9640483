import { useQuery } from "@tanstack/react-query";
import { raceWithTimeout } from "#shared/failures/raceWithTimeout.ts";
import { useTexts } from "../i18n/useTranslation.ts";
import { appShellTexts } from "../shell/appShellTexts.ts";
import { StoresCloseNote } from "../shell/companies/StoresCloseNote.tsx";
import { isAgentWorking } from "../shell/isAgentWorking.ts";

/** The page doesn't hear of every run, such as a scheduled one. */
const ASK_AGAIN_MS = 6_000;

/** What the restart for an update ends. */
export function RestartNotes() {
  const texts = useTexts(appShellTexts);
  const { data: isWorking } = useQuery({
    queryKey: ["agent-working"],
    queryFn: () => raceWithTimeout(isAgentWorking),
    refetchInterval: ASK_AGAIN_MS,
  });
  return (
    <>
      {isWorking && <strong className="mt-3 block font-medium">{texts("agentStops")}</strong>}
      <StoresCloseNote />
    </>
  );
}
