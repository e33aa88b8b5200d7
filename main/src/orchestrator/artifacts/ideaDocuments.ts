/** The documents in which people read the ideas of a run. None is made that would be empty. */
import { type ArtifactType, COMBINED_BATCH_PAYLOAD_JSON } from '../../../../shared/types/artifacts';
import { ORCHESTRATOR_ACTOR } from '../../../../shared/types/backlog';
import type { DatabaseLike, LoggerLike } from '../../../../shared/types/seams';
import { extractArchDesignSection } from '../../../../shared/utils/markdownSections';
import { statement } from '../../database/statement';
import { ArtifactRouter } from '../artifactRouter';
import { resolveIdeaComponentsBatch } from '../ideaComponents/resolveIdeaComponents';
import { listApproveIdeasBatchRows, listRunOwnedOrBatchIdeaIds } from '../runEntityOwnership';

export const IDEA_SUMMARY_LABEL = 'Idea summary';

/** A run and where its documents go. */
export interface MintTarget {
  /**
   * Used for reading only; the documents themselves are written through `ArtifactRouter`.
   */
  db: DatabaseLike;
  runId: string;
  projectId: number;
  logger: LoggerLike;
}

interface IdeaText {
  id: string;
  ref: string;
  title: string;
  body: string | null;
  summary: string | null;
  archived_at: string | null;
}

/**
 * Archived ideas are read too, so each caller decides whether they count.
 */
const ideaText = statement<[id: string], IdeaText>(
  'SELECT id, ref, title, body, summary, archived_at FROM ideas WHERE id = ?',
);

/** One for each run: of its idea, or of all its ideas together. */
export async function mintIdeaSpecs(target: MintTarget, stepOrigin: string | null): Promise<void> {
  // `owned` decides whether this is a document of one idea or of several, while `ideas` holds just
  // those with text. With three owned ideas of which one has text, the label is "Idea specs · 1
  // idea".
  const owned = listRunOwnedOrBatchIdeaIds(target.db, target.runId);
  const ideas = readIdeas(target.db, owned).filter(({ body, summary }) => body || summary);
  const [first] = ideas;
  if (!first) return;
  const label = owned.length > 1 ? `Idea specs · ${count(ideas.length, 'idea')}` : first.title || first.ref;
  // The source comes from `owned`, not from the ideas with text. If the first idea is still empty
  // and the second is not, the document is filed under the first, and it keeps that place once the
  // first has text.
  await mint(target, { atype: 'idea-spec', label, stepOrigin, ...sourceOf(owned) });
}

/** One for each idea that has an architecture. */
export async function mintArchDesigns(target: MintTarget, stepOrigin: string | null): Promise<void> {
  // One after another, so the documents are requested in the order of the ideas.
  for (const ideaId of listRunOwnedOrBatchIdeaIds(target.db, target.runId)) {
    await mintArchDesignForIdea(target, ideaId, stepOrigin);
  }
}

/**
 * Each idea has its own document, with the idea as its source, so several can stand side by side
 * in one run. The payload is null even in a run of several ideas, unlike the documents that go
 * through `sourceOf`.
 */
export async function mintArchDesignForIdea(
  target: MintTarget,
  ideaId: string,
  stepOrigin: string | null,
): Promise<void> {
  const idea = ideaText(target.db).get(ideaId);
  if (!idea) return skip(target, 'arch-design skipped — idea row not found', { ideaId });
  if (!extractArchDesignSection(idea.body)) {
    return skip(target, 'arch-design skipped — no architecture-design section yet', { ideaId });
  }
  const document = { label: 'Architecture design', sourceRef: ideaId, payloadJson: null, stepOrigin };
  await mint(target, { atype: 'arch-design', ...document });
}

/**
 * Needs an idea row and at least one complete component. The order of the checks matters for the
 * log: a run without ideas ends silently, while a missing row or an unfinished ledger leaves a
 * debug line.
 */
export async function mintIdeaSummaryForOwnedIdeas(
  target: MintTarget,
  stepOrigin: string | null,
): Promise<void> {
  const { db, runId } = target;
  const owned = listRunOwnedOrBatchIdeaIds(db, runId);
  const ideas = readIdeas(db, owned);
  const [ideaId] = owned;
  if (!ideaId) return;
  if (ideas.length === 0) return skip(target, 'idea-summary skipped — idea row not found', { ideaId });
  // The components of all ideas go into one list, so a single complete one in any idea is enough
  // for the shared document.
  const states = [...resolveIdeaComponentsBatch(db, owned).values()].flat();
  if (!states.some(({ state }) => state === 'complete')) {
    return skip(target, 'idea-summary skipped — ledger has no meaningful component yet', { ideaId });
  }
  // Archived ideas are left out of the number but still count for the form of the label: two owned
  // ideas, one of them archived, give "Idea summaries · 1 idea".
  const shown = ideas.filter(({ archived_at }) => archived_at === null).length;
  const label = owned.length > 1 ? `Idea summaries · ${count(shown, 'idea')}` : IDEA_SUMMARY_LABEL;
  await mint(target, { atype: 'idea-summary', label, stepOrigin, ...sourceOf(owned) });
}

/** What a person decides about at the gate for several ideas. One idea alone is approved where it stands. */
export async function mintApproveIdeasForBatch(target: MintTarget, stepOrigin: string | null): Promise<void> {
  const { db, runId } = target;
  // Asks about ownership first, so a run with one idea ends without a log line. The second check
  // counts just the rows that come back as ready to be decided about.
  if (listRunOwnedOrBatchIdeaIds(db, runId).length < 2) return;
  const ideas = listApproveIdeasBatchRows(db, runId);
  if (ideas.length < 2) {
    return skip(target, 'approve-ideas skipped — fewer than 2 ideas with content', { count: ideas.length });
  }
  // The rows are copied into the payload, so it shows the ideas as they were at this moment. The
  // other documents here carry null or the mark for a combined batch.
  const payloadJson = JSON.stringify({ ideas });
  await mint(target, { atype: 'approve-ideas', label: 'Approve ideas', payloadJson, stepOrigin });
}

/** One for all ideas of the run. */
export async function mintDecomposedStories(target: MintTarget, stepOrigin: string | null): Promise<void> {
  const { db, runId, projectId } = target;
  const owned = listRunOwnedOrBatchIdeaIds(db, runId);
  if (owned.length === 0) {
    return skip(target, 'decomposed-stories skipped — run owns no resolvable idea');
  }
  // Counted for each idea and then added up. The document is made as soon as either sum is above
  // zero, so a single task without an epic gives "0 epics, 1 task".
  const counts = owned.map((ideaId) => countDecomposition(db, projectId, ideaId));
  const epics = counts.reduce((sum, { epicCount }) => sum + epicCount, 0);
  const tasks = counts.reduce((sum, { taskCount }) => sum + taskCount, 0);
  if (epics + tasks === 0) return;
  const label = `${count(epics, 'epic')}, ${count(tasks, 'task')}`;
  await mint(target, { atype: 'decomposed-stories', label, stepOrigin, ...sourceOf(owned) });
}

/**
 * A task belongs to the idea if it names the idea itself or hangs below one of its epics. The two
 * conditions are joined by OR in one count, so a task that meets both counts once. An epic with
 * two tasks and a third task directly under the idea give 1 and 3.
 */
const decomposition = statement<
  [{ projectId: number; ideaId: string }],
  { epicCount: number; taskCount: number }
>(`
  WITH below AS (SELECT id FROM epics WHERE originating_idea_id = @ideaId AND project_id = @projectId)
  SELECT (SELECT COUNT(*) FROM below) AS epicCount,
    (SELECT COUNT(*) FROM tasks
     WHERE (originating_idea_id = @ideaId AND project_id = @projectId)
       OR parent_epic_id IN (SELECT id FROM below)) AS taskCount`);

/**
 * The `!` holds because a SELECT of two counts without a FROM gives exactly one row, with zeros
 * when nothing matches.
 */
export function countDecomposition(db: DatabaseLike, projectId: number, ideaId: string) {
  return decomposition(db).get({ projectId, ideaId })!;
}

interface IdeaDocument {
  atype: ArtifactType;
  label: string;
  stepOrigin: string | null;
  sourceRef?: string;
  payloadJson: string | null;
}

/**
 * The router has to be initialized before this runs, since it is fetched as a shared instance. It
 * is asked to create each time; no function here looks first whether the document exists.
 */
async function mint({ projectId, runId }: MintTarget, document: IdeaDocument): Promise<void> {
  const change = { op: 'create', actor: ORCHESTRATOR_ACTOR, runId, ...document } as const;
  await ArtifactRouter.getInstance().apply(projectId, change);
}

/** A document of several ideas stands where that of the first would, so it takes its place. */
function sourceOf(owned: readonly string[]) {
  // `owned` must not be empty. The callers return before this point when the run has no idea.
  return { sourceRef: owned[0]!, payloadJson: owned.length > 1 ? COMBINED_BATCH_PAYLOAD_JSON : null };
}

/**
 * Keeps the order of the ids. An id without a row becomes an empty list, which `flatMap` drops, so
 * the result can be shorter than `ids`.
 */
function readIdeas(db: DatabaseLike, ids: readonly string[]): IdeaText[] {
  return ids.flatMap((id) => ideaText(db).get(id) ?? []);
}

function skip({ runId, logger }: MintTarget, reason: string, context: Record<string, unknown> = {}): void {
  logger.debug(`[autoMintArtifacts] ${reason}`, { runId, ...context });
}

/**
 * Zero takes the plural, as in "0 epics".
 */
function count(amount: number, noun: string): string {
  return `${amount} ${noun}${amount === 1 ? '' : 's'}`;
}
