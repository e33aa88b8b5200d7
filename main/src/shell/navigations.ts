import { type DevToolsSession, whileItLasts } from './devToolsPipe';
import type { Frame, FrameTree } from './frames';

/** Answers whether the frame may go there. */
export type NavigationJudge = (frame: Frame, targetUrl: string) => boolean;

type Stage = 'announced' | 'requested';

interface Verdict {
  targetUrl: string;
  isAllowed: boolean;
  stages: Set<Stage>;
  /** Whether the user clicked a link, as opposed to a script or a timer of the document. */
  byClick: boolean;
}

/**
 * Has every navigation judged before it leaves the machine.
 *
 * The browser tells of one up to twice: the document announces where it goes, and the request for it waits for
 * us. Targets that the page's own policy refuses, or that need no request, are only announced; redirects are
 * only requested. One navigation is judged once.
 */
export class Navigations {
  private readonly verdicts = new WeakMap<Frame, Verdict>();

  constructor(
    private readonly frames: FrameTree,
    private readonly judge: NavigationJudge,
    private readonly onNewWindow: (frame: Frame, url: string) => unknown,
  ) {}

  async follow(session: DevToolsSession): Promise<void> {
    session.on('Page.frameRequestedNavigation', ({ frameId, url, reason, disposition }) => {
      const frame = this.frames.get(frameId);
      if (!frame) return;
      if (disposition === 'currentTab') this.verdictOn(frame, url, 'announced', reason === 'anchorClick');
      else this.onNewWindow(frame, url);
    });
    session.on('Fetch.requestPaused', ({ requestId, frameId, request }) => {
      const frame = this.frames.get(frameId);
      const isAllowed =
        !frame || this.verdictOn(frame, request.url + (request.urlFragment ?? ''), 'requested');
      whileItLasts(
        isAllowed
          ? session.send('Fetch.continueRequest', { requestId })
          : session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' }),
      );
    });
    session.on('Page.frameNavigated', ({ frame: { id, unreachableUrl } }) => {
      const frame = this.frames.get(id);
      const verdict = frame && this.verdicts.get(frame);
      if (frame) this.verdicts.delete(frame);
      if (verdict && !verdict.isAllowed && verdict.byClick && verdict.targetUrl === unreachableUrl) {
        whileItLasts(putDocumentBack(frame));
      }
    });
    await session.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] });
  }

  private verdictOn(frame: Frame, targetUrl: string, stage: Stage, byClick = false): boolean {
    const known = this.verdicts.get(frame);
    if (known?.targetUrl === targetUrl && !known.stages.has(stage)) {
      known.stages.add(stage);
      known.byClick ||= byClick;
      return known.isAllowed;
    }
    const isAllowed = this.judge(frame, targetUrl);
    this.verdicts.set(frame, { targetUrl, isAllowed, stages: new Set([stage]), byClick });
    return isAllowed;
  }
}

/**
 * The page's policy answers a refused target with an error page in place of the document. A link in a document
 * that may not be left should do nothing instead.
 */
async function putDocumentBack(frame: Frame): Promise<void> {
  const session = frame.ownParent?.session;
  if (!session) return;
  const { backendNodeId } = await session.send('DOM.getFrameOwner', { frameId: frame.id });
  const { object } = await session.send('DOM.resolveNode', { backendNodeId });
  await session.send('Runtime.callFunctionOn', {
    objectId: object.objectId,
    functionDeclaration: 'function () { if (this.srcdoc) this.srcdoc = this.srcdoc; }',
  });
}
