/** What the agent that leads a run is told at the start of its next turn. */
import type { LoggerLike } from '../../../../shared/types/seams';
import type { Workflow, WorkflowRunRow } from '../../../../shared/types/workflowRows';
import type { SeedFinding } from '../inbox/findings';
import { renderWorkflowPromptForRuntime } from '../prompts/runtimeEnvelopes';
import type { WorkflowPrompt } from '../workflowPrompt';
import { parseSeedIds, renderIdeasBlock, renderSelectedFindings } from './seedBlocks';
import { buildSeedTasksBlock, paragraphs, type SeedItemReader } from './seedTasksBlock';

export const RESUME_CONTINUE_PROMPT =
  'Your work on this run was interrupted. Look at where it stands, then go on from exactly there.';

/** What somebody wants the next turn to be about. Without anything, it is the first one of the run. */
export interface StagedTurn {
  /** Wins over `isResume`: a person's own words say best how to go on. */
  nudge?: { text: string; isHidden: boolean };
  isResume?: boolean;
}

/** The run's seeds. Whatever cannot be read is left out. */
export interface SeedReaders {
  ideaBodyReader?: SeedItemReader;
  sprintLaneTaskIds?: { listLaneTaskIds(batchId: string): string[] };
  findingReader?: { read(id: string): SeedFinding | null };
}

export interface TurnPromptDeps extends SeedReaders {
  promptReader?: { read(workflow: Workflow, run: WorkflowRunRow): WorkflowPrompt };
  logger: LoggerLike;
}

export interface TurnPrompt extends WorkflowPrompt {
  hidePromptFromTranscript: boolean;
  /** Whether the turn belongs to the conversation that the run has had so far. */
  isResumed: boolean;
}

export function composeTurnPrompt(
  run: WorkflowRunRow,
  workflow: Workflow,
  { nudge, isResume }: StagedTurn,
  deps: TurnPromptDeps,
): TurnPrompt {
  if (nudge || isResume) {
    return {
      prompt: nudge ? nudge.text : RESUME_CONTINUE_PROMPT,
      systemPromptAppend: appendOf(run, workflow, deps),
      hidePromptFromTranscript: nudge ? nudge.isHidden : true,
      isResumed: true,
    };
  }
  if (!deps.promptReader) throw new Error('The documents of workflows cannot be read.');
  const { prompt, systemPromptAppend } = deps.promptReader.read(workflow, run);
  const wish = run.seed_prompt?.trim();
  const whole = paragraphs(
    buildSeedBlock(run, deps),
    wish && `# What the person asked for\n\n${wish}`,
    prompt,
  );
  const rendered = renderWorkflowPromptForRuntime(
    { prompt: whole, systemPromptAppend },
    { provider: run.agent_provider, runtime: run.agent_runtime, turnKind: 'launch' },
  );
  return { ...rendered, hidePromptFromTranscript: true, isResumed: false };
}

/** A conversation keeps what was said, not what its agent was set up with. */
function appendOf(run: WorkflowRunRow, workflow: Workflow, { promptReader, logger }: TurnPromptDeps): string {
  try {
    return promptReader?.read(workflow, run).systemPromptAppend ?? '';
  } catch (error) {
    logger.warn(`[RunExecutor] run ${run.id} goes on without the rules of its workflow: ${String(error)}`);
    return '';
  }
}

/** What the run is to work on: the tasks of its sprint, else its ideas, else the findings it was given. */
function buildSeedBlock(run: WorkflowRunRow, deps: TurnPromptDeps): string | null {
  return sprintBlock(run, deps) ?? ideasBlock(run, deps) ?? findingsBlock(run, deps);
}

function sprintBlock(
  { batch_id: batchId }: WorkflowRunRow,
  { sprintLaneTaskIds, ideaBodyReader, logger }: TurnPromptDeps,
): string | null {
  if (!batchId || !sprintLaneTaskIds || !ideaBodyReader) return null;
  const tasks = buildSeedTasksBlock(batchId, sprintLaneTaskIds, ideaBodyReader, logger);
  return tasks && `# Sprint tasks\n\n${tasks}`;
}

function ideasBlock(run: WorkflowRunRow, { ideaBodyReader, logger }: TurnPromptDeps): string | null {
  if (!ideaBodyReader) return null;
  const listed = parseSeedIds(run.seed_idea_ids, (reason) =>
    logger.warn(`RunExecutor.buildSeedIdeaBlock: could not parse seed_idea_ids for run ${run.id}: ${reason}`),
  );
  const ids = listed ?? (run.seed_idea_id ? [run.seed_idea_id] : []);
  return renderIdeasBlock(
    ids.flatMap((id) => {
      const idea = ideaBodyReader.read(id);
      return idea ? { id, idea } : [];
    }),
  );
}

function findingsBlock(run: WorkflowRunRow, { findingReader, logger }: TurnPromptDeps): string | null {
  if (!findingReader) return null;
  const ids = parseSeedIds(run.seed_finding_ids, (reason) =>
    logger.warn(`[RunExecutor] could not parse seed_finding_ids for run ${run.id}: ${reason}`),
  );
  const findings = (ids ?? []).flatMap((id) => findingReader.read(id) ?? []);
  return findings.length > 0 ? `# Selected findings\n\n${renderSelectedFindings(findings)}` : null;
}
