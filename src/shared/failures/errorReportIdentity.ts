import { check, type ErrorReportIdentity, ErrorReportIdentityMessage } from "@korvane/protocol";

type ApplyIdentity = (identity: ErrorReportIdentity | null) => void;

/** Updates may come twice or late; only one that is newer than the last applied counts. */
export function followErrorReportIdentity(apply: ApplyIdentity) {
  let applied = -1;
  return ({ generation, identity }: Omit<ErrorReportIdentityMessage, "type">): void => {
    if (generation <= applied) return;
    applied = generation;
    apply(identity);
  };
}

/** For a helper process: takes every message of its parent and picks out the identity updates. */
export function createErrorReportIdentityListener(apply: ApplyIdentity): (data: unknown) => void {
  const follow = followErrorReportIdentity(apply);
  return (data) => {
    const message = check(ErrorReportIdentityMessage, data);
    if (message.ok) follow(message.value);
  };
}
