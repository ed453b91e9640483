import type { PluginAutofillField, PluginAutofillScope, PluginAutofillSender } from "@korvane/protocol";

export interface PluginAutofillDocumentRequest {
  nonce: string;
  pluginId: string;
  field: PluginAutofillField;
}

export type PluginAutofillSelectors = Partial<Record<PluginAutofillField, string>>;

/** One document of a frame, and our extension's world in it. */
export interface DocumentPlace {
  url: string;
  origin: string;
  cdpFrameId: string;
  cdpLoaderId: string;
  cdpContextId: number;
  cdpUniqueContextId: string;
}

/** The document that has proved to be the one that asks. */
export interface PluginAutofillDocument extends PluginAutofillScope, PluginAutofillSender, DocumentPlace {
  pageId: string;
  /** The page, or the frame where that has a process of its own. */
  cdpTargetId: string;
  focusedSelector: string | null;
  proofNonce: string;
  challenge: string;
  /** The page around the price tracker's box, and the box's element in it. */
  parent?: DocumentPlace & { backendNodeId: number };
}

/** What the fill script is told. */
export interface PluginFieldFill extends Pick<PluginAutofillDocument, "url" | "origin" | "proofNonce" | "challenge"> {
  selector: string;
  value: string;
  deadline: number;
}
