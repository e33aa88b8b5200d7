/*
 * Plays a script wherever a command-line agent would run, and tells listeners about it with the
 * same kinds of events: spawned, output, error and exit. The name of the workflow picks the
 * script, and turns with the same key are played one after another. While a script plays, its
 * entry in the shared process table lets others find it and stop it. What the script says goes out
 * as output and, if it belongs to a run, is stored as well.
 */
import { EventRouter, type PersistedEvent, RawEventsSink } from '../../../../shared/streamParser';
import type { DatabaseLike, LoggerLike } from '../../../../shared/types/seams';
import { QUICK_WORKFLOW_NAME } from '../../../../shared/types/workflows';
import { getSession } from '../../database/repositories/sessions';
import { selectRunWorkflowName } from '../../orchestrator/workflowStore';
import { errorMessage } from '../../utils/errorMessage';
import { withLock } from '../../utils/mutex';
import type { ConfigManager } from '../configManager';
import { captureConversation } from '../panels/claude/sessionPermissions';
import {
  AbstractCliManager,
  type CliAvailability,
  type CliSessionRegistry,
  type CliSpawnOptions,
} from '../panels/cli/AbstractCliManager';
import { type AskPerson, type DemoScript, DemoScriptAborted, DemoScriptContext } from './scriptContext';
import { playChatTurn } from './scripts/chatTurn';
import { playGenericScript } from './scripts/generic';
import { playPlanner } from './scripts/planner';
import { playSprint } from './scripts/sprint';

const FLOW_SCRIPTS: Readonly<Record<string, DemoScript>> = { planner: playPlanner, sprint: playSprint };

/**
 * Plays scripts in place of agents, on every lane of a demonstration. No provider is ever called, so their
 * switches do not count here.
 */
export class DemoCliManager extends AbstractCliManager {
  constructor(
    sessionManager: CliSessionRegistry,
    logger: LoggerLike | undefined,
    configManager: ConfigManager | undefined,
    private readonly db: DatabaseLike,
    private readonly askPerson?: AskPerson,
  ) {
    super(sessionManager, logger, configManager);
  }

  /** Resolves when the script has ended, also when somebody has stopped it. */
  override async spawnCliProcess(spawn: CliSpawnOptions): Promise<void> {
    // The workflow is looked up by the panel's id, not by `runId`, so whoever spawns for a run
    // must pass the run's id as `panelId`.
    const { panelId, spawnKey = panelId } = spawn;
    const script = this.resolveScript(selectRunWorkflowName(this.db, panelId));
    await withLock(`demo-spawn-${spawnKey}`, () => this.play(script, spawn, spawnKey), Infinity);
  }

  /**
   * `planner` gets its own script and `compound` the generic one, while no workflow at all means
   * an ordinary chat.
   */
  resolveScript(workflowName: string | undefined): DemoScript {
    if (workflowName === undefined || workflowName === QUICK_WORKFLOW_NAME) return playChatTurn;
    return FLOW_SCRIPTS[workflowName] ?? playGenericScript;
  }

  private async play(script: DemoScript, spawn: CliSpawnOptions, spawnKey: string): Promise<void> {
    const { panelId, sessionId, worktreePath } = spawn;
    const controller = new AbortController();
    // Killing only raises the signal. The script ends at its next checkpoint, which throws
    // `DemoScriptAborted`.
    const entry = { process: { kill: () => controller.abort() }, panelId, sessionId, worktreePath };
    this.processes.set(spawnKey, entry);
    this.tell('spawned', { panelId, sessionId });

    // A chat turn comes without a run id and takes that of its session's chat run, so that its
    // events are stored there.
    const runId = spawn.runId ?? getSession(this.db, sessionId)?.chat_run_id ?? panelId;
    const events = this.storeEvents(runId);
    if (spawn.runId) captureConversation(this.db, runId, runId); // without one, no paused run goes on
    let exitCode = 0;
    try {
      await script(
        new DemoScriptContext({
          runId,
          sessionId,
          worktreePath,
          db: this.db,
          signal: controller.signal,
          eventRouter: events?.router,
          emitOutput: (data) =>
            this.tell('output', { panelId, sessionId, type: 'json', data, timestamp: new Date() }),
          askPerson: this.askPerson,
          logger: this.log,
        }),
      );
    } catch (error) {
      // The `finally` block still runs and reports exit code 0, so a stopped script looks like one
      // that ended by itself.
      if (error instanceof DemoScriptAborted) return;
      exitCode = 1;
      this.emitError(panelId, sessionId, errorMessage(error));
      throw error;
    } finally {
      events?.sink.dispose(runId);
      // Another entry under the same key must stay. The own one goes before `exit` is told, so
      // listeners no longer find this turn in flight.
      if (this.processes.get(spawnKey) === entry) this.processes.delete(spawnKey);
      this.tell('exit', { panelId, sessionId, exitCode, signal: null });
    }
  }

  /** Undefined for a turn of no run, whose events have nowhere to go. */
  private storeEvents(
    runId: string,
  ): { router: EventRouter<PersistedEvent>; sink: RawEventsSink } | undefined {
    if (!selectRunWorkflowName(this.db, runId)) return undefined;
    const router = new EventRouter<PersistedEvent>();
    const sink = new RawEventsSink(this.db, this.log);
    sink.attachToRouter(router, runId);
    return { router, sink };
  }

  override hasTurnInFlightForSession(sessionId: string): boolean {
    return [...this.processes.values()].some((entry) => entry.sessionId === sessionId);
  }

  /** What somebody presses "Stop" for. */
  abortInFlightTurn(identity: string): Promise<void> {
    return this.killProcess(identity);
  }

  startPanel(panelId: string, sessionId: string, worktreePath: string, prompt: string): Promise<void> {
    return this.spawnCliProcess({ panelId, sessionId, worktreePath, prompt });
  }
  continuePanel(panelId: string, sessionId: string, worktreePath: string, prompt: string): Promise<void> {
    // Nothing of the conversation is handed on: the chat script tells from the files in the
    // worktree how far it has come.
    return this.startPanel(panelId, sessionId, worktreePath, prompt);
  }
  async restartPanelWithHistory(
    panelId: string,
    sessionId: string,
    worktreePath: string,
    prompt: string,
  ): Promise<void> {
    // Should the stopped script still be winding up, the new turn waits for it at the lock of
    // their common key.
    await this.killProcess(panelId);
    await this.startPanel(panelId, sessionId, worktreePath, prompt);
  }
  stopPanel(panelId: string): Promise<void> {
    return this.killProcess(panelId);
  }

  getCliToolName(): string {
    return 'Demo agent';
  }
  getAgentProvider(): 'claude' {
    return 'claude';
  }
  async testCliAvailability(): Promise<CliAvailability> {
    return { available: true };
  }
}
