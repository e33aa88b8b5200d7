import type { LogsPanelState } from '../../../../../shared/types/panels';
import { CoalescedWrite } from '../../../utils/coalescedWrite';
import type { PanelManager } from '../../panelManager';

const MAX_PIECES = 1_000;
const WRITE_PAUSE_MS = 250;

/** The newest state of a logs panel. The stored one follows, since a busy script prints faster than we write. */
export class LogsPanel {
  private state: LogsPanelState;
  private readonly write: CoalescedWrite;

  constructor(panelManager: PanelManager, panelId: string, stored: Record<string, unknown>) {
    this.state = { ...emptyState(), ...stored };
    const copy = () => ({ ...this.state, outputBuffer: [...this.state.outputBuffer] });
    this.write = new CoalescedWrite(() => panelManager.updateCustomState(panelId, copy), WRITE_PAUSE_MS);
  }

  // Each of these resolves once its change is stored.

  begin(changes: Partial<LogsPanelState> = {}): Promise<void> {
    this.state = { ...emptyState(), ...changes };
    return this.write.request();
  }

  addOutput(content: string, type: 'stdout' | 'stderr'): Promise<void> {
    const { state } = this;
    const text = content.toLowerCase();
    state.outputBuffer.push(content);
    if (state.outputBuffer.length > MAX_PIECES) state.outputBuffer.shift();
    if (type === 'stderr' || text.includes('error')) state.errorCount += 1;
    if (text.includes('warning')) state.warningCount += 1;
    state.lastActivityTime = new Date().toISOString();
    return this.write.request();
  }

  end(exitCode: number | null): Promise<void> {
    const endTime = new Date().toISOString();
    Object.assign(this.state, { isRunning: false, endTime, exitCode: exitCode ?? undefined });
    return this.write.request();
  }
}

function emptyState(): LogsPanelState {
  return { isRunning: false, outputBuffer: [], errorCount: 0, warningCount: 0 };
}
