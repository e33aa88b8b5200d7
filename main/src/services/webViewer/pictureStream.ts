/**
 * Brings the pictures of the tabs to the page, each once the one before it has arrived there. Only the newest waits,
 * so that pictures never pile up in front of what agents say.
 */
export class PictureStream {
  private readonly underWay = new Map<string, { next?: string }>();

  constructor(private readonly push: (tabId: string, picture: string) => void) {}

  send(tabId: string, picture: string): void {
    const before = this.underWay.get(tabId);
    if (before) {
      before.next = picture;
      return;
    }
    this.underWay.set(tabId, {});
    this.push(tabId, picture);
  }

  arrived(tabId: string): void {
    const next = this.underWay.get(tabId)?.next;
    this.underWay.delete(tabId);
    if (next) this.send(tabId, next);
  }

  /** Whoever looked at the tab does so no longer, and will tell of no arrival. */
  forget(tabId: string): void {
    this.underWay.delete(tabId);
  }
}
