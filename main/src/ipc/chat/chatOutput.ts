import { isHalvoranRunId } from '../../../../shared/utils/runId';
import { isJSONMessage } from '../../services/chats/sessionOutput';
import type { AbstractCliManager, CliOutputEvent } from '../../services/panels/cli/AbstractCliManager';
import { errorMessage } from '../../utils/errorMessage';
import type { ChatServices } from './chatServices';

/** Worth nothing a moment later: pieces of a message that follows whole, and that the agent tries again. */
const isPassing = (data: unknown): boolean =>
  isJSONMessage(data, 'stream_event') || isJSONMessage(data, 'system', 'api_retry');

/**
 * Keeps what the agents of chats put out, from which their conversations are read again. The runs of workflows
 * and the assistant have no panel, and keep theirs themselves.
 */
export function storeChatOutput(
  manager: Pick<AbstractCliManager, 'on'>,
  { panelManager, sessionManager, logger }: Pick<ChatServices, 'panelManager' | 'sessionManager' | 'logger'>,
): void {
  manager.on('output', (output: CliOutputEvent) => {
    const { panelId, sessionId, type, data, timestamp } = output;
    if (isHalvoranRunId(panelId) || isPassing(data)) return;
    const panel = panelManager.getPanel(panelId);
    if (panel?.type !== 'claude' || panel.sessionId !== sessionId) return;
    try {
      sessionManager.addPanelOutput(panelId, { type, data: data ?? '', timestamp });
    } catch (error) {
      logger.error(`[IPC] Failed to store the output of panel ${panelId}:`, { error: errorMessage(error) });
    }
  });
}
