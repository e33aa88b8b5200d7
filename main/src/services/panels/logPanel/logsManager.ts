/*
 * Starts a project's script in the user's shell and carries what it prints to the session's logs
 * panel, the session's log and the page. A start first stops what runs, then empties or creates
 * the panel, spawns the shell and follows it: pieces of output go to handleOutput, the end to
 * handleProcessExit. The map of active scripts decides who may still print, so an entry leaves it
 * before its process is killed. Ends arrive later than stops, and each is checked against the map
 * and the tracker, lest it close the script that came next.
 */
import { type ChildProcessByStdio, spawn } from 'node:child_process';
import type { Readable } from 'node:stream';
import { setTimeout as wait } from 'node:timers/promises';
import type { PanelEvent, ToolPanel } from '../../../../../shared/types/panels';
import type { LoggerLike } from '../../../../../shared/types/seams';
import { type PushToPage, pushToPage } from '../../../pushToPage';
import { inBackground } from '../../../utils/background';
import { withLock } from '../../../utils/mutex';
import { killTreeImmediate } from '../../../utils/processTree';
import { ShellDetector } from '../../../utils/shellDetector';
import { getShellPath, shellPathKnown } from '../../../utils/shellPath';
import { stampSpawnMarker } from '../../../utils/spawnMarker';
import { type PanelManager, panelManager } from '../../panelManager';
import { addSessionLog, cleanupSessionLogs } from '../../sessionLogs';
import type { OwnedShell } from '../../terminals';
import { LogsPanel } from './logsPanel';
import {
  type RunningScript,
  type ScriptExecutionTracker,
  scriptExecutionTracker,
} from './scriptExecutionTracker';

/** Characters. Together with the number of pieces it bounds what one write of a panel costs. */
const PIECES = /[\s\S]{1,1000}/gu;
/** How long the last output may come after the end of the script. What it left running may keep the pipe open. */
const LAST_WORDS_MS = 500;

export interface LogsManagerDeps {
  panelManager: PanelManager;
  tracker: ScriptExecutionTracker;
  pushToPage: PushToPage;
  logger: LoggerLike;
}

export interface ScriptStart {
  sessionId: string;
  /** One line for the user's shell. */
  command: string;
  cwd: string;
  /** Whose script it is. */
  owner?: Omit<RunningScript, 'sessionId'>;
}

interface ActiveScript extends ScriptStart {
  child: ChildProcessByStdio<null, Readable, Readable>;
}

/** Runs the scripts of projects, and shows what they print in the logs panel of a session. */
export class LogsManager {
  /** By panel. A script that is no longer in here prints for nobody. */
  private readonly activeProcesses = new Map<string, ActiveScript>();
  /**
   * By panel as well. An entry outlives its scripts and goes when panelOf finds the panel gone.
   */
  private readonly panels = new Map<string, LogsPanel>();

  constructor(private readonly deps: LogsManagerDeps) {}

  /** Ends the script that runs, wherever that is: there is one in the whole application. */
  startScript(start: ScriptStart): Promise<ToolPanel> {
    // Stopping and spawning happen under one lock. Of two starts at the same moment, the second
    // waits until the first is registered, and can then find and end it.
    return withLock('project-script', async () => {
      const { sessionId, owner } = start;
      // Only a start with an owner looks into other sessions; one without neither asks the tracker
      // nor enters itself there.
      const running = owner && this.deps.tracker.getRunningScript();
      if (running) await this.stopScriptOf(running.sessionId);
      // Catches a script of this session that the tracker does not know. If it was stopped just
      // above, this does nothing.
      await this.stopScriptOf(sessionId);

      const panel = await this.getOrCreateLogsPanel(sessionId);
      // Has to come before the spawn, which reads the shell's PATH without waiting.
      await shellPathKnown();
      const script: ActiveScript = { ...start, child: spawnScript(start) };
      this.activeProcesses.set(panel.id, script);
      if (owner) this.deps.tracker.start({ ...owner, sessionId });
      // No await may come between the spawn and this: a failed spawn emits its error shortly
      // afterwards, and Node throws an error event that nobody listens to.
      this.follow(panel.id, script);
      await this.panelOf(panel.id)?.begin({
        isRunning: true,
        processId: script.child.pid,
        command: start.command,
        startTime: new Date().toISOString(),
      });
      return panel;
    });
  }

  /** An existing panel is emptied and shown again: the page forgets a tab that was closed. */
  async getOrCreateLogsPanel(sessionId: string): Promise<ToolPanel> {
    const { panelManager, pushToPage } = this.deps;
    const existing = this.findPanel(sessionId);
    if (!existing) return panelManager.createPanel({ sessionId, type: 'logs', title: 'Logs' });
    await this.clearPanel(existing.id);
    // Read again, so that the page gets the panel as it is after the clearing.
    const panel = panelManager.getPanel(existing.id) ?? existing;
    pushToPage('panel:created', panel);
    return panel;
  }

  async clearPanel(panelId: string): Promise<void> {
    const panel = this.deps.panelManager.getPanel(panelId);
    if (!panel) return;
    cleanupSessionLogs(panel.sessionId);
    await this.panelOf(panelId)?.begin();
  }

  async handleOutput(
    panelId: string,
    sessionId: string,
    content: string,
    type: 'stdout' | 'stderr',
  ): Promise<void> {
    // The log and the page hear of the piece even if the panel is gone; only the storing is
    // skipped then.
    addSessionLog(sessionId, type === 'stderr' ? 'error' : 'info', content, 'Script');
    this.tell(panelId, sessionId, 'process:output', { content, type });
    await this.panelOf(panelId)?.addOutput(content, type);
  }

  /**
   * The code is null if a signal ended the script or it never started, and that is logged as an
   * error like any code but 0.
   */
  async handleProcessExit(panelId: string, sessionId: string, code: number | null): Promise<void> {
    this.activeProcesses.delete(panelId);
    const stored = this.panelOf(panelId)?.end(code);
    this.tell(panelId, sessionId, 'process:ended', { exitCode: code });
    if (code === 0) addSessionLog(sessionId, 'info', 'Process completed successfully', 'Script');
    else addSessionLog(sessionId, 'error', `Process exited with code ${code}`, 'Script');
    await stored;
  }

  /** Ends the script with everything that it started. */
  async stopScript(panelId: string): Promise<void> {
    // Read before the entry is deleted. It is undefined for an unknown panel or a script that
    // could not start, and then there is nothing to kill. The tracker and the stored state change
    // only when the exit arrives.
    const pid = this.activeProcesses.get(panelId)?.child.pid;
    this.activeProcesses.delete(panelId); // first, so that nobody sees what it still prints
    if (pid) await killTreeImmediate(pid);
  }

  async isRunning(sessionId: string): Promise<boolean> {
    // Asks the stored state and not the map, so a stopped script counts as running until its end
    // has been taken.
    return this.findPanel(sessionId)?.state.customState.isRunning === true;
  }

  async cleanup(): Promise<void> {
    for (const panelId of [...this.activeProcesses.keys()]) await this.stopScript(panelId);
  }

  listOwnedShells(): OwnedShell[] {
    // The session's id serves as runId and the panel's as terminalId. A script that could not
    // start has no pid and is left out.
    return [...this.activeProcesses].flatMap(([terminalId, { child, sessionId, cwd }]) =>
      child.pid ? [{ pid: child.pid, runId: sessionId, terminalId, worktreePath: cwd }] : [],
    );
  }

  private async stopScriptOf(sessionId: string): Promise<void> {
    const panel = this.findPanel(sessionId);
    if (panel) await this.stopScript(panel.id);
  }

  private findPanel(sessionId: string): ToolPanel | undefined {
    return this.deps.panelManager.getPanelsForSession(sessionId).find(({ type }) => type === 'logs');
  }

  private follow(panelId: string, script: ActiveScript): void {
    const { child, sessionId } = script;
    const show = (content: string, type: 'stdout' | 'stderr') => {
      // Compares the script itself, since its successor in the same session prints under the same
      // panel id.
      if (this.activeProcesses.get(panelId) !== script) return;
      // A text of 2,500 characters becomes pieces of 1,000, 1,000 and 500. An empty one matches
      // nothing and is dropped.
      for (const piece of content.match(PIECES) ?? []) {
        this.inBackground('Showing output', () => this.handleOutput(panelId, sessionId, piece, type));
      }
    };
    // With the encoding set, a character whose bytes fall into two chunks arrives whole.
    child.stdout.setEncoding('utf8').on('data', (text: string) => show(text, 'stdout'));
    child.stderr.setEncoding('utf8').on('data', (text: string) => show(text, 'stderr'));
    const isClosed = new Promise((resolve) => child.once('close', resolve));
    const end = (code: number | null) =>
      this.inBackground('Ending a script', async () => {
        // The exit can come before the last output has been read; close comes once both pipes have
        // ended. What is printed after this wait is dropped, because taking the end removes the
        // entry.
        await Promise.race([isClosed, wait(LAST_WORDS_MS)]);
        await this.takeEnd(panelId, script, code);
      });
    child.once('exit', end);
    child.once('error', (error) => {
      // Shown before the end, so that the reason stands in the log ahead of the exit message.
      show(error.message, 'stderr');
      end(null);
    });
  }

  private async takeEnd(panelId: string, script: ActiveScript, code: number | null): Promise<void> {
    const { sessionId, owner } = script;
    // No entry means that the script was stopped, and its end is still recorded. Its own entry
    // means that it ended by itself.
    const current = this.activeProcesses.get(panelId);
    if (current && current !== script) return; // the panel belongs to the next script already
    const { tracker } = this.deps;
    // The tracker may already name a script in another session, which this end must leave alone.
    if (owner && tracker.getRunningScript()?.sessionId === sessionId) tracker.stop(owner.type, owner.id);
    await this.handleProcessExit(panelId, sessionId, code);
  }

  private tell(panelId: string, sessionId: string, type: string, data: unknown): void {
    const source = { panelId, panelType: 'logs', sessionId };
    const event: PanelEvent = { type, source, data, timestamp: new Date().toISOString() };
    this.deps.pushToPage('panel:event', event);
  }

  /** Nothing for a panel that is gone. */
  private panelOf(panelId: string): LogsPanel | undefined {
    const { panelManager } = this.deps;
    const stored = panelManager.getPanel(panelId);
    if (!stored) this.panels.delete(panelId);
    else if (!this.panels.has(panelId)) {
      // Built once from the stored state and then reused, so that successive pieces add to the
      // same output.
      this.panels.set(panelId, new LogsPanel(panelManager, panelId, stored.state.customState));
    }
    return this.panels.get(panelId);
  }

  private inBackground(what: string, work: () => unknown): void {
    inBackground(`[LogsManager] ${what}`, this.deps.logger, work);
  }
}

/**
 * Without stdin, a script that reads input meets its end at once instead of waiting. The shell's
 * PATH comes after the program's own environment and so replaces the one in there.
 */
function spawnScript({ command, cwd }: ScriptStart): ActiveScript['child'] {
  const { shell, args } = ShellDetector.getShellCommandArgs(command);
  return spawn(shell, args, {
    cwd,
    env: stampSpawnMarker({ ...process.env, PATH: getShellPath() }, cwd),
    stdio: ['ignore', 'pipe', 'pipe'],
    detached: process.platform !== 'win32', // a group of its own, so that it can be ended as a whole
    windowsHide: true,
  });
}

/**
 * Works with the shared tracker, so that scripts started here are known wherever that tracker is
 * asked.
 */
export const logsManager = new LogsManager({
  panelManager,
  tracker: scriptExecutionTracker,
  pushToPage,
  logger: console,
});
