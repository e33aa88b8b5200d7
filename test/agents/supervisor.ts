import {
  type AskOnce,
  makeSdkStructuredQuery,
  makeSdkTextQuery,
} from '../../main/src/orchestrator/programmatic/monitor/monitorQueries';
import { askClaudeOnce } from '../../main/src/services/panels/claude';
import { temporaryFolder } from '../builders';
import { agentEnvironment, claudeExecutable } from './index';

/** How the supervisor of a run thinks, with the real agent and the scripted model at `modelUrl`. */
export function realQueries(modelUrl: string) {
  const env = agentEnvironment(modelUrl, temporaryFolder());
  const ask: AskOnce = (question) => askClaudeOnce({ ...question, options: { ...question.options, env } });
  return {
    structuredQuery: makeSdkStructuredQuery(claudeExecutable, ask),
    textQuery: makeSdkTextQuery(claudeExecutable, ask),
  };
}
