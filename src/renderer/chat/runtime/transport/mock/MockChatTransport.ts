/*
 * Answers the chat transport's calls from memory. Sending a request starts a turn in a
 * MockSession, kept by session id, whose events go out to the listeners added through
 * `onChatEvent`; snapshots and details are read from that same object. The session list is a
 * separate array, which renaming, archiving and deleting change. Nothing here carries a change
 * from one to the other.
 */
import type { ChatEventMessage } from "@korvane/protocol";
import { ListenerSet } from "#shared/ListenerSet.ts";
import type { ChatTransport, TransportMember as Member } from "../ChatTransport.ts";
import type { SessionListItem } from "../normalizeListings.ts";
import { normalizeSessionDetail } from "../normalizeSessionDetail.ts";
import { MockSession } from "./MockSession.ts";
import { mockSessionList } from "./mockSessionList.ts";

const SPREADSHEET = "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet";

/** For a page without an agent: a canned list of sessions, and a timed demo reply to whatever is sent. */
export class MockChatTransport implements ChatTransport {
  readonly capabilities = { canSubscribe: true };
  private readonly listeners = new ListenerSet<[ChatEventMessage]>();
  private readonly played = new Map<string, MockSession>();
  /**
   * Replaced on a delete and changed in place by the other edits. A session started by
   * `sendRequest` isn't added to it.
   */
  private listed = mockSessionList();
  private sessionCount = 0;
  private turnCount = 0;

  sendRequest: Member<"sendRequest"> = (request) => {
    // The first request without a session id gets `mock_session_1`. The turn number is counted
    // across all sessions, so no two turns started here share one.
    const sessionId = request.sessionId ?? `mock_session_${++this.sessionCount}`;
    this.sessionOf(sessionId).start(request, ++this.turnCount);
  };

  sendCancel: Member<"sendCancel"> = ({ requestId, sessionId }) => {
    // Either id is enough: a matching session is stopped whatever it is running, and otherwise the
    // one running this request is.
    for (const [id, session] of this.played) if (id === sessionId || session.isRunning(requestId)) session.stop();
  };

  /**
   * Nothing to do, because events are emitted to all listeners without a subscription.
   */
  sendSubscribe = () => {};
  sendUnsubscribe = () => {};

  getHistory: Member<"getHistory"> = async ({ sessionId }) => ({
    type: "chat-history-result",
    sessionId,
    messages: [],
    hasMore: false,
  });

  getSnapshot: Member<"getSnapshot"> = async (sessionId) => this.sessionOf(sessionId).snapshot();

  /**
   * Cloned because later edits change the listed objects in place; without the copy they would
   * also alter lists already handed out. The paging, keyword and archive parameters are ignored.
   */
  getSessionList: Member<"getSessionList"> = async () => ({ sessions: structuredClone(this.listed), hasMore: false });

  /**
   * Goes through the same normalizing as the agent's answers, so the page gets the same shape from
   * both transports.
   */
  getSessionDetail: Member<"getSessionDetail"> = async (sessionId) =>
    normalizeSessionDetail(this.sessionOf(sessionId).detail());

  getSessionRecommendation: Member<"getSessionRecommendation"> = async (sessionId) => ({
    sessionId,
    latestTurnId: null,
    recommendations: [],
  });

  getSessionContextStrip: Member<"getSessionContextStrip"> = async () => ({
    artifacts: [
      { artifactId: "art-1", ...file("design-report.pdf", "application/pdf") },
      { artifactId: "art-2", ...file("quarterly-data.xlsx", SPREADSHEET) },
      { artifactId: "art-3", ...file("analysis-report.md", "text/markdown") },
    ],
    inputFiles: [
      { inputFileId: "in-1", ...file("project-proposal.pdf", "application/pdf") },
      { inputFileId: "in-2", ...file("design-concepts.png", "image/png") },
      { inputFileId: "in-3", ...file("budget-analysis.xlsx", SPREADSHEET) },
    ],
  });

  getSkillList: Member<"getSkillList"> = async () => [];

  updateSessionTitle = async (sessionId: string, title: string) => this.change(sessionId, { title: title.trim() });
  archiveSession = async (sessionId: string) => this.change(sessionId, { archived: true });
  unarchiveSession = async (sessionId: string) => this.change(sessionId, { archived: false });
  deleteSession = async (sessionId: string) => {
    // Only the listing goes. A played session stays in `played`, so its snapshot can still be
    // read.
    this.listed = this.listed.filter((session) => session.sessionId !== sessionId);
  };

  submitFeedback = async () => {};
  resolvePlanReview = async () => {};

  onChatEvent: Member<"onChatEvent"> = (listener) => this.listeners.add(listener);
  /**
   * Nothing is ever reported here, but callers still get a function to call when they stop
   * listening.
   */
  onChatError = () => () => {};
  onChatResync = () => () => {};

  /**
   * Creates the session on first use, so even a snapshot or detail of an unknown id gets an
   * answer, and later calls find the same object.
   */
  private sessionOf(sessionId: string): MockSession {
    const session = this.played.get(sessionId) ?? new MockSession(sessionId, (event) => this.listeners.emit(event));
    this.played.set(sessionId, session);
    return session;
  }

  private change(sessionId: string, changes: Partial<SessionListItem>): void {
    const session = this.listed.find((listed) => listed.sessionId === sessionId);
    // An id that isn't listed is passed over silently. Any change, archiving included, also moves
    // `updatedAt` to now.
    if (session) Object.assign(session, changes, { updatedAt: new Date().toISOString() });
  }
}

function file(fileName: string, mimeType: string) {
  return { fileName, mimeType, filePath: null };
}
