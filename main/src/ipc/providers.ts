/*
 * Answers the page's questions about whether an agent tool is installed and signed in. All
 * channels end in one `detect` function, which picks a probe from a table by provider, hands it
 * the dependencies and wraps its result in an envelope. A provider without a probe is refused by
 * name, and a probe that throws becomes a refusal carrying its own message. The guarded table
 * lookup and the Codex check are exported, so other modules can apply the same rules.
 */
import { AGENT_PROVIDER_LABELS, type AgentProvider, isAgentProvider } from '../../../shared/agents';
import type { ToolDetection } from '../../../shared/types/onboardingDetection';
import type { LoggerLike } from '../../../shared/types/seams';
import type { ConfigManager } from '../services/configManager';
import { type CodexSdkManagerLike, isCodexSdkManagerLike } from '../services/panels/laneSeams';
import { detectOmpAccount } from '../services/panels/omp';
import { detectPiAccount } from '../services/panels/pi';
import type { Messaging } from '../shell';
import { detectClaudeBinary, detectClaudeCredentials } from '../utils/claudeDetection';
import { type LaneManagers, managerOfLane } from './chat/laneManagers';
import { answeringWithReason, answerRequests, refuse } from './requests';

export type CodexAccess = Pick<LaneManagers<object>, 'codexSdkManager'>;

export interface ProviderDetectionDeps extends CodexAccess {
  configManager: Pick<ConfigManager, 'getConfig'>;
  logger: LoggerLike;
}

/**
 * Partial on purpose of the type: a provider may lack an entry, and `detect` then refuses it.
 * Probes may throw, since their caller turns errors into refusals.
 */
const PROBES: Partial<Record<AgentProvider, (deps: ProviderDetectionDeps) => Promise<ToolDetection>>> = {
  claude: async ({ configManager }) => {
    // Both lookups run at once, so the account is reported even when the program itself is not
    // found.
    const [runtime, account] = await Promise.all([
      detectClaudeBinary(configManager.getConfig().claudeExecutablePath),
      detectClaudeCredentials(),
    ]);
    // The program is judged before the account: credentials without a program give
    // 'not-installed', a program without credentials gives 'signed-out', and only both together
    // give 'detected'.
    const state = !runtime.found ? 'not-installed' : account.found ? 'detected' : 'signed-out';
    return { state, runtime, account };
  },
  // `requireCodex` can throw before any promise exists. The async operation in `detect` turns that
  // into a rejection too, so its message reaches the page.
  codex: (deps) => requireCodex(deps).detectChatGptAccount(),
  omp: () => detectOmpAccount(),
  pi: () => detectPiAccount(),
};

/** Tells which agent tools are installed and signed in, for people who start with the program. */
export function registerProviderHandlers(
  messaging: Pick<Messaging, 'handle'>,
  deps: ProviderDetectionDeps,
): void {
  const detect = (provider: AgentProvider) =>
    answeringWithReason(deps.logger, 'Failed to look for the agent tool', async () => {
      const probe = ofProvider(PROBES, provider);
      return probe
        ? { success: true as const, data: await probe(deps) }
        : refuse(`${providerName(provider)} cannot be used in Halvoran yet.`);
    });
  answerRequests(messaging, {
    'providers:detect': detect,
    'claude:detect': () => detect('claude'),
    'codex:detect': () => detect('codex'),
  });
}

const providerName = (provider: string): string =>
  isAgentProvider(provider) ? AGENT_PROVIDER_LABELS[provider] : `"${provider}"`;

/** The page names the provider, and may name anything. */
export function ofProvider<Value>(
  table: Partial<Record<AgentProvider, Value>>,
  provider: AgentProvider,
): Value | undefined {
  // An own-property check, because a name such as 'constructor' would otherwise find a function
  // inherited from Object.prototype and pass for an entry.
  return Object.hasOwn(table, provider) ? table[provider] : undefined;
}

export function requireCodex(services: CodexAccess): CodexSdkManagerLike {
  const manager = managerOfLane<object>(services, 'codex-sdk');
  // A manager that is absent and one without the expected shape end in the same error, so callers
  // never receive null.
  if (manager && isCodexSdkManagerLike(manager)) return manager;
  throw new Error('Codex cannot be used in Halvoran yet.');
}
