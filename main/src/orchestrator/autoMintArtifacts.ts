/**
 * Gives a run the documents that follow from its ideas, whether or not its agent reports them. Each moment says what
 * the run should have by now. What is there already stays as it is, so a moment may come any number of times, and
 * nothing that fails here reaches the run.
 */
import type { BacklogEntityType } from '../../../shared/types/backlog';
import type { DatabaseLike, LoggerLike } from '../../../shared/types/seams';
import { flattenSteps, resolveWorkflowDefinition } from '../../../shared/types/workflows';
import { statement } from '../database/statement';
import { errorMessage } from '../utils/errorMessage';
import {
  type MintTarget,
  mintApproveIdeasForBatch,
  mintArchDesigns,
  mintDecomposedStories,
  mintIdeaSpecs,
  mintIdeaSummaryForOwnedIdeas,
} from './artifacts/ideaDocuments';
import { makeLoggerLike } from './loggerLike';
import { resolveRunFrozenSpec } from './specHash';

const FLOW_LABELS: Record<string, string> = { planner: 'Plan', sprint: 'Sprint', ship: 'Ship' };

/** When the first step of a run begins: its ideas may have been planned before. */
export function handleRunStart(db: DatabaseLike, runId: string, logger?: LoggerLike): Promise<void> {
  return minting(db, runId, logger, async (target, { name }) => {
    const flow = FLOW_LABELS[name];
    if (!flow) return;
    const origin = `${flow} · run start`;
    await mintIdeaSpecs(target, origin);
    await mintDecomposedStories(target, origin);
    await mintIdeaSummaryForOwnedIdeas(target, origin);
    await mintArchDesigns(target, origin);
  });
}

/** By step. */
const STEP_ORIGIN: Record<string, string> = {
  context: 'Plan · get context',
  architecture: 'Refine · architecture design',
  epics: 'Plan · decomposition',
  tasks: 'Plan · decomposition',
};

const ARCH_DESIGN_WORKFLOWS: ReadonlySet<string> = new Set(['planner', 'ship']);

export function handleStepCompletion(
  db: DatabaseLike,
  runId: string,
  stepId: string,
  logger?: LoggerLike,
): Promise<void> {
  return minting(db, runId, logger, async (target, { name, status }) => {
    // A run that fails reports its last step as done, too.
    if (status === 'failed' || status === 'canceled') return;
    const definition = resolveWorkflowDefinition(name, resolveRunFrozenSpec(db, runId)?.specJson);
    const step = flattenSteps(definition).find(({ id }) => id === stepId);
    const atype = step?.outputArtifact?.atype;
    const origin = STEP_ORIGIN[stepId] ?? null;
    if (atype === 'idea-spec' && name === 'planner') await mintIdeaSpecs(target, origin);
    if (atype === 'decomposed-stories' && name === 'planner') await mintDecomposedStories(target, origin);
    if (atype === 'arch-design' && ARCH_DESIGN_WORKFLOWS.has(name)) await mintArchDesigns(target, origin);
  });
}

/** After a run has written to the board, and before a person is asked about its ideas. */
export function handleEntityWrite(
  db: DatabaseLike,
  runId: string,
  type: BacklogEntityType,
  logger?: LoggerLike,
): Promise<void> {
  return minting(db, runId, logger, async (target, { name }) => {
    if (name !== 'planner') return;
    if (type === 'idea') {
      await mintIdeaSpecs(target, 'Plan · idea spec');
      await mintArchDesigns(target, 'Refine · architecture design');
    } else {
      await mintDecomposedStories(target, 'Plan · decomposition');
    }
    if (type !== 'epic') await mintIdeaSummaryForOwnedIdeas(target, 'Plan · idea summary');
    if (type === 'idea') await mintApproveIdeasForBatch(target, 'Plan · approve ideas');
  });
}

interface RunMeta {
  name: string;
  status: string;
  projectId: number;
}

const runMeta = statement<[runId: string], RunMeta>(`
  SELECT workflows.name, run.status, run.project_id AS projectId
  FROM workflow_runs run JOIN workflows ON workflows.id = run.workflow_id WHERE run.id = ?`);

async function minting(
  db: DatabaseLike,
  runId: string,
  logger: LoggerLike = makeLoggerLike(),
  work: (target: MintTarget, run: RunMeta) => Promise<void>,
): Promise<void> {
  try {
    const run = runMeta(db).get(runId);
    if (run) await work({ db, runId, projectId: run.projectId, logger }, run);
  } catch (error) {
    const context = { runId, error: errorMessage(error) };
    logger.warn('[autoMintArtifacts] the documents of a run were not brought up to date', context);
  }
}
