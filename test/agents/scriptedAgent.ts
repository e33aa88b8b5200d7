import type { CliSpawnOptions } from '../../main/src/services/panels/cli/AbstractCliManager';
import { ScriptedTerminal } from './scriptedTerminal';

/**
 * A structured agent whose turns last until the test ends them. Like the real ones it takes no other turn before the
 * promise of the last has settled, which is after everybody has heard of its end.
 */
export class ScriptedAgent extends ScriptedTerminal {
  readonly spawns: CliSpawnOptions[] = [];
  /** Why the next turns are refused. */
  refusal: string | undefined;
  private readonly endings = new Map<string, (exitCode: number) => void>();

  override spawnCliProcess = async (spawn: CliSpawnOptions): Promise<void> => {
    const { panelId, sessionId, worktreePath } = spawn;
    if (this.endings.has(panelId)) throw new Error(`already running for spawn ${panelId}`);
    if (this.refusal) throw new Error(this.refusal);
    this.spawns.push(spawn);
    const ended = new Promise<number>((end) => this.endings.set(panelId, end));
    this.processes.set(panelId, { panelId, sessionId, worktreePath });
    this.tell('spawned', { panelId, sessionId });
    const exitCode = await ended;
    this.processes.delete(panelId);
    this.tell('exit', { panelId, sessionId, exitCode, signal: null });
    this.endings.delete(panelId);
  };

  say(panelId: string, sessionId: string, text: string): void {
    const message = { role: 'assistant', content: [{ type: 'text', text }] };
    const data = { type: 'assistant', message };
    this.tell('output', { panelId, sessionId, type: 'json', data, timestamp: new Date() });
  }

  endTurn(panelId: string, exitCode = 0): void {
    this.endings.get(panelId)?.(exitCode);
  }

  override stopPanel = async (panelId?: string) => this.endTurn(panelId ?? '', 1);
}
