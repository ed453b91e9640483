import type { Event, OneWay, Request, Unsettled } from "./channelKinds.ts";

export interface AgentChannels {
  "agent:state": Request<Unsettled[], Unsettled>;
  "agent:http-config": Request<Unsettled[], Unsettled>;
  "studio:sync-model": Request<Unsettled[], Unsettled>;
  "agent:renderer-port": Event<Unsettled>;
  "agent:renderer-port-check": Event<Unsettled>;
  "agent:renderer-port-ack": OneWay<Unsettled[]>;
  "agent:renderer-port-request": OneWay<Unsettled[]>;
  "agent:renderer-port-failed": Event<Unsettled>;
  "agent:gateway": Event<Unsettled>;
  "agent:degraded": Event<Unsettled>;
  "agent:context-ready": Event<Unsettled>;
  "agent:skill-sync": Event<Unsettled>;
  "agent:plugin-event": Event<Unsettled>;
  "test-tag:get": Request<Unsettled[], Unsettled>;
  "test-tag:set-and-restart": OneWay<Unsettled[]>;
  "test-tag:changed": Event<Unsettled>;
}
