export interface DockBadgeDeps {
  setDockBadge: (text: string) => void;
  platform?: NodeJS.Platform;
}

/** Shows on the icon of the program how many tool calls wait for the user. Only macOS has a place for it. */
export class DockBadgeService {
  constructor(private readonly deps: DockBadgeDeps) {}

  /** Nothing to wait for, or less, shows nothing at all. */
  setBadgeCount(count: number): void {
    const { setDockBadge, platform = process.platform } = this.deps;
    if (platform === 'darwin') setDockBadge(count > 0 ? String(count) : '');
  }
}
