/*
 * Renders the settings page for tests, with a company signed in, the agent ready and its control
 * answers scripted. `showSettings` sets all of this up before the first render, so that whatever
 * the page asks on mounting finds it in place, and returns helpers that redraw, remount or unmount
 * that page. `settle` is the wait they share with the tests: it lets answers and running queries
 * arrive inside `act`.
 */
import { QueryClientProvider } from "@tanstack/react-query";
import { act, render, screen } from "@testing-library/react";
import { userEvent } from "@testing-library/user-event";
import { queryClient } from "../../shell/operations/queryClient.ts";
import { ACME, beSignedIn, scriptPage } from "../../shell/scriptedPage.fixture.tsx";
import { useAppStateStore } from "../../shell/state/useAppStateStore.ts";
import { configureTelemetrySinks } from "../../telemetry/trackTelemetryEvent.ts";
import { SettingsPage } from "./SettingsPage.tsx";
import type { SettingsSection } from "./SettingsSection.ts";

/**
 * Counts on across calls, so that no two pages from this module share a tab id.
 */
let tabCount = 0;

interface AgentRequest {
  resource: string;
  action: string;
  params: Record<string, unknown>;
}

/** Ann's settings in Acme, with the agent ready. `answer` plays the agent, and refuses by throwing. */
export async function showSettings(
  section?: SettingsSection,
  answer: (action: string, params: AgentRequest["params"]) => unknown = () => ({}),
  prepare: (page: ReturnType<typeof scriptPage>) => void = () => {},
) {
  const page = scriptPage();
  beSignedIn(ACME);
  useAppStateStore.getState().setContextReady(true);
  const events: string[] = [];
  configureTelemetrySinks({
    sink: ({ name, properties }) => events.push([name, ...Object.values(properties)].join(" ")),
  });
  // A throw in `answer` becomes a resolved reply with `ok: false`, not a rejection: `new
  // Error("Not now")` arrives with the message "Error: Not now".
  page.bridge("control").mockImplementation(async ({ resource, action, params }: AgentRequest) => {
    try {
      return { ok: true, data: answer(`${resource}.${action}`, params) };
    } catch (error) {
      return { ok: false, error: { code: "INTERNAL_ERROR", message: String(error) } };
    }
  });
  // Runs after the default answers are in place and before the render, so it can replace them for
  // the very first requests.
  prepare(page);

  const tabId = `tab-${tabCount++}`;
  const draw = (props: { section?: string; isActive?: boolean }) => (
    <QueryClientProvider client={queryClient}>
      <SettingsPage tabId={tabId} {...props} />
    </QueryClientProvider>
  );
  let view = render(draw({ section }));
  await settle();
  return {
    ...page,
    events,
    show: async (props: { section?: string; isActive?: boolean }) => {
      view.rerender(draw(props));
      await settle();
    },
    /** As when the agent has restarted. */
    buildAnew: async () => {
      // The component state goes, while the query client and the tab id stay the same. The section
      // drawn is the one first given, not one passed to `show`.
      view.unmount();
      view = render(draw({ section }));
      await settle();
    },
    leave: () => view.unmount(),
  };
}

/** Lets everything arrive that has been answered. What is never answered isn't waited for. */
export async function settle(): Promise<void> {
  await act(async () => {
    // Two turns at least, because `isFetching` counts queries and not saves; twenty at most, so
    // that an open query can't hang the test.
    for (let turn = 0; turn < 2 || (turn < 20 && queryClient.isFetching() > 0); turn++)
      await new Promise((resolve) => setTimeout(resolve));
  });
}

export async function choose(label: string, option: string): Promise<void> {
  await userEvent.click(screen.getByRole("combobox", { name: label }));
  await userEvent.click(await screen.findByRole("option", { name: option }));
  await settle();
}
