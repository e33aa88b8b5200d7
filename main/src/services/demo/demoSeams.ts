import type { RuntimeToolId } from '../cliToolRegistry';
import type { CodexSdkManagerLike, OmpSdkManagerLike, TerminalManagerLike } from '../panels/laneSeams';

const dropped = () => {};

const terminalDemoSeams: TerminalManagerLike = { relayUserTurn: dropped, resizePanel: dropped };

const ompSdkDemoSeams: OmpSdkManagerLike = {
  setHalvoranMcpRuntimeConfig: dropped,
  setQuestionRouterProvider: dropped,
};

/** Stopping a turn is the demo agent's own. */
const codexSdkDemoSeams: Omit<CodexSdkManagerLike, 'abortInFlightTurn'> = {
  ...ompSdkDemoSeams,
  setApprovalRouterProvider: dropped,
  getCodexModelCatalog: () => demoSeamUnavailable('getCodexModelCatalog'),
  detectChatGptAccount: () => demoSeamUnavailable('detectChatGptAccount'),
  readRateLimits: () => demoSeamUnavailable('readRateLimits'),
};

/**
 * What a demo agent offers in place of single lanes: what it is given it drops, and what only the vendor's program
 * could answer it refuses.
 */
export const DEMO_SEAMS: Partial<Record<RuntimeToolId, object>> = {
  'codex-sdk': codexSdkDemoSeams,
  'codex-pty': terminalDemoSeams,
  'omp-sdk': ompSdkDemoSeams,
  'omp-pty': terminalDemoSeams,
};

async function demoSeamUnavailable(seam: string): Promise<never> {
  throw new Error(`${seam} is unavailable in demo mode`);
}
