import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { bareModelId } from '../../../../../shared/agents';
import type { DatabaseLike, LoggerLike } from '../../../../../shared/types/seams';
import {
  type EffectiveAgent,
  renderAgentMarkdown,
  resolveRunEffectiveAgents,
} from '../../../orchestrator/agents';
import { errorMessage } from '../../../utils/errorMessage';
import { writeOwnFile } from '../../../utils/writeOwnFile';
import { isModelUsable } from '../../modelAvailabilityService';
import { bundleFolder } from './workflowBundleWriter';

/**
 * Writes every agent of the run's project into the worktree, where Claude Code finds it by its name. Agents that are
 * no longer there keep their files until `WorkflowBundleWriter` removes them all.
 *
 * Keep the files out of git first, with `ensureBundleExcluded`. A failure is logged and must not keep an agent from
 * starting.
 */
export function installAgentOverlay(
  db: DatabaseLike,
  runId: string,
  worktreePath: string,
  logger: LoggerLike,
): void {
  try {
    const agents = resolveRunEffectiveAgents(db, runId, logger);
    if (agents.length === 0) return;
    const folder = bundleFolder(worktreePath, 'agents');
    mkdirSync(folder, { recursive: true });
    for (const agent of agents) {
      writeOwnFile(join(folder, `halvoran-${agent.agentKey}.md`), documentOf(agent));
    }
    logger.debug('[AgentOverlay] installed effective agent overlay', {
      worktreePath,
      written: agents.length,
    });
  } catch (error) {
    logger.warn(`[AgentOverlay] overlay failed for runId=${runId}: ${errorMessage(error)}`);
  }
}

function documentOf(agent: EffectiveAgent): string {
  const { rawContent, model } = agent;
  return rawContent ?? renderAgentMarkdown({ ...agent, model: bareModelId(model, isModelUsable) });
}
