/*
 * Runs each prompt as a shell script with `/bin/sh -c` in place of an agent. What the process
 * prints goes out unparsed as `pty-output` events, with the session's id doubling as the run's id.
 * The panel methods resolve without doing anything, unless a subclass replaces them.
 */
import { AbstractCliManager, type PtyHandle } from '../../main/src/services/panels/cli/AbstractCliManager';

/** A terminal lane whose agent is the shell script that stands in the prompt. */
export class ScriptedTerminal extends AbstractCliManager {
  getCliToolName = () => 'Scribe';
  getAgentProvider = () => 'claude' as const;
  testCliAvailability = async () => ({ available: true });
  override buildCommandArgs = ({ prompt }: { prompt: string }) => ['-c', prompt];
  override getCliExecutablePath = async () => '/bin/sh';
  startPanel = async () => {};
  continuePanel = async () => {};
  stopPanel = async () => {};
  restartPanelWithHistory = async () => {};

  override parseCliOutput = (data: string, panelId: string, sessionId: string) => {
    this.tell('pty-output', {
      panelId,
      sessionId,
      runId: sessionId,
      type: 'pty',
      data,
      timestamp: new Date(),
    });
    // Nothing is left for the caller to handle, as the raw chunk has been told above.
    return [];
  };

  resizePanel(panelId: string, cols: number, rows: number): void {
    (this.getProcess(panelId)?.process as PtyHandle | undefined)?.resize(cols, rows);
  }
}
