/*
 * Shows the route's own name, as "success" for DIRECT and "info" for others.
 */
import type { TrafficRoute } from "@korvane/protocol";
import { Badge } from "../../ui-kit/display/Badge.tsx";

export function RouteBadge({ route }: { route: TrafficRoute }) {
  return <Badge variant={route === "DIRECT" ? "success" : "info"}>{route}</Badge>;
}
