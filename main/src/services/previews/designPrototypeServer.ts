import { randomBytes } from 'node:crypto';
import {
  ARTIFACT_INTERACTIVE_CSP,
  ARTIFACT_PROTOTYPE_CSP,
  PROTOTYPE_HTML_RELPATH,
} from '../../../../shared/types/artifacts';
import { MAX_COMMENT_DOCUMENT_BYTES } from '../../../../shared/types/designProtoServer';
import type { LoggerLike } from '../../../../shared/types/seams';
import { errorMessage } from '../../utils/errorMessage';
import { injectAfterLeadingDoctype } from '../../utils/injectAfterLeadingDoctype';
import { DESIGN_CAPTURE_SCRIPT_TAG } from './designCaptureScript';
import type { DesignFrameWatchdog, PreviewTarget } from './designFrameWatchdog';
import { renderDesignInspectorScriptTag } from './designInspectorScript';
import { type LoopbackPage, type LoopbackServer, openLoopbackServer } from './loopbackServer';

export interface DesignPrototypeServerDeps {
  /** The run's prototype as it is now, or null. */
  loadHtml: (runId: string) => Promise<string | null>;
  watchdog: Pick<DesignFrameWatchdog, 'start' | 'stop'>;
  onServerStopped: (runId: string) => void;
  /** Keeps frames from this origin within it. */
  registerOrigin: (origin: string) => void;
  unregisterOrigin: (origin: string) => void;
  logger: LoggerLike;
}

interface PrototypeServer extends LoopbackServer {
  /** The frozen prototype that is being commented on. */
  comment: (LoopbackPage & { path: string }) | null;
}

/** Shows the prototype of each run in an origin of its own, and a frozen copy of it for comments. */
export class DesignPrototypeServerManager {
  private readonly live = new Map<string, PrototypeServer>();
  private readonly starting = new Map<string, Promise<PrototypeServer>>();

  constructor(private readonly deps: DesignPrototypeServerDeps) {}

  /** The address at which the prototype runs. */
  async ensure(runId: string): Promise<string> {
    const { baseUrl } = await this.serverOf(runId);
    return baseUrl + PROTOTYPE_HTML_RELPATH;
  }

  /** Takes the frozen document of a prototype and answers where it can be commented on. No script of it runs there. */
  async hostComment(runId: string, html: string): Promise<string> {
    if (Buffer.byteLength(html) > MAX_COMMENT_DOCUMENT_BYTES) {
      throw new Error('This page is too large to comment on.');
    }
    const server = await this.serverOf(runId);
    const nonce = randomBytes(16).toString('hex');
    const path = `comment/${randomBytes(8).toString('hex')}.html`;
    server.comment = {
      path,
      html: injectAfterLeadingDoctype(html, renderDesignInspectorScriptTag(nonce)),
      contentSecurityPolicy: commentCsp(nonce),
    };
    return server.baseUrl + path;
  }

  /** False when there was none. */
  async stop(runId: string): Promise<boolean> {
    const server = this.live.get(runId);
    if (!server) return false;
    this.live.delete(runId); // first, so that whoever asks meanwhile gets a new one
    await this.release(server);
    this.maybeStopWatchdog();
    this.deps.logger.debug('[DesignPrototypeServer] stopped', { runId });
    return true;
  }

  /** For the end of the window, which nobody there has asked for. */
  async stopAll(): Promise<void> {
    const servers = [...this.live];
    this.live.clear();
    for (const [runId, server] of servers) {
      await this.release(server);
      try {
        this.deps.onServerStopped(runId);
      } catch (error) {
        const context = { runId, error: errorMessage(error) };
        this.deps.logger.debug('[DesignPrototypeServer] server-stopped notify failed', context);
      }
    }
    this.maybeStopWatchdog();
  }

  getTargets(): PreviewTarget[] {
    return [...this.live].map(([runId, { origin }]) => ({ runId, origin }));
  }

  private serverOf(runId: string): Promise<PrototypeServer> {
    const live = this.live.get(runId);
    if (live) return Promise.resolve(live);
    const underWay = this.starting.get(runId);
    if (underWay) return underWay;
    const started = this.spawn(runId).finally(() => this.starting.delete(runId));
    this.starting.set(runId, started);
    return started;
  }

  private async spawn(runId: string): Promise<PrototypeServer> {
    const { logger, loadHtml, watchdog, registerOrigin } = this.deps;
    const opened = await openLoopbackServer({
      name: 'DesignPrototypeServer',
      logger,
      async findPage(path) {
        if (path === server.comment?.path) return server.comment;
        const html = path === PROTOTYPE_HTML_RELPATH ? await loadHtml(runId) : null;
        if (html === null) return null;
        return {
          html: injectAfterLeadingDoctype(html, DESIGN_CAPTURE_SCRIPT_TAG),
          contentSecurityPolicy: ARTIFACT_INTERACTIVE_CSP,
        };
      },
    });
    const server: PrototypeServer = { ...opened, comment: null };
    this.live.set(runId, server);
    registerOrigin(server.origin);
    watchdog.start();
    logger.info('[DesignPrototypeServer] listening', { runId, origin: server.origin });
    return server;
  }

  private release(server: PrototypeServer): Promise<void> {
    this.deps.unregisterOrigin(server.origin);
    return server.close();
  }

  private maybeStopWatchdog(): void {
    if (this.live.size === 0) this.deps.watchdog.stop();
  }
}

/**
 * Only our own script runs beside the frozen page. The sandbox gives the frame an origin that nobody shares, or the
 * prototype, which has the same address, could reach into it.
 */
function commentCsp(nonce: string): string {
  return `sandbox allow-scripts; ${ARTIFACT_PROTOTYPE_CSP}; script-src 'nonce-${nonce}'`;
}
