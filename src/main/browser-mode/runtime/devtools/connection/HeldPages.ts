/**
 * When any session of a page detaches, the browser throws away that page's virtual authenticator, whichever session
 * made it. So while a page is held its finished sessions stay attached, and later operations use them again.
 */
export class HeldPages {
  private readonly pages = new Map<string, { holders: Set<symbol>; idleSessionIds: string[] }>();

  /** The returned function ends this hold; the last one to end gives the sessions that are now to be detached. */
  hold(pageId: string): () => string[] {
    const page = this.pages.get(pageId) ?? { holders: new Set(), idleSessionIds: [] };
    const holder = Symbol();
    page.holders.add(holder);
    this.pages.set(pageId, page);
    return () => {
      if (!page.holders.delete(holder) || page.holders.size > 0) return [];
      this.pages.delete(pageId);
      return page.idleSessionIds;
    };
  }

  /** False when the page isn't held. */
  keepSession(pageId: string, sessionId: string): boolean {
    const page = this.pages.get(pageId);
    page?.idleSessionIds.push(sessionId);
    return page !== undefined;
  }

  takeSession(pageId: string): string | undefined {
    return this.pages.get(pageId)?.idleSessionIds.pop();
  }
}
