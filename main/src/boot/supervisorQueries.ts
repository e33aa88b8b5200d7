/*
 * Sends each supervisor question either to Claude or to Codex and hides the choice behind one pair
 * of functions. Both ask findLoneCodex anew for every question: without a result the Claude query
 * takes over, otherwise the Codex it found is asked.
 */
import type { AppServices } from '../ipc/services';
import {
  ANSWER_TIMEOUT_MS,
  CONSULT_TIMEOUT_MS,
  type MonitorStructuredQuery,
  type MonitorTextQuery,
  makeSdkStructuredQuery,
  makeSdkTextQuery,
} from '../orchestrator/programmatic/monitor/monitorQueries';
import { askClaudeOnce, findClaudeExecutable } from '../services/panels/claude';
import { findLoneCodex } from './loneCodex';

interface SupervisorQueries {
  structuredQuery: MonitorStructuredQuery;
  textQuery: MonitorTextQuery;
}

/** How the supervisors of runs think: with Claude, and with Codex for people who have no other agent. */
export function createSupervisorQueries(
  services: Pick<AppServices, 'configManager' | 'codexSdkManager'>,
): SupervisorQueries {
  // Handed over as a function, so the query makers decide when the configured path is read.
  const executable = () => findClaudeExecutable(services.configManager.getConfig().claudeExecutablePath);
  const askClaude: SupervisorQueries = {
    structuredQuery: makeSdkStructuredQuery(executable, askClaudeOnce),
    textQuery: makeSdkTextQuery(executable, askClaudeOnce),
  };
  return {
    async structuredQuery(question) {
      const codex = await findLoneCodex(services);
      if (!codex) return askClaude.structuredQuery(question);
      // Codex answers both kinds through the same askAgent; the two routes differ in their time
      // limit and in the field they take from its answer.
      return (await codex.askAgent({ ...question, timeoutMs: CONSULT_TIMEOUT_MS })).structured;
    },
    async textQuery(question) {
      const codex = await findLoneCodex(services);
      if (!codex) return askClaude.textQuery(question);
      return (await codex.askAgent({ ...question, timeoutMs: ANSWER_TIMEOUT_MS })).text;
    },
  };
}
