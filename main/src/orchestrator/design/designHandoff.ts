/**
 * Approves a design: its page is kept as it is, its spec goes into the idea's body, and the idea gets it as its one
 * approved design. What is wanted is written down first, and each step after it, so that a start goes on wherever the
 * program was cut off.
 */
import { createHash, randomBytes } from 'node:crypto';
import { join } from 'node:path';
import { TaskChangeError, USER_ACTOR } from '../../../../shared/types/backlog';
import type { DesignApproval, DesignApprovalCode } from '../../../../shared/types/design';
import type { DatabaseLike, LoggerLike } from '../../../../shared/types/seams';
import { isRecord } from '../../../../shared/utils/isRecord';
import { replaceDesignSpecSection } from '../../../../shared/utils/markdownSections';
import { parsedJson } from '../../../../shared/utils/parsedJson';
import { errorMessage } from '../../utils/errorMessage';
import { replaceFile } from '../../utils/replaceFile';
import { SerialQueues } from '../../utils/serialQueues';
import type { ArtifactRouter, CurrentPrototype } from '../artifactRouter';
import { findEntityById } from '../backlog/entityTable';
import { updateEntity } from '../backlog/updateEntity';
import type { IdeaComponentRouter } from '../ideaComponents/ideaComponentRouter';
import { designEvents, designProjectChannel, emitGuarded } from '../rpc/events';
import { publishApprovedDesign } from './approvedDesigns';
import { completePrototype } from './completePrototype';
import { findDesignedIdea, findSessionPrototype } from './designSession';
import {
  findHandoff,
  findHandoffOfDraft,
  type Handoff,
  insertHandoff,
  listOpenHandoffIds,
  moveHandoff,
  readHandoffError,
} from './handoffTable';
import { findDraft, toDesignSpecSection } from './specDrafts';

export interface DesignHandoffDeps {
  db: DatabaseLike;
  /** Holds a folder for each idea, with the pages that were approved for it. */
  snapshotBaseDir: string;
  /**
   * Asked twice in one approval, at the start and again in the snapshot step, because the
   * prototype can move on between the two.
   */
  artifacts: Pick<ArtifactRouter, 'findCurrentPrototype'>;
  /** Null when the page is gone. */
  loadPrototypeHtml: (prototype: CurrentPrototype) => Promise<string | null>;
  /** The idea's body was written past the backlog's writer. */
  announceIdeaChange: (ideaId: string) => void;
  /**
   * Not called in this module itself. It is carried along because the publish step passes the
   * whole bag on to `completePrototype`.
   */
  ideaComponentRouter?: Pick<IdeaComponentRouter, 'applyChange'>;
  logger: LoggerLike;
}

export interface ApproveDesign {
  sessionId: string;
  /**
   * Together with `sessionId` this identifies the handoff, so approving the same draft again finds
   * the earlier handoff and does not start another.
   */
  draftRevision: number;
  /** The version of the idea that the person has seen. */
  expectedIdeaVersion: number;
}

export class DesignHandoffService {
  private static instance: DesignHandoffService | undefined;
  /**
   * One queue for each session, so a second click on approve starts only when the first has
   * finished and then finds its handoff. Recovery and direct calls of `approveDesign` do not pass
   * through here, which is why the steps must still cope with being raced.
   */
  private readonly queues = new SerialQueues<string>();

  private constructor(readonly depsBag: DesignHandoffDeps) {}

  /**
   * A second call replaces the instance and its queues. Approvals still waiting in the old one are
   * then no longer kept in order with new ones.
   */
  static initialize(deps: DesignHandoffDeps): DesignHandoffService {
    DesignHandoffService.instance = new DesignHandoffService(deps);
    return DesignHandoffService.instance;
  }

  static getInstance(): DesignHandoffService {
    if (DesignHandoffService.instance) return DesignHandoffService.instance;
    throw new Error(
      'DesignHandoffService has not been initialized. Call DesignHandoffService.initialize() from main/src/index.',
    );
  }

  approve(input: ApproveDesign): Promise<DesignApproval> {
    return this.queues.of(input.sessionId).add(() => approveDesign(this.depsBag, input));
  }
}

/**
 * These texts go back to the caller and are also stored in a handoff that ends early. The `Record`
 * type makes a new code fail to compile until it has a text.
 */
const OBJECTIONS: Record<DesignApprovalCode, string> = {
  'stale-draft': 'The prototype has changed since this spec was written. Ask for an updated spec first.',
  'stale-idea-version': 'The idea has changed meanwhile. Look at it again, then approve.',
  'no-prototype': 'There is no prototype yet that could be approved.',
  'link-broken': 'The idea of this session is gone, or can no longer be designed.',
  'unknown-draft': 'This version of the spec is gone.',
  'already-complete': 'This design is approved already.',
};

function refuse(code: DesignApprovalCode): DesignApproval {
  return { ok: false, code, message: OBJECTIONS[code] };
}

/**
 * Checks everything first and writes nothing on a refusal, so the same draft can be approved again
 * once the reason is gone. After the insert, the answer comes from whatever end the handoff
 * reaches.
 */
export async function approveDesign(
  deps: DesignHandoffDeps,
  { sessionId, draftRevision, expectedIdeaVersion }: ApproveDesign,
): Promise<DesignApproval> {
  const { db, artifacts } = deps;
  // The only wait before the insert. Everything from here to `insertHandoff` runs without a pause,
  // so no other call in this process can slip in between looking for an earlier handoff and
  // writing a new one. A wait further down would open that gap.
  const prototype = await findSessionPrototype(db, artifacts, sessionId);
  const earlier = findHandoffOfDraft(db, sessionId, draftRevision);
  // Approving a draft again resumes its handoff from the recorded state. The idea version recorded
  // by the first approval goes on counting, not the one passed in this call.
  if (earlier) {
    return earlier.state === 'complete' ? refuse('already-complete') : driveHandoffForward(deps, earlier.id);
  }
  const idea = findDesignedIdea(db, sessionId);
  if (!idea) return refuse('link-broken');
  const draft = findDraft(db, sessionId, draftRevision);
  if (!draft) return refuse('unknown-draft');
  // A draft that was saved before there was a page has no artifact to compare with. It stays
  // refused even if a page has appeared since.
  if (!prototype || draft.artifactId === null || draft.artifactRevision === null) {
    return refuse('no-prototype');
  }
  const { artifactId: prototypeArtifactId, artifactRevision: prototypeRevision } = draft;
  // Example: the spec was written for revision 1 and the page is at revision 2 by now, so the two
  // no longer describe the same thing.
  if (prototypeArtifactId !== prototype.artifactId || prototypeRevision !== prototype.revision) {
    return refuse('stale-draft');
  }
  // An early answer for the usual case. The idea can still change while the page is being copied,
  // so the fold step checks the version again as it writes.
  if (idea.version !== expectedIdeaVersion) return refuse('stale-idea-version');

  const id = `dho_${randomBytes(10).toString('hex')}`;
  const asked = { sessionId, draftRevision, expectedIdeaVersion, prototypeArtifactId, prototypeRevision };
  // From here on the approval outlives a restart. The row holds the draft, page revision and idea
  // version that were agreed to, and the steps compare against these and not against newer ones.
  insertHandoff(db, { id, ideaId: idea.id, projectId: idea.projectId, ...asked });
  return driveHandoffForward(deps, id);
}

/** "raced": somebody else was first, and nothing of this step has happened. */
export type StepOutcome = 'advanced' | 'ended' | 'raced';

type Step = (deps: DesignHandoffDeps, handoff: Handoff) => Promise<StepOutcome> | StepOutcome;

/**
 * A state without an entry here is an end: 'complete', 'failed' or 'superseded'. A new state in
 * the middle needs its step here, or the drive takes it for a failure.
 */
const STEPS: Partial<Record<Handoff['state'], Step>> = {
  intent: runSnapshotStep,
  snapshotted: runFoldStep,
  folded: runPublishStep,
};

/** From whatever state it is in to its end. */
export async function driveHandoffForward(deps: DesignHandoffDeps, id: string): Promise<DesignApproval> {
  // An undisturbed approval takes four rounds: intent, snapshotted and folded each run their step,
  // and the fourth reads 'complete' and answers.
  for (;;) {
    const handoff = findHandoff(deps.db, id);
    if (!handoff) throw new Error(`There is no design handoff ${id}.`);
    const step = STEPS[handoff.state];
    // The outcome is not looked at. The next round reads the row anew, which also shows what
    // somebody else did when this step was raced.
    if (step) await step(deps, handoff);
    else if (handoff.state === 'complete') return { ok: true, ideaId: handoff.ideaId };
    else {
      return { ok: false, ...readHandoffError(handoff) };
    }
  }
}

/**
 * Copies the page to a file of its own, after checking once more that it is the approved one.
 * After a restart, much time may have passed since the approval.
 */
export async function runSnapshotStep(deps: DesignHandoffDeps, handoff: Handoff): Promise<StepOutcome> {
  const { db, snapshotBaseDir, artifacts, loadPrototypeHtml } = deps;
  const prototype = await findSessionPrototype(db, artifacts, handoff.sessionId);
  const html = prototype && (await loadPrototypeHtml(prototype));
  // Covers both a session without a prototype and a prototype whose page is gone, as `html` is
  // null in either case.
  if (!prototype || html === null) return end(db, handoff, 'failed', 'no-prototype');
  const isSame =
    prototype.artifactId === handoff.prototypeArtifactId &&
    prototype.revision === handoff.prototypeRevision &&
    isPageOf(prototype, html);
  if (!isSame) return end(db, handoff, 'failed', 'stale-draft');
  // The handoff's id is in the name, so a repeated step overwrites its own file and not the page
  // of another approval for the same idea.
  const snapshotPath = join(snapshotBaseDir, handoff.ideaId, `${handoff.id}.html`);
  // The file comes before the row. When cut off in between, the state is still 'intent' and the
  // step writes the same file again; the other way round, the row could name a file that does not
  // exist.
  await replaceFile(snapshotPath, html);
  return moveHandoff(db, handoff, 'snapshotted', { snapshotPath }) ? 'advanced' : 'raced';
}

/** An agent may be writing the next version right now, and its page is there before its revision. */
function isPageOf({ payloadJson }: CurrentPrototype, html: string): boolean {
  const payload = parsedJson(payloadJson);
  const hash = isRecord(payload) ? payload['sha256'] : undefined;
  // Compares only when the payload names a hash. Without one there is nothing to compare, and the
  // revision alone decides.
  return typeof hash !== 'string' || hash === createHash('sha256').update(html).digest('hex');
}

/**
 * The new body and the state 'folded' are committed together. With the body alone, the next start
 * would find the idea at version 2 where 1 is expected, take its own write for somebody else's,
 * and end as superseded.
 */
export function runFoldStep(deps: DesignHandoffDeps, handoff: Handoff): StepOutcome {
  const { db } = deps;
  const { ideaId, expectedIdeaVersion: expectedVersion } = handoff;
  const draft = findDraft(db, handoff.sessionId, handoff.draftRevision);
  if (!draft) return end(db, handoff, 'failed', 'unknown-draft');
  const outcome = undoing(db, (undo): StepOutcome => {
    // An idea that is gone reads as an empty body here; the write below then answers 'not_found',
    // which ends the handoff as 'link-broken'.
    const body = findEntityById(db, ideaId, 'idea')?.row.body ?? '';
    const written = coWriteIdeaBodyReplace(db, {
      ...{ ideaId, expectedVersion },
      newBody: replaceDesignSpecSection(body, toDesignSpecSection(draft.markdown)),
      runId: null,
      kind: 'design-spec-folded',
      now: new Date().toISOString(),
    });
    // The body is already written at this point, so losing the race has to roll it back. A plain
    // return would commit it.
    if (written.ok) return moveHandoff(db, handoff, 'folded') ? 'advanced' : undo('raced');
    // These endings return normally, so the transaction commits the handoff's final state.
    return written.code === 'concurrency'
      ? end(db, handoff, 'superseded', 'stale-idea-version')
      : end(db, handoff, 'failed', 'link-broken');
  });
  // Only after the commit, so that listeners who read the idea find the new body, and a raced step
  // announces nothing.
  if (outcome === 'advanced') deps.announceIdeaChange(ideaId);
  return outcome;
}

/**
 * Publishing the design and completing the handoff are one transaction. The event and the
 * prototype's completion follow it, and only for the caller who won.
 */
export async function runPublishStep(deps: DesignHandoffDeps, handoff: Handoff): Promise<StepOutcome> {
  const { db } = deps;
  const { id: handoffId, ideaId, projectId, sessionId, draftRevision } = handoff;
  const { prototypeArtifactId, prototypeRevision, snapshotPath } = handoff;
  const outcome = undoing(db, (undo): StepOutcome => {
    publishApprovedDesign(db, {
      ...{ ideaId, projectId, handoffId, sessionId, draftRevision, prototypeArtifactId, prototypeRevision },
      snapshotPath: snapshotPath ?? '',
      approvedAt: new Date().toISOString(),
      source: 'design-mode',
      sourceRunId: null,
    });
    return moveHandoff(db, handoff, 'complete') ? 'advanced' : undo('raced');
  });
  if (outcome === 'advanced') {
    emitGuarded(designEvents, designProjectChannel(projectId), { sessionId });
    // The version is read now, after the fold, so it includes the raise that the fold itself
    // caused: an idea approved at version 1 is at least at 2 here.
    await completePrototype(deps, {
      ...{ projectId, ideaId, sourceSessionId: sessionId },
      builtAgainstVersion: findEntityById(db, ideaId, 'idea')?.row.version ?? null,
    });
  }
  return outcome;
}

function end(
  db: DatabaseLike,
  handoff: Handoff,
  state: 'superseded' | 'failed',
  code: DesignApprovalCode,
): StepOutcome {
  // The code stands before the text, as in 'stale-draft: The prototype has changed…', so that the
  // stored error still tells which refusal it was.
  return moveHandoff(db, handoff, state, { error: `${code}: ${OBJECTIONS[code]}` }) ? 'ended' : 'raced';
}

/** Runs a transaction that can take itself back and still answer. */
function undoing<Result>(db: DatabaseLike, work: (undo: (answer: Result) => never) => Result): Result {
  // Declared inside the function, so each call has a class of its own. An `undo` that belongs to
  // an outer call passes through an inner one and reaches the transaction it was meant for.
  class Undone extends Error {
    constructor(readonly answer: Result) {
      super('This transaction takes itself back.');
    }
  }
  try {
    // Throwing is what makes the transaction roll back. The answer travels inside the error and is
    // unpacked below, while any other error goes on to the caller.
    return db.transaction(() =>
      work((answer) => {
        throw new Undone(answer);
      }),
    )();
  } catch (error) {
    if (error instanceof Undone) return error.answer;
    throw error;
  }
}

export interface IdeaBodyReplacement {
  ideaId: string;
  expectedVersion: number;
  /**
   * The whole body, not just the section. The caller must have built it from the body it read in
   * the same transaction.
   */
  newBody: string;
  runId: string | null;
  /** The word for it in the idea's history. */
  kind: string;
  now: string;
}

/** Part of a transaction. Refuses when somebody else has written the idea since. */
export function coWriteIdeaBodyReplace(
  db: DatabaseLike,
  { ideaId, expectedVersion, newBody, runId, kind, now }: IdeaBodyReplacement,
): { ok: true; version: number } | { ok: false; code: 'concurrency' | 'not_found' } {
  // Needed for the project id, and it tells a missing idea apart from one that has changed.
  const idea = findEntityById(db, ideaId, 'idea');
  if (!idea) return { ok: false, code: 'not_found' };
  try {
    const { after } = updateEntity(
      db,
      idea.row.project_id,
      {
        ...{ taskId: ideaId, entityType: 'idea', actor: USER_ACTOR, runId, kind, expectedVersion },
        fields: { body: newBody },
      },
      now,
    );
    return { ok: true, version: after.row.version };
  } catch (error) {
    // Only the version conflict becomes an answer. Anything else is thrown on, which rolls back
    // the surrounding transaction.
    if (error instanceof TaskChangeError && error.code === 'concurrency') {
      return { ok: false, code: 'concurrency' };
    }
    throw error;
  }
}

/** Once at the start: takes up every approval that was cut off. Never fails. */
export async function recoverDesignHandoffs(
  deps: DesignHandoffDeps,
): Promise<{ completed: number; unresolved: number; errored: number }> {
  const { db, logger } = deps;
  const counts = { completed: 0, unresolved: 0, errored: 0 };
  let open: string[];
  try {
    // Read once, before the first drive, so handoffs that begin during recovery are not taken up
    // here.
    open = listOpenHandoffIds(db);
  } catch (error) {
    const context = { error: errorMessage(error) };
    logger.debug('[designHandoff] recovery scan skipped (table absent?)', context);
    return counts;
  }
  for (const handoffId of open) {
    try {
      const approval = await driveHandoffForward(deps, handoffId);
      // 'unresolved' means that the handoff reached an end other than complete. 'errored' below
      // means that a step threw, and the row stays at the last state it recorded.
      counts[approval.ok ? 'completed' : 'unresolved'] += 1;
      const outcome = approval.ok ? 'complete' : approval.code;
      logger.info('[designHandoff] recovered handoff', { handoffId, outcome });
    } catch (error) {
      counts.errored += 1;
      const message = '[designHandoff] recovery drive threw (skipping row, boot continues)';
      logger.error(message, { handoffId, error: errorMessage(error) });
    }
  }
  return counts;
}
