// The part of the DevTools protocol that the shell reads. Commands that aren't listed answer with nothing we use.

export interface TargetInfo {
  targetId: string;
  type: string;
  url: string;
  openerId?: string;
}

export interface RemoteObject {
  type: string;
  subtype?: string;
  value?: unknown;
  unserializableValue?: string;
  description?: string;
  objectId?: string;
  preview?: { overflow: boolean; properties: { name: string; value?: string }[] };
}

export interface StackTrace {
  callFrames: { functionName: string; url: string; lineNumber: number; columnNumber: number }[];
}

export interface ExceptionDetails {
  text: string;
  exception?: RemoteObject;
  stackTrace?: StackTrace;
  executionContextId?: number;
}

export interface Evaluation {
  result: RemoteObject;
  exceptionDetails?: ExceptionDetails;
}

export interface Header {
  name: string;
  value: string;
}

export interface PausedRequest {
  requestId: string;
  frameId: string;
  resourceType: string;
  request: { url: string; method: string; headers: Record<string, string> };
  responseStatusCode?: number;
  responseStatusText?: string;
  responseHeaders?: Header[];
  responseErrorReason?: string;
}

export type WindowState = "normal" | "minimized" | "maximized" | "fullscreen";

export interface WindowBounds {
  left: number;
  top: number;
  width: number;
  height: number;
  windowState: WindowState;
}

export interface TraceEvent {
  name: string;
  args?: { data?: { frames?: { frame: string; processId?: number }[] } };
}

export interface Results {
  "Browser.getWindowForTarget": { windowId: number; bounds: WindowBounds };
  "DOM.getFileInfo": { path: string };
  "Debugger.evaluateOnCallFrame": Evaluation;
  "Page.captureScreenshot": { data: string };
  "Runtime.callFunctionOn": Evaluation;
  "Runtime.evaluate": Evaluation;
  "SystemInfo.getInfo": { gpu: { featureStatus?: Record<string, string> } };
  "SystemInfo.getProcessInfo": { processInfo: { type: string; id: number }[] };
}

export type ResultOf<Method extends string> = Method extends keyof Results ? Results[Method] : unknown;

export type DevToolsEvents = {
  "Browser.downloadProgress": [{ guid: string; state: "inProgress" | "completed" | "canceled" }];
  "Browser.downloadWillBegin": [{ frameId: string; guid: string; suggestedFilename: string }];
  "Debugger.paused": [{ callFrames: { callFrameId: string; functionName: string }[] }];
  "Fetch.requestPaused": [PausedRequest];
  "Inspector.targetCrashed": [];
  "Page.frameAttached": [{ frameId: string; parentFrameId: string }];
  "Page.frameNavigated": [{ frame: { id: string; url: string; urlFragment?: string } }];
  "Page.frameRequestedNavigation": [{ frameId: string; disposition: string; url: string }];
  "Page.frameStartedNavigating": [{ frameId: string; url: string; navigationType: string }];
  "Page.frameStoppedLoading": [{ frameId: string }];
  "Page.javascriptDialogOpening": [{ type: string; frameId?: string }];
  "Page.loadEventFired": [];
  "Page.navigatedWithinDocument": [{ frameId: string; url: string }];
  "Page.windowOpen": [{ url: string; userGesture: boolean }];
  "Runtime.bindingCalled": [{ name: string; payload: string; executionContextId: number }];
  "Runtime.consoleAPICalled": [
    { type: string; args: RemoteObject[]; executionContextId: number; stackTrace?: StackTrace },
  ];
  "Runtime.exceptionThrown": [{ exceptionDetails: ExceptionDetails }];
  "Runtime.executionContextCreated": [
    { context: { id: number; name: string; origin: string; auxData?: { frameId?: string } } },
  ];
  "Runtime.executionContextDestroyed": [{ executionContextId: number }];
  "Runtime.executionContextsCleared": [];
  "Target.attachedToTarget": [{ sessionId: string; targetInfo: TargetInfo }];
  "Target.detachedFromTarget": [{ sessionId: string }];
  "Target.targetCrashed": [{ targetId: string; status: string; errorCode: number }];
  "Tracing.dataCollected": [{ value: TraceEvent[] }];
  "Tracing.tracingComplete": [];
  /** Ours: the target has gone, or the browser with it. */
  detached: [];
};
