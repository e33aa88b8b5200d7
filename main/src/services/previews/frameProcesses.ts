import type { LoggerLike } from '../../../../shared/types/seams';
import type { ShellFrame, ShellPage } from '../../shell';
import { inBackground } from '../../utils/background';
import type { WatchedFrame } from './designFrameWatchdog';

/** Of a frame that has crashed. */
const NO_PROCESS = 0;

interface Place {
  url: string;
  osProcessId: number;
}

/**
 * Which process draws which frame, as last heard. The browser needs ten seconds to tell while one of the frames hangs,
 * so it is asked in the background, and only when the frames have changed.
 */
export class FrameProcesses {
  private known = new Map<ShellFrame, Place>();
  private isAsking = false;

  constructor(private readonly logger: LoggerLike) {}

  /** Frames that are not known yet are left out. */
  read(page: ShellPage | undefined): WatchedFrame[] {
    const frames = listFrames(page);
    const known = frames.flatMap(([frame, url]) => {
      const place = this.known.get(frame);
      return place?.url === url ? [place] : [];
    });
    if (page && known.length < frames.length && !this.isAsking) {
      this.isAsking = true;
      inBackground('[Previews] reading the processes of frames', this.logger, () =>
        this.ask(page).finally(() => {
          this.isAsking = false;
        }),
      );
    }
    return known;
  }

  /** After the end of a process: the next one draws the same frame at the same address. */
  forget(osProcessId: number): void {
    for (const [frame, place] of this.known) if (place.osProcessId === osProcessId) this.known.delete(frame);
  }

  private async ask(page: ShellPage): Promise<void> {
    const before = new Map(listFrames(page));
    const processes = await page.readFrameProcesses();
    this.known = new Map(
      listFrames(page)
        .filter(([frame, url]) => before.get(frame) === url)
        .map(([frame, url]) => [frame, { url, osProcessId: processes.get(frame) ?? NO_PROCESS }]),
    );
  }
}

/** A frame without an address of its own, blank or refused, is part of the page around it. */
function listFrames(page: ShellPage | undefined): [frame: ShellFrame, url: string][] {
  const found: [ShellFrame, string][] = [];
  const visit = (frame: ShellFrame, urlAround = '') => {
    const url = /^(?:file|https?):/.test(frame.url) ? frame.url : urlAround;
    found.push([frame, url]);
    for (const child of frame.children) visit(child, url);
  };
  try {
    if (page && !page.isDestroyed()) visit(page.mainFrame);
  } catch {
    return []; // a frame has gone meanwhile
  }
  return found;
}
