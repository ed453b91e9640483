/*
 * Runs the control together with its hook against a fake agent whose first read and first save
 * fail while later ones succeed. One test has no session, so the choice must stay local; the other
 * walks through a failed load, a retry, a failed save and a successful one. The order of the steps
 * matters, because each failure is used up by the first call that meets it.
 */
import { QueryClient, QueryClientProvider } from "@tanstack/react-query";
import { fireEvent, render, screen, waitFor } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import type { ChatTransport } from "../../../runtime/transport/ChatTransport.ts";
import { AuthorizationControl } from "./AuthorizationControl.tsx";
import { useAuthorizationPreference } from "./useAuthorizationPreference.ts";

const FAILED = "Could not save or load the authorization preference.";
const trigger = () => screen.getByRole("button", { name: "Authorization preference" });

function Control({ transport, sessionId }: { transport: ChatTransport; sessionId: string | null }) {
  return <AuthorizationControl preference={useAuthorizationPreference(transport, sessionId, "visit")} />;
}

function showControl(sessionId: string | null) {
  // The resolved detail is an empty object, so the hook falls back to request_approval and
  // choosing auto_execute counts as a change.
  const agent = {
    getSessionDetail: vi.fn().mockRejectedValueOnce(new Error("Locked")).mockResolvedValue({}),
    setAuthorizationPreference: vi.fn().mockRejectedValueOnce(new Error("Locked")).mockResolvedValue("auto_execute"),
  };
  const transport = agent as Partial<ChatTransport> as ChatTransport;
  render(
    <QueryClientProvider client={new QueryClient()}>
      <Control transport={transport} sessionId={sessionId} />
    </QueryClientProvider>,
  );
  return agent;
}

async function chooseAutomatic() {
  // The trigger stays disabled while the detail loads or a save runs, and a click before that ends
  // would open nothing.
  await waitFor(() => expect(trigger()).toBeEnabled());
  fireEvent.click(trigger());
  fireEvent.click(await screen.findByRole("menuitem", { name: /Execute automatically/ }));
  // The next call clicks the same trigger, so the menu has to be gone first.
  await waitFor(() => expect(screen.queryByRole("menu")).toBeNull());
}

test("a new session keeps its choice to itself", async () => {
  const agent = showControl(null);
  await chooseAutomatic();
  expect(trigger()).toHaveTextContent("Execute automatically");
  expect(agent.setAuthorizationPreference).not.toHaveBeenCalled();
});

test("a session's choice shows only once the agent has stored it, and failures say so", async () => {
  showControl("s1");
  await screen.findByText(FAILED);
  expect(trigger()).toBeDisabled();
  fireEvent.click(screen.getByRole("button", { name: "Retry" }));

  // This choice meets the rejected save, so the old label must still stand; the second one is
  // stored.
  await chooseAutomatic();
  await screen.findByText(FAILED);
  expect(trigger()).toHaveTextContent("Request approval");
  await chooseAutomatic();
  await waitFor(() => expect(trigger()).toHaveTextContent("Execute automatically"));
  await waitFor(() => expect(screen.queryByText(FAILED)).toBeNull());
});
