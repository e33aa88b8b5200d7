/**
 * What a run has decided so far, for the prompts of its steps: agents have no tool to read it. Whatever cannot be read
 * is left out.
 */
import {
  HUMAN_GATE_SOURCE_PREFIX,
  parseGateResolution,
  parseIdeaVerdictMap,
} from '../../../../shared/types/reviews';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { isVerificationType, type VerificationType } from '../../../../shared/types/visualVerification';
import { isRecord } from '../../../../shared/utils/isRecord';
import { parsedJson } from '../../../../shared/utils/parsedJson';
import type { SolutionThoroughness } from '../../../../shared/utils/thoroughness';
import { APPROVE_RUNBOOK_STEP_ID } from '../../../../shared/workflows/builtInDefinitions';
import { statement } from '../../database/statement';
import { gateDecisionFromResolution } from '../gateDecision';
import { selectFindingForSeed } from '../inbox/findings';
import { answersAtCurrentStep } from '../inbox/questionTable';
import { parseSeedIds, renderSelectedFindings } from '../runs/seedBlocks';
import { composeDesignSurfaces } from './designSurfaces';
import type { LaneTaskFacts } from './monitorTypes';
import type { StepPromptInput } from './stepPrompt';

/** Of one step; `taskId` in a lane. */
export function readStepGrounding(
  db: DatabaseLike,
  runId: string,
  taskId: string | undefined,
): Partial<StepPromptInput> {
  // One row feeds the seed prompt, the findings and the thoroughness. If the run has no row or the
  // read fails, these are left undefined and the other readers still go ahead.
  const run = attempt(() => runFacts(db).get(runId));
  // In a lane the key is run and task joined by a colon, so task t7 of run r1 asks as "r1:t7".
  // Outside a lane, or with an empty taskId, it is the bare run id.
  const asker = { runId, spawnKey: taskId ? `${runId}:${taskId}` : runId };
  // The item key exists only in a lane. A task whose ref is null or cannot be read still gives its
  // id there.
  return {
    seedPrompt: run?.seedPrompt ?? undefined,
    selectedFindings: attempt(() => renderFindingsOf(db, run?.seedFindingIds)),
    solutionThoroughness: run?.thoroughness ?? undefined,
    projectBrief: readProjectBriefMarkdown(db, runId),
    designSurfaces: composeDesignSurfaces(db, runId, taskId),
    ideaDecisions: readIdeaDecisions(db, runId),
    earlierAnswers: attempt(() => answersAtCurrentStep(db, asker)),
    recommendations: readArtifactMarkdown(db, runId, 'compound-recommendations'),
    runbookProposal: readRunbookProposalMarkdown(db, runId),
    approveRunbookResolution: readApproveRunbookResolution(db, runId),
    ...(taskId && { item: { id: taskId, ref: attempt(() => refOfTask(db).get(taskId)?.ref) ?? undefined } }),
  };
}

interface RunFacts {
  seedPrompt: string | null;
  seedFindingIds: string | null;
  thoroughness: SolutionThoroughness | null;
}

/**
 * The LEFT JOIN keeps the run's own columns when no project row matches; an inner join would then
 * lose the seed prompt and findings as well. Thoroughness is null in that case.
 */
const runFacts = statement<[runId: string], RunFacts>(`
  SELECT run.seed_prompt AS seedPrompt, run.seed_finding_ids AS seedFindingIds,
    project.solution_thoroughness AS thoroughness
  FROM workflow_runs run LEFT JOIN projects project ON project.id = run.project_id
  WHERE run.id = ?`);

/**
 * Keeps the order of the ids and silently skips one that yields no finding, so three ids with one
 * gone render two findings. With none left the result is undefined, so that the prompt gets no
 * empty list.
 */
function renderFindingsOf(db: DatabaseLike, seedFindingIds: string | null | undefined): string | undefined {
  const ids = parseSeedIds(seedFindingIds, () => {}) ?? [];
  const findings = ids.flatMap((id) => selectFindingForSeed(db, id) ?? []);
  return findings.length > 0 ? renderSelectedFindings(findings) : undefined;
}

const refOfTask = statement<[taskId: string], { ref: string | null }>('SELECT ref FROM tasks WHERE id = ?');

/**
 * NULLIF turns an empty ref into NULL so that COALESCE moves on to the id: ref '' with id 'abc'
 * gives 'abc'. A missing body becomes an empty text.
 */
const factsOfTask = statement<[taskId: string], LaneTaskFacts>(`
  SELECT COALESCE(NULLIF(ref, ''), id) AS taskRef, title AS taskTitle, COALESCE(body, '') AS taskBody FROM tasks WHERE id = ?`);

/** For the supervisor, who judges a lane by what it was to do. */
export function readLaneTask(db: DatabaseLike, taskId: string): LaneTaskFacts | undefined {
  // A database error is thrown to the caller here; undefined stands for a task without a row.
  return factsOfTask(db).get(taskId);
}

/** Of a launch, once it is approved. */
export function readProjectBriefMarkdown(db: DatabaseLike, runId: string): string | undefined {
  return readArtifactMarkdown(db, runId, 'project-brief');
}

export function readRunbookProposalMarkdown(db: DatabaseLike, runId: string): string | undefined {
  return readArtifactMarkdown(db, runId, 'verify-runbook');
}

export function readApproveRunbookResolution(db: DatabaseLike, runId: string): string | undefined {
  return readGateResolution(db, runId, APPROVE_RUNBOOK_STEP_ID);
}

/**
 * The highest rowid wins. An unusable payload in that row is not made up for by an earlier
 * artifact of the same type.
 */
const latestArtifact = statement<[runId: string, atype: string], { payload: string | null }>(`
  SELECT payload_json AS payload FROM artifacts WHERE run_id = ? AND atype = ? ORDER BY rowid DESC LIMIT 1`);

/**
 * A failed read, a missing row, a payload that is no record and a markdown that is blank or no
 * string all end as undefined. Otherwise the text is handed on untrimmed.
 */
function readArtifactMarkdown(db: DatabaseLike, runId: string, atype: string): string | undefined {
  const payload = parsedJson(attempt(() => latestArtifact(db).get(runId, atype)?.payload));
  const markdown = isRecord(payload) ? payload.markdown : undefined;
  return typeof markdown === 'string' && markdown.trim() ? markdown : undefined;
}

/**
 * julianday compares points in time, not spellings: as text, 09:00 written with a T after the date
 * would sort above 10:00 of the same day written with a space. The rowid settles equal times.
 */
const resolutionOfGate = statement<[runId: string, source: string], { resolution: string | null }>(`
  SELECT resolution FROM review_items WHERE run_id = ? AND source = ? AND status = 'resolved'
  ORDER BY julianday(updated_at) DESC, rowid DESC LIMIT 1`);

/**
 * Finds the gate by its source, which is the shared prefix followed by the step id; a resolved
 * item without a resolution text counts as no answer.
 */
function readGateResolution(db: DatabaseLike, runId: string, stepId: string): string | undefined {
  const source = HUMAN_GATE_SOURCE_PREFIX + stepId;
  return attempt(() => resolutionOfGate(db).get(runId, source)?.resolution) ?? undefined;
}

/** What a person wrote when they answered a gate. */
export function readGateResolutionNote(db: DatabaseLike, runId: string, stepId: string): string | undefined {
  return parseGateResolution(readGateResolution(db, runId, stepId))?.note;
}

/**
 * json_each makes one row of each step id, so a single prepared statement serves lists of
 * different lengths. The newest answer is picked across all these gates together, not per gate; an
 * empty list matches nothing.
 */
const latestAnswer = statement<
  [{ runId: string; prefix: string; stepIds: string }],
  { stepId: string; resolution: string | null }
>(`
  SELECT step.value AS stepId, item.resolution FROM review_items item
  JOIN json_each(@stepIds) step ON item.source = @prefix || step.value
  WHERE item.run_id = @runId AND item.status = 'resolved'
  ORDER BY julianday(item.updated_at) DESC, item.rowid DESC LIMIT 1`);

/** The gate of these at which a person has last decided, if they want something revised. */
export function findRevisionRequest(db: DatabaseLike, runId: string, stepIds: string[]): string | undefined {
  const ids = { runId, prefix: HUMAN_GATE_SOURCE_PREFIX, stepIds: JSON.stringify(stepIds) };
  const answer = attempt(() => latestAnswer(db).get(ids));
  // Only the last answer counts: if one gate asked for a revision and another of the list was
  // approved afterwards, the result is undefined.
  return answer && gateDecisionFromResolution(answer.resolution) === 'revise' ? answer.stepId : undefined;
}

/**
 * Goes by how the resolution begins and not by the gate's source, so the latest such answer of the
 * run is taken whichever step asked for it.
 */
const ideaVerdicts = statement<[runId: string], { resolution: string | null }>(`
  SELECT resolution FROM review_items WHERE run_id = ? AND status = 'resolved' AND resolution LIKE 'idea-verdicts:%'
  ORDER BY julianday(updated_at) DESC, rowid DESC LIMIT 1`);

/**
 * Writes one line per idea, such as "- IDEA-1: approved" for that pair of ref and verdict. No
 * verdicts give undefined rather than an empty text.
 */
function readIdeaDecisions(db: DatabaseLike, runId: string): string | undefined {
  const verdicts = parseIdeaVerdictMap(attempt(() => ideaVerdicts(db).get(runId)?.resolution));
  const lines = Object.entries(verdicts ?? {}).map(([ref, verdict]) => `- ${ref}: ${verdict}`);
  return lines.length > 0 ? lines.join('\n') : undefined;
}

/** What a run was created with; it never changes. */
export interface VerificationRunStamp {
  projectId: number;
  verifyEnabled: boolean;
  verifyType: VerificationType | null;
  worktreePath: string | null;
}

/**
 * The columns typed unknown are checked one by one in readVerificationRunStamp before anything
 * relies on them.
 */
const verificationColumns = statement<
  [runId: string],
  { projectId: unknown; enabled: unknown; type: unknown; worktreePath: string | null }
>(`
  SELECT project_id AS projectId, verify_enabled AS enabled, verify_type AS type, worktree_path AS worktreePath
  FROM workflow_runs WHERE id = ?`);

/** Null proves nothing about whether the results of the run can be looked at. */
export function readVerificationRunStamp(db: DatabaseLike, runId: string): VerificationRunStamp | null {
  const run = attempt(() => verificationColumns(db).get(runId));
  // A failed read, a missing run and a project id that is no number look the same to the caller:
  // all give null.
  if (typeof run?.projectId !== 'number') return null;
  // Only the number 1 switches verification on; 0 and null leave it off. An unknown type and a
  // blank path become null instead of spoiling the whole stamp.
  return {
    projectId: run.projectId,
    verifyEnabled: run.enabled === 1,
    verifyType: isVerificationType(run.type) ? run.type : null,
    worktreePath: run.worktreePath?.trim() ? run.worktreePath : null,
  };
}

/**
 * Works for synchronous reads only: a promise returned by the callback would reject after the try
 * block has been left.
 */
function attempt<Answer>(read: () => Answer): Answer | undefined {
  try {
    return read();
  } catch {
    return undefined; // an older or a busy database
  }
}
