/** The prompt of an agent that does one step of a run. It learns nothing else about the run, the step or the others. */
import { resolveStepAgentKey, thoroughnessBudgets } from '../../../../shared/agents';
import {
  flattenStepIds,
  type WorkflowDefinition,
  type WorkflowStep,
} from '../../../../shared/types/workflows';
import type { SolutionThoroughness } from '../../../../shared/utils/thoroughness';
import { LANE_SCRATCH_DIR_ENV } from '../../utils/inheritedLaneEnv';
import { maxAdversarialId } from '../adversarialReviewDoc';
import type { GateRevision, ReviewSteering, StepContext } from './controllerTypes';
import { stepContracts } from './stepContracts';

/** What is absent or blank leaves no trace in the prompt. */
export interface StepPromptInput
  extends Partial<Pick<StepContext, 'gateRevision' | 'laneGuidance' | 'loopbackFeedback' | 'contractError'>> {
  /** A step of the run or one of a lane, which has no `desc`. */
  step: Pick<WorkflowStep, 'id' | 'agent'> & Partial<WorkflowStep>;
  workflowName: string;
  attempt: number;

  /** What the person wrote who started the run without an idea. */
  seedPrompt?: string;
  /** The findings that the run was started with. */
  selectedFindings?: string;
  projectBrief?: string;
  solutionThoroughness?: SolutionThoroughness;
  runOwnedIdeaIds?: readonly string[];
  /** What a person said to each idea at the gate for all of them. */
  ideaDecisions?: string;
  /** What the agent of the step before ended with. */
  previousAnswer?: string;
  /** The tasks of the run's sprint. */
  taskScope?: string;
  designSurfaces?: string;
  /** Whether the run's tasks are made together with its epics. */
  mergedDecomposition?: boolean;
  bootstrapProtectedPaths?: readonly string[];
  /** What the run reported as its "compound-recommendations" and "verify-runbook", for the steps that carry them out. */
  recommendations?: string;
  runbookProposal?: string;
  approveRunbookResolution?: string;

  /** The task of a lane; people know it by its ref. */
  item?: { id: string; ref?: string };
  /** What earlier steps of the lane said they changed. */
  laneFiles?: readonly string[];

  /** What a person has answered to agents that did this step before. */
  earlierAnswers?: string;
  /** What a person told every agent of this step. */
  stepGuidance?: string;
  /** What the supervisor tells this attempt alone. */
  retryGuidance?: string;
}

/** What stays the same comes first, what is new this time comes last. */
export function composeStepPrompt(input: StepPromptInput): string {
  const sections = [
    ...assignment(input),
    ...surroundings(input),
    ...(input.item ? [laneTask(input.item, input.laneFiles ?? [])] : []),
    input.designSurfaces,
    ...stepContracts(input),
    ...newThisTime(input),
  ];
  return sections.filter((section) => section?.trim()).join('\n\n');
}

/** True for runs whose tuning leaves out the step that makes the tasks. */
export function definitionMergesDecomposition(definition: WorkflowDefinition | null): boolean {
  const stepIds = flattenStepIds(definition);
  return stepIds.includes('epics') && !stepIds.includes('tasks');
}

function assignment({ step, workflowName, attempt, item }: StepPromptInput): string[] {
  const { id, name = id, agent, desc } = step;
  return [
    `# ${name} (id: \`${id}\`)

You do this one step of the workflow "${workflowName}", in this worktree. Others do the steps before and after it.

- A sub-agent named here knows nothing of this text. Give it all that it needs.
- Only you call tools named \`halvoran_…\`. Sub-agents hand back text, and you record it.
- When the step cannot be done, say in your last message what is in the way.`,
    desc || (item ? laneAssignment(agent) : `Have \`halvoran-${agent}\` do this step.`),
    attempt > 1 && !item
      ? `This is attempt ${attempt}. Look at what the one before has left, and go on from there.`
      : '',
  ];
}

function laneAssignment(agent: string): string {
  return `Have \`halvoran-${agent}\` do this for the task below. Give it the text of the task with its ref, the rules under "Your
task", and whatever is said further down about this task.

End with its answer, whole and unchanged, and with nothing before or after it: verdict lines and sections are read from it.`;
}

function surroundings(input: StepPromptInput): string[] {
  const { solutionThoroughness: level, runOwnedIdeaIds = [] } = input;
  return [
    section('# What the person asked for', input.seedPrompt),
    section('# Selected findings', input.selectedFindings),
    section('# Project brief', input.projectBrief),
    level ? thoroughness(level, input.step) : '',
    section('## Run-owned idea scope', runOwnedIdeaIds.length > 0 ? ideaScope(runOwnedIdeaIds) : ''),
    section('# Sprint tasks', input.taskScope),
    // A revision quotes the review that the step before has just written.
    section('## What the step before ended with', input.gateRevision ? '' : input.previousAnswer),
  ];
}

function thoroughness(level: SolutionThoroughness, { id, agent }: StepPromptInput['step']): string {
  const agentKey = resolveStepAgentKey(id, agent);
  const budget = (agentKey && thoroughnessBudgets[agentKey]?.[level]) ?? '';
  return `# Solution thoroughness: ${level}\n\n${budget}`.trim();
}

function ideaScope(ideaIds: readonly string[]): string {
  return `This step works on these ideas and no others. \`halvoran_get_task\` has their text.

${ideaIds.map((id) => `- \`${id}\``).join('\n')}`;
}

function laneTask({ id, ref }: { id: string; ref?: string }, files: readonly string[]): string {
  const changed =
    files.length > 0
      ? `\n\nIts lane has changed these files so far:\n\n${files.map((path) => `- \`${path}\``).join('\n')}`
      : '';
  return `## Your task

${ref ? `${ref} (\`${id}\`)` : `\`${id}\``}. \`halvoran_get_task\` has its text. Agents work on other tasks in this worktree at the same time, so:

- Change and judge only what belongs to this task. Never stash, reset or switch branches.
- Commit files by their names, and name the task's ref in each commit message: by that, others find its change.
- Build and test below the folder in \`$${LANE_SCRATCH_DIR_ENV}\` when it is set. Never commit build output.${changed}`;
}

function newThisTime(input: StepPromptInput): string[] {
  return [
    input.gateRevision ? revision(input.gateRevision, input.step) : '',
    section('## What the person has answered at this step already', input.earlierAnswers),
    section('## Why this task came back', input.loopbackFeedback),
    section("## The supervisor's guidance for this task", input.laneGuidance),
    section('## Operator guidance', input.stepGuidance),
    section('## Supervisor retry guidance (this attempt only)', input.retryGuidance),
    section('## Your last answer could not be used', input.contractError),
  ];
}

function revision(asked: GateRevision, step: StepPromptInput['step']): string {
  const { source, note, reviewMarkdown: review } = asked;
  const quoted = review?.trim() ? reviewRevision(asked, review, step) : '';
  // A review that sent the walk back by itself has its blocking entries as its note.
  const isQuoted = quoted && source === 'adversarial-review';
  return [quoted, isQuoted ? '' : section('## Revision requested', note)].filter(Boolean).join('\n\n');
}

function reviewRevision(asked: GateRevision, review: string, step: StepPromptInput['step']): string {
  const isReviewer = resolveStepAgentKey(step.id, step.agent) === 'adversarial-review';
  const spentIds = maxAdversarialId(review);
  const told = isReviewer
    ? `This is the review before yours. Say under "Prior entries" what became of each entry. New ones begin with AR-${spentIds + 1}.`
    : 'The design was reviewed and has to change. Settle the blocking entries as far as they concern this step, and keep the rest.';
  return [
    '## Adversarial review: revision requested',
    told,
    review,
    ...(asked.steering ? [steering(asked.steering)] : []),
  ]
    .filter(Boolean)
    .join('\n\n');
}

/** Stands behind the review, which it outranks. */
function steering({ address, setAside, guidance }: ReviewSteering): string {
  if (address.length === 0 && setAside.length === 0) return '';
  const lines = ["The supervisor's steering — authoritative, outranks the review where they disagree:"];
  if (address.length > 0) {
    const ids = address.map((id) => `\`${id}\``).join(', ');
    lines.push(`ADDRESS ${ids}${guidance?.trim() ? ` (${guidance.trim()})` : ''}.`);
  }
  if (setAside.length > 0) {
    const entries = setAside.map(({ id, reason }) => `\`${id}\` (${reason.trim() || 'no reason given'})`);
    lines.push(
      `SET ASIDE ${entries.join(', ')}: do not spend this lap on them; they are already filed as findings.`,
      'Reviewer: list set-aside ids under `### Prior entries` as `set-aside`; do not re-raise them as blocking.',
    );
  }
  return lines.join('\n\n');
}

function section(heading: string, text: string | undefined): string {
  return text?.trim() ? `${heading}\n\n${text}` : '';
}
