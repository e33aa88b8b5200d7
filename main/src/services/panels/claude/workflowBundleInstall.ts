import { DEFAULT_FAN_OUT_DISPATCH, type FanOutDispatch } from '../../../../../shared/types/executionModel';
import type { DatabaseLike, LoggerLike } from '../../../../../shared/types/seams';
import { flattenSteps, resolveWorkflowDefinition } from '../../../../../shared/types/workflows';
import { statement } from '../../../database/statement';
import { resolveWorkflowBundle } from '../../../orchestrator/builtInWorkflows';
import { renderFanOutBatchScripts, type StageScript } from '../../../orchestrator/prompts/stageScripts';
import { resolveRunFrozenSpec } from '../../../orchestrator/specHash';
import { errorMessage } from '../../../utils/errorMessage';
import { isWithin } from '../../../utils/isWithin';
import { ensureGitExcludeEntries } from '../../git/gitExclude';
import { installAgentOverlay } from './agentOverlayWriter';
import { agentConfigFolder } from './agentSettings';
import { bundlePattern, type WorkflowBundleWriter } from './workflowBundleWriter';

/**
 * Gives the run's worktree what Claude Code needs to work on the run. Never fails: with fewer files an agent still
 * starts. Only terminals are told to dispatch by "workflow", so other runtimes get no scripts.
 */
export async function installWorkflowBundle(
  db: DatabaseLike,
  writer: WorkflowBundleWriter,
  runId: string,
  worktreePath: string,
  logger: LoggerLike,
  dispatch: FanOutDispatch = DEFAULT_FAN_OUT_DISPATCH,
): Promise<void> {
  try {
    const scripts = dispatch === 'workflow' ? resolveStageScripts(db, runId, logger) : [];
    if (!isWithin(worktreePath, agentConfigFolder())) {
      const patterns = scripts.length > 0 ? [bundlePattern('scripts')] : [];
      await ensureBundleExcluded(worktreePath, patterns, logger);
    }
    const { commands, agents } = resolveWorkflowBundle(getRunWorkflowPath(db, runId, logger));
    writer.write(worktreePath, { commands, agents, scripts });
    // Last, since the project's version of an agent takes the place of the one that its workflow brings.
    installAgentOverlay(db, runId, worktreePath, logger);
  } catch (error) {
    logger.warn(`[WorkflowBundleInstall] install failed for runId=${runId}: ${errorMessage(error)}`);
  }
}

/** Comes before the first of our files, so that none shows among the changes of a worktree. */
export async function ensureBundleExcluded(
  worktreePath: string,
  patterns: readonly string[],
  logger: LoggerLike,
): Promise<void> {
  const lines = [bundlePattern('commands'), bundlePattern('agents'), ...patterns];
  await ensureGitExcludeEntries(worktreePath, lines, { logger, label: '[WorkflowBundleInstall]' });
}

const documentOfRun = statement<[runId: string], { path: string | null }>(`
  SELECT workflows.workflow_path AS path
  FROM workflow_runs JOIN workflows ON workflows.id = workflow_runs.workflow_id
  WHERE workflow_runs.id = ?`);

function getRunWorkflowPath(db: DatabaseLike, runId: string, logger: LoggerLike): string | null {
  try {
    return documentOfRun(db).get(runId)?.path ?? null;
  } catch (error) {
    const reason = errorMessage(error);
    logger.warn(`[WorkflowBundleInstall] workflow_path lookup failed for runId=${runId}: ${reason}`);
    return null;
  }
}

/** From the definition that the run began with: its prompt names the scripts of exactly that one. */
function resolveStageScripts(db: DatabaseLike, runId: string, logger: LoggerLike): StageScript[] {
  try {
    const frozen = resolveRunFrozenSpec(db, runId);
    if (!frozen) return [];
    const definition = resolveWorkflowDefinition(frozen.workflowName, frozen.specJson);
    return renderFanOutBatchScripts(frozen.workflowName, flattenSteps(definition));
  } catch (error) {
    const reason = errorMessage(error);
    logger.warn(`[WorkflowBundleInstall] stage-script render failed for runId=${runId}: ${reason}`);
    return [];
  }
}
