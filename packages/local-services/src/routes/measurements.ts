import { anyFields, keepingRecord, nonBlankText, openRecord, z } from "@korvane/protocol";
import { localServiceVariables } from "@korvane/settings";
import { json, NO_CONTENT, Refusal } from "../http/answers.ts";
import type { Service } from "../http/routing.ts";

// These three keep nothing: what they were sent is in the record of calls.

const ProductEvent = openRecord({
  api_key: nonBlankText,
  events: z.array(keepingRecord({ event_type: nonBlankText })).length(1),
});

export const analyticsService: Service = {
  name: "analytics",
  host: "api",
  routes: {
    "POST /2/httpapi": ({ world, request }) => {
      const { KORVANE_ANALYTICS_KEY } = localServiceVariables(world.state.port, world.dir);
      const { api_key } = request.requireBody(ProductEvent);
      if (api_key !== KORVANE_ANALYTICS_KEY) throw new Refusal(400, "BAD_REQUEST", "The API key is unknown.");
      return json({ code: 200 });
    },
  },
};

export const webAnalyticsService: Service = {
  name: "web-analytics",
  host: "api",
  routes: {
    "POST /mp/collect": ({ request }) => {
      request.requireQuery(openRecord({ measurement_id: nonBlankText, api_secret: nonBlankText }));
      request.requireBody(openRecord({ events: z.array(anyFields).min(1) }));
      return NO_CONTENT;
    },
  },
};

export const errorReportService: Service = {
  name: "error-reports",
  host: "api",
  routes: {
    "POST /api/1/envelope/": ({ request }) => {
      request.requireBody(z.array(anyFields).min(3));
      return json({});
    },
  },
};

/** The events of an envelope, whose lines are a header and then, in turns, an item's header and the item. */
export function eventsInEnvelope(lines: unknown): Record<string, unknown>[] {
  return Array.isArray(lines) ? lines.filter((_, index) => index % 2 === 0 && lines[index - 1]?.type === "event") : [];
}
