import { isAgentProviderAllowed } from '../../../shared/agents';
import type { AppServices } from '../ipc/services';
import { findClaudeExecutable } from '../services/panels/claude';
import type { CodexAnswer, CodexQuestion } from '../services/panels/codex/codexQuestion';
import { type AnsweringAgent, isAnsweringAgent } from '../services/panels/laneSeams';
import { detectClaudeCredentials } from '../utils/claudeDetection';
import { inEmptyFolder } from '../utils/emptyFolder';
import { shellPathKnown } from '../utils/shellPath';

type Services = Pick<AppServices, 'configManager' | 'codexSdkManager'>;

/** Codex, where people have no other agent: Claude is switched off, missing or not signed in. */
export async function findLoneCodex(services: Services): Promise<AnsweringAgent | undefined> {
  const { configManager, codexSdkManager: codex } = services;
  await shellPathKnown();
  const hasClaude =
    isAgentProviderAllowed('claude') &&
    findClaudeExecutable(configManager.getConfig().claudeExecutablePath) &&
    (await detectClaudeCredentials()).found;
  if (hasClaude || !isAgentProviderAllowed('codex') || !codex || !isAnsweringAgent(codex)) return undefined;
  const { state } = await codex.detectChatGptAccount();
  return state === 'detected' ? codex : undefined;
}

/** The answer of a lone Codex that sees nothing but the question. Undefined where Claude is the one to ask. */
export async function askLoneCodex(
  services: Services,
  question: Omit<CodexQuestion, 'cwd'>,
): Promise<CodexAnswer | undefined> {
  const codex = await findLoneCodex(services);
  return codex && inEmptyFolder((cwd) => codex.askAgent({ ...question, cwd }));
}
