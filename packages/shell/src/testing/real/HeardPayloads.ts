/** What a page's member has told one document, from the given place on. */
export interface HeardPayloads {
  document: number;
  from: number;
  payloads: unknown[];
}
