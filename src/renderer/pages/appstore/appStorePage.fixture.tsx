import { QueryClientProvider } from "@tanstack/react-query";
import { render } from "@testing-library/react";
import type { ReactNode } from "react";
import { onTestFinished } from "vitest";
import { queryClient } from "../../shell/operations/queryClient.ts";
import { ACME, beSignedIn, scriptPage } from "../../shell/scriptedPage.fixture.tsx";
import { useAppStateStore } from "../../shell/state/useAppStateStore.ts";
import { configureTelemetrySinks, type RendererTelemetryEvent } from "../../telemetry/trackTelemetryEvent.ts";

type ServiceAnswer = (request: Record<string, unknown>) => unknown;

interface Surroundings {
  /** By the end of the path. What an answer gives is put into the envelope; a `Response` goes as it is. */
  services: Record<string, ServiceAnswer>;
  /** The agent's data, by control action. An `Error` is a refusal. */
  agent?: Record<string, ServiceAnswer>;
  /** Fields of the access context, such as `resourceCodes`. */
  access?: object;
}

/** Ann's page at Acme, on services and an agent that answer as the test says. */
export function renderPage(content: ReactNode, { services, agent = {}, access }: Surroundings) {
  const page = scriptPage();
  const events: RendererTelemetryEvent[] = [];
  configureTelemetrySinks({ sink: (event) => events.push(event) });
  onTestFinished(() => configureTelemetrySinks({ sink: [] }));

  page.fetch.mockImplementation(async (url, { body }) => {
    const answer = services[Object.keys(services).find((path) => new URL(url).pathname.endsWith(path)) ?? ""];
    const data = await answer?.(body ? JSON.parse(String(body)) : {});
    if (data === undefined) return new Response("", { status: 404 });
    return data instanceof Response ? data : Response.json({ code: 200, data });
  });
  page.bridge("control").mockImplementation(async ({ resource, action, params }) => {
    const data = agent[`${resource}.${action}`]?.(params);
    if (data instanceof Error) return { ok: false, error: { code: "BROKEN", message: data.message } };
    return { ok: true, data };
  });
  const { queries, ...options } = queryClient.getDefaultOptions();
  queryClient.setDefaultOptions({ ...options, queries: { ...queries, retryDelay: 0 } });
  beSignedIn(ACME, access);
  useAppStateStore.getState().setContextReady(true);
  const view = render(<QueryClientProvider client={queryClient}>{content}</QueryClientProvider>);
  return { ...page, ...view, events };
}
