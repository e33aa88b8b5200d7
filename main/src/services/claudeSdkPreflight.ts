import { AgentProviderDisabledError } from '../../../shared/agents';
import { detectClaudeCredentials } from '../utils/claudeDetection';
import { shellPathKnown } from '../utils/shellPath';
import type { ConfigManager } from './configManager';
import { isDemoBootActive } from './demo/demoBoot';
import { findClaudeExecutable } from './panels/claude/sdkQuery';

export type SessionPreflight =
  | { ok: true }
  | {
      ok: false;
      reason: 'provider_disabled' | 'claude_not_detected' | 'interactive_pty_only';
      /** For the user, as it stands. */
      message: string;
    };

/** Comes before every session that can run on the structured Claude lane only. */
export async function runClaudeSdkSessionPreflights(
  settings: Pick<ConfigManager, 'isAgentProviderEnabled' | 'isInteractivePtyOnly' | 'getConfig'>,
): Promise<SessionPreflight> {
  if (isDemoBootActive()) return { ok: true }; // its agents need nothing of this
  // First, so that a provider that was switched off is never reported as ready.
  if (!settings.isAgentProviderEnabled('claude')) {
    const { message } = new AgentProviderDisabledError('claude', 'this session');
    return { ok: false, reason: 'provider_disabled', message };
  }
  const missing = await findMissingPart(settings.getConfig().claudeExecutablePath);
  if (missing) return { ok: false, reason: 'claude_not_detected', message: missing };
  if (settings.isInteractivePtyOnly()) {
    const message =
      'Your settings allow Claude in its terminal only, and this kind of session cannot run there. Change that in Settings → General to continue.';
    return { ok: false, reason: 'interactive_pty_only', message };
  }
  return { ok: true };
}

async function findMissingPart(configuredPath: string | undefined): Promise<string | null> {
  const { found } = await detectClaudeCredentials();
  if (!found) return 'Nobody is signed in to Claude. Sign in under Settings → Integrations to continue.';
  await shellPathKnown();
  if (findClaudeExecutable(configuredPath)) return null;
  return 'Claude Code was not found on this computer. Install it, or set its path under Settings → Integrations.';
}
