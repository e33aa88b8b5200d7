/*
 * Connects a chat to a long-lived fleet worker instead of running separate turns. A message goes
 * to the running worker, or starts one when there is none. Answers come back apart from that,
 * through the listeners set in the constructor, which store them, show them and let the session
 * rest when the worker exits.
 */
import { randomUUID } from 'node:crypto';
import { DEFAULT_OMP_MODEL } from '../../../../shared/types/omp';
import type { OmpSessionManager } from '../../orchestrator/omp';
import { pushToPage } from '../../pushToPage';
import { restAfterExit } from './agentExit';
import type { ChatLane } from './chatLane';
import { type ChatServices, readTurnSettings, requireChat } from './chatServices';

/** A chat with a worker of OMP's fleet, which takes words at any time and answers when it has something to say. */
export class FleetChatLane implements ChatLane {
  readonly canQueue = false;

  constructor(
    private readonly services: ChatServices,
    private readonly workers: OmpSessionManager,
  ) {
    const { sessionManager } = services;
    workers.on('output', ({ panelId, sessionId, data, timestamp }) => {
      const content = [{ type: 'text', text: data }];
      const message = { id: randomUUID(), role: 'assistant', model: 'omp-fleet', content };
      // Plain text from the worker is wrapped as an assistant message, and one object serves both
      // storage and page, so id and timestamp agree.
      const output = { type: 'json', data: { type: 'assistant', message }, timestamp } as const;
      sessionManager.addPanelOutput(panelId, output);
      pushToPage('session:output', { sessionId, panelId, ...output });
    });
    workers.on('exit', ({ panelId, sessionId, exitCode }) => {
      const exit = { panelId, sessionId, exitCode, signal: null };
      restAfterExit(services, exit, exitCode === null); // somebody has stopped it
    });
  }

  isBusy(): boolean {
    return false;
  }

  async startTurn(panelId: string, text: string, chosen?: { model?: string }): Promise<void> {
    const { sessionManager } = this.services;
    const { panel, session } = requireChat(this.services, panelId);
    if (!(await this.workers.sendInput(panelId, text))) {
      // A worker that runs but did not take the text must not get a second one beside it on the
      // same panel.
      if (this.workers.isPanelRunning(panelId))
        throw new Error('The worker could not be reached. Try again.');
      // The default steps in when the settings leave the model open, as "auto" does. A worker
      // already running gets only the text, so a chosen model counts just for a spawn.
      const { model = DEFAULT_OMP_MODEL } = readTurnSettings(this.services, panel, chosen);
      await this.workers.spawn(panelId, session.id, text, { model, cwd: session.worktree_path });
    }
    // Reached only once a worker has the text: a failure above leaves status and conversation
    // unchanged.
    sessionManager.updateSession(session.id, { status: 'running' });
    sessionManager.addPanelConversationMessage(panelId, 'user', text);
  }

  enqueue(): never {
    throw new Error('Nothing waits for a worker of the fleet: it takes words at any time.');
  }

  listQueued(): [] {
    return [];
  }

  dequeue(): boolean {
    return false;
  }
}
