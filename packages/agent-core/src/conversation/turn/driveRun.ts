import { ModelError } from "../../ground/model/TurnModel.ts";
import type { Turn, TurnError } from "../../ground/store/Turn.ts";
import { askModel } from "./askModel.ts";
import { endTurn } from "./endTurn.ts";
import type { Run, RunChild } from "./Run.ts";
import { settleCalls } from "./settleCalls.ts";
import { takeUpSkills } from "./takeUpSkills.ts";
import { waitForUser } from "./waitings.ts";

/**
 * The loop: asks the model, runs its tools and asks again, until an answer holds no call or the user is needed.
 * Resolves with the turn when it has ended it.
 */
export async function driveRun(run: Run, runChild: RunChild): Promise<Turn | undefined> {
  try {
    run.modelSkills = takeUpSkills(run);
    do {
      const needed = await settleCalls(run, runChild);
      if (needed) return void waitForUser(run, needed);
      if (run.roundsLeft <= 0) throw tooManyRounds(run);
      await askModel(run);
      run.roundsDone += 1;
    } while (run.transcript.openCalls().length > 0);
    return endTurn(run, { status: "completed" });
  } catch (error) {
    // Whoever stopped the run has ended its turn.
    return run.signal.aborted ? undefined : endTurn(run, { status: "failed", error: turnErrorOf(run, error) });
  }
}

function tooManyRounds({ say }: Run): ModelError {
  return new ModelError(say("turn.tooManySteps"), {
    code: "TOO_MANY_ROUNDS",
    suggestion: say("turn.splitTask"),
  });
}

function turnErrorOf({ say, services }: Run, error: unknown): TurnError {
  if (error instanceof ModelError) {
    const { message, code, type, suggestion, retryable } = error;
    return { message: message.trim() || code, code, type, suggestion, retryable };
  }
  services.surroundings.reportDefect(error);
  const message = say("turn.failedUnexpectedly");
  return { message, code: "INTERNAL_ERROR", type: "internal_error", suggestion: null, retryable: true };
}
