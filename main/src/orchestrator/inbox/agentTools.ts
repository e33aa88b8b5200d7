/** The tools by which agents report what they noticed, read what is open, and say what became of it. */
import { z } from 'zod';
import { normalizeAgentLabel } from '../../../../shared/agents';
import {
  AGENT_SOURCE_PREFIX,
  RESOLUTION_PREFIX_FIXED,
  RESOLUTION_PREFIX_TRIAGED,
} from '../../../../shared/types/reviews';
import type { DatabaseLike, LoggerLike } from '../../../../shared/types/seams';
import { parsedJson } from '../../../../shared/utils/parsedJson';
import { inBackground } from '../../utils/background';
import { findEntity } from '../backlog/entityTable';
import { resolveBacklogRef } from '../backlogReadModel';
import type { RunCaller } from '../mcpServer/agentCaller';
import { pageOf } from '../mcpServer/answerPages';
import { registerAgentTool, ToolRefusal } from '../mcpServer/toolRegistry';
import { documentText, LONGEST_LIST, noteText, shortText, titleText } from '../mcpServer/toolTexts';
import { resumeRunOf } from '../resolveReviewItemHandler';
import { ReviewItemRouter } from '../reviewItemRouter';
import { selectSessionRunScope } from '../sessionRunScope';
import { selectRun } from '../workflowStore';
import { agentDecision } from './agentDecisions';
import {
  countRunPendingFindings,
  type ProjectFinding,
  type RunFinding,
  selectProjectFindings,
  selectRunFindingsForRuns,
} from './findings';
import { maybeResumeRun } from './gateRunStatus';
import { type ReviewItemRow, readReviewItemRow } from './reviewItemTable';

export interface FindingToolsDeps {
  db: DatabaseLike;
  logger: LoggerLike;
  /** Whether anybody would be at work for a run that goes on. */
  hasActiveExecution?: (runId: string) => boolean;
}

/**
 * Registering needs no router yet. The handlers ask for its instance when they are called, so it
 * must be initialized before the first call, not before this one.
 */
export function registerFindingTools(deps: FindingToolsDeps): void {
  // Both sorts of callers get all three tools. That a chat may not file a decision is enforced in
  // agentDecision.
  const callers = ['flow', 'chat'] as const;

  registerAgentTool({
    name: 'halvoran_report_finding',
    callers,
    access: 'report',
    upfront: true,
    description:
      'Report something a person should know about: a defect, a risk, a break in the build. It appears in the ' +
      'inbox at once and your work goes on. Report each thing once, with severity, category and locations. ' +
      'With kind "decision" a person has to decide before the run can end; payload.gate says about what.',
    input: reportInput,
    // The two paths differ in what the agent waits for: a decision is stored before the answer, a
    // finding after it.
    handler: (args, caller) =>
      args.kind === 'decision' ? fileDecision(deps, args, caller) : fileFinding(deps, args, caller),
  });

  registerAgentTool({
    name: 'halvoran_list_run_findings',
    callers,
    access: 'read',
    upfront: true,
    description:
      'List the findings that are still open: those of your run, or with scope "project" all of the project. ' +
      'When the answer has "next", call again with it for the rest.',
    input: z.object({
      scope: z.enum(['run', 'project']).default('run'),
      next: z.number().int().min(0).default(0).describe('From the answer before.'),
    }),
    handler: (args, caller) => listFindings(deps.db, args, caller),
  });

  registerAgentTool({
    name: 'halvoran_resolve_finding',
    callers,
    access: 'write',
    upfront: true,
    description:
      'Settle a finding: "fixed" when you have mended it, "triaged" when it needs nothing more. Say why in note.',
    input: z.object({
      finding_id: z.string(),
      resolution_kind: z.enum(['fixed', 'triaged']),
      note: noteText.default(''),
    }),
    // Takes all of deps, because settling a blocking finding may set a run going again.
    handler: (args, caller) => resolveFinding(deps, args, caller),
  });
}

/**
 * Counted in characters of the payload's JSON, not in bytes.
 */
const LONGEST_PAYLOAD = 500_000;

/**
 * The payload is loose so that each gate can carry fields of its own beside the gate's name. A
 * finding ignores what is passed there and builds its payload from category, locations and
 * suggested_fix.
 */
const reportInput = z.object({
  kind: z.enum(['finding', 'decision']).default('finding'),
  title: titleText.describe('One line.'),
  body: documentText.optional().describe('Markdown.'),
  severity: z.enum(['info', 'warning', 'error']).optional(),
  blocking: z
    .boolean()
    .default(false)
    .describe('Whether the run must not go on before a person has seen it.'),
  category: shortText.optional().describe('One or two words, such as "build-break".'),
  locations: z
    .array(z.object({ path: shortText, line: z.number().int().optional() }))
    .max(LONGEST_LIST)
    .optional()
    .describe('Paths count from the repository.'),
  suggested_fix: documentText.optional(),
  task_id: shortText.optional().describe('The task at which it was found, by its id or ref.'),
  reported_by: shortText.optional().describe('The sub-agent whose finding you pass on.'),
  payload: z
    .looseObject({ gate: z.string() })
    .refine((payload) => JSON.stringify(payload).length <= LONGEST_PAYLOAD, 'is too long')
    .optional()
    .describe('For decisions only.'),
});
/**
 * The output type has the defaults filled in, so kind and blocking are always set for the
 * handlers.
 */
export type ReportArguments = z.output<typeof reportInput>;

/** More than anybody reads. An agent that reports without end would fill the inbox and the database. */
const MOST_OPEN_FINDINGS = 200;

/** Reports on their way into the database, by their runs. */
const underWay = new Map<string, number>();

/**
 * Stored and pending reports count together, since a burst would otherwise pass before its first
 * row is visible. With 190 stored and 9 under way, one more is let in as the 200th; with 10 under
 * way it is refused.
 */
function refuseTooMany(db: DatabaseLike, runId: string): void {
  const open = countRunPendingFindings(db, runId) + (underWay.get(runId) ?? 0);
  if (open < MOST_OPEN_FINDINGS) return;
  const advice = 'Settle some with halvoran_resolve_finding, and report what belongs together as one.';
  throw new ToolRefusal('too_many_findings', `${open} findings of this run are open. ${advice}`);
}

/** Nobody waits for the write: an agent that reports must not be held up, nor fail, by what it reports. */
function fileFinding({ db, logger }: FindingToolsDeps, args: ReportArguments, caller: RunCaller) {
  const { title, body, severity, blocking, category, locations, suggested_fix: suggestedFix } = args;
  // The agent prefix is taken off first and put back below, so a name passed with or without it
  // gives the same actor. Without a name, the finding goes under the caller's own.
  const role = args.reported_by && normalizeAgentLabel(args.reported_by.replace(AGENT_SOURCE_PREFIX, ''));
  const actor = role ? AGENT_SOURCE_PREFIX + role : caller.actor;
  const payload = { kind: 'finding', category, suggestedFix, locations };
  const { runId, projectId } = caller;
  const entityId = args.task_id && taskIdOf(db, projectId, args.task_id);
  // Must come before this report is added to underWay, or it would count itself.
  refuseTooMany(db, runId);
  // No await lies between the check and this line, so two calls at once cannot both take the last
  // free place.
  underWay.set(runId, (underWay.get(runId) ?? 0) + 1);
  // The agent has its answer by the time this write can fail, so a failure here never reaches it.
  inBackground(`[AgentTools] storing a finding of run ${runId}`, logger, () =>
    ReviewItemRouter.getInstance()
      .applyReviewItem(projectId, {
        op: 'create',
        kind: 'finding',
        actor,
        source: actor,
        runId,
        ...(entityId && { entityType: 'task', entityId }),
        title,
        body,
        severity,
        blocking,
        payload,
      })
      .finally(() => {
        // Runs after a failed write too, otherwise each failure would cost the run one of its
        // places until the program ends. The entry goes at zero, which keeps the map down to runs
        // with writes under way.
        const others = (underWay.get(runId) ?? 1) - 1;
        if (others > 0) underWay.set(runId, others);
        else underWay.delete(runId);
      }),
  );
  // There is no id to give, because the row may not exist yet. The agent gets it from the list.
  return { recorded: true };
}

/** Null for a task that is not there: the finding matters more than its link. */
function taskIdOf(db: DatabaseLike, projectId: number, named: string): string | null {
  // Agents may pass a ref or an id. What does not resolve as a ref is tried as an id, and the
  // lookup below confirms that it is a task of this project, not an epic or an idea.
  const id = resolveBacklogRef(db, projectId, named) ?? named;
  const entity = findEntity(db, projectId, id);
  return entity?.type === 'task' ? id : null;
}

/**
 * Waits for the write, because the answer needs the new id. A gate that agentDecision refuses
 * throws before anything is stored.
 */
async function fileDecision({ db }: FindingToolsDeps, args: ReportArguments, caller: RunCaller) {
  const decision = agentDecision(db, args, caller);
  const { reviewItemId } = await ReviewItemRouter.getInstance().applyReviewItem(caller.projectId, decision);
  return { review_item_id: reviewItemId };
}

async function listFindings(
  db: DatabaseLike,
  { scope, next: from }: { scope: 'run' | 'project'; next: number },
  caller: RunCaller,
) {
  const { projectId, maxAnswer } = caller;
  // Reports answer before they are stored, and an agent expects to find its own.
  await ReviewItemRouter.getInstance().awaitProjectWritesSettled(projectId);
  const findings =
    scope === 'project'
      ? selectProjectFindings(db, projectId)
      : selectRunFindingsForRuns(db, runsOf(db, caller));
  // The findings are put into the agent's form first, so that pages are measured by what is really
  // sent, with long bodies already cut.
  const { page, next } = pageOf(
    findings.map((finding) => forAgent(finding, maxAnswer)),
    from,
    maxAnswer,
  );
  return { findings: page, next };
}

async function resolveFinding(
  { db, hasActiveExecution }: FindingToolsDeps,
  args: { finding_id: string; resolution_kind: 'fixed' | 'triaged'; note: string },
  caller: RunCaller,
) {
  const { runId, projectId, actor } = caller;
  const { finding_id: reviewItemId, resolution_kind: kind, note } = args;
  const router = ReviewItemRouter.getInstance();
  // The finding may have been reported a moment ago and still be on its way into the database.
  await router.awaitProjectWritesSettled(projectId);
  const item = readReviewItemRow(db, reviewItemId);
  // A missing row fails the first comparison, as undefined is no project id. Missing, foreign and
  // wrong kind all get the same answer.
  if (item?.project_id !== projectId || item.kind !== 'finding' || !mayResolve(db, item, caller)) {
    const hint = 'halvoran_list_run_findings has the ids. Gates and questions are for a person to settle.';
    throw new ToolRefusal('not_found', `${reviewItemId} is no finding of this run. ${hint}`);
  }
  // The kind survives only as this prefix of the resolution: fixed with the note "a lock" is
  // stored as "fixed:a lock". An empty note leaves the prefix alone.
  const prefix = kind === 'fixed' ? RESOLUTION_PREFIX_FIXED : RESOLUTION_PREFIX_TRIAGED;
  await router.applyReviewItem(projectId, {
    op: 'resolve',
    reviewItemId,
    resolution: prefix + note,
    actor,
    runId,
  });
  // Comes after the write, since the run may go on only once this item no longer holds it. The
  // item is passed and not the caller, because a chat or a seeded run can settle a finding that
  // belongs to another run.
  await resumeRunOf(
    {
      maybeResumeRun: (id) => maybeResumeRun(db, id),
      // Only a plain false counts as nobody at work. Where hasActiveExecution is not given, the
      // comparison is with undefined and the run is not held back.
      wouldStrandEndedWalk: (id) => hasActiveExecution?.(id) === false,
    },
    item,
  );
  return { resolved: true };
}

/**
 * Says nothing about projects or kinds of items; the caller has to check both before it.
 */
function mayResolve(db: DatabaseLike, { id, run_id }: ReviewItemRow, caller: RunCaller): boolean {
  if (caller.kind !== 'flow') return true; // the user talks with this agent, and may have it clear the whole list
  // The column holds JSON text. When it is empty or no array, the run is left with the findings it
  // reported itself.
  const seeds = parsedJson(selectRun(db, caller.runId)?.seed_finding_ids);
  return run_id === caller.runId || (Array.isArray(seeds) && seeds.includes(id));
}

/**
 * A workflow run sees its own findings alone, while a chat also sees those of the other runs in
 * its session scope.
 */
function runsOf(db: DatabaseLike, { kind, runId }: RunCaller): string[] {
  return kind === 'flow' ? [runId] : selectSessionRunScope(db, runId);
}

/** What is empty is left out, and a body that would fill the answer is cut. */
function forAgent(finding: RunFinding & Partial<ProjectFinding>, maxAnswer: number): Record<string, unknown> {
  // Findings selected by run may lack createdAt. The default turns that into null, which the
  // filter at the end drops.
  const { id, runId, body, proposedTarget, suggestedFix, createdAt = null, ...fields } = finding;
  // A third of the answer at most, so one long body leaves room for others. If the answer may hold
  // 30,000 characters, a body of 12,000 is cut to 10,000 and the marker is added.
  const longest = maxAnswer / 3;
  const shown = body && body.length > longest ? `${body.slice(0, longest)} [… cut]` : body;
  const told = {
    finding_id: id,
    run_id: runId,
    ...fields,
    body: shown,
    proposed_target: proposedTarget,
    suggested_fix: suggestedFix,
    created_at: createdAt,
  };
  // Only null is dropped here, so false, zero and empty strings still reach the agent.
  return Object.fromEntries(Object.entries(told).filter(([, value]) => value !== null));
}
