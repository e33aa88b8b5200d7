/*
 * Runs design approval and comment delivery against a real test database, with the agent's tools
 * called over its socket. One builder sets up an idea, a session linked to it and a run; a second
 * one adds a page with a commented button on top. Approval is tested as a whole, cut off after
 * each step, and with a stale view of the handoff. Delivery is tested across restarts, which are
 * played by opening a new outbox over the same database, and with failures.
 */
import { existsSync, readFileSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import type { ElementCommentAnchor } from '../../../../shared/types/feedback';
import { insertRow, insertRun, recordingLogger, temporaryFolder } from '../../../../test/builders';
import { agentSocket } from '../../../../test/builders/agentSocket';
import { backlog } from '../../../../test/builders/backlog';
import { ArtifactRouter } from '../artifactRouter';
import { findEntityById } from '../backlog/entityTable';
import { FeedbackRouter } from '../feedbackRouter';
import { registerDesignTools } from './agentTools';
import { getCurrentApprovedDesign } from './approvedDesigns';
import { DESIGN_OUTBOX_BLOCKED_REASONS, DesignFeedbackOutbox } from './designFeedbackOutbox';
import {
  approveDesign,
  type DesignHandoffDeps,
  recoverDesignHandoffs,
  runFoldStep,
  runPublishStep,
  runSnapshotStep,
} from './designHandoff';
import { findHandoff, insertHandoff } from './handoffTable';

/**
 * Has an 'Architecture design' section of its own, so that a spec with a heading of the same name
 * shows whether the two are kept apart.
 */
const BODY = '## Idea spec\n\nExport a month.\n\n## Architecture design\n\nOne endpoint.';

async function designSession() {
  const { db, add } = backlog();
  const ideaId = await add('idea', { title: 'Export', body: BODY });
  // `design_idea_id` is what ties the session to the idea. Both it and the project must match for
  // the idea to be found.
  insertRow(db, 'sessions', {
    ...{ id: 'ses', project_id: 1, name: 'Export', worktree_name: 'export', worktree_path: '/w' },
    ...{ initial_prompt: '', design_idea_id: ideaId, is_quick: 1 },
  });
  // The prototype is looked up through the runs of the session, so the run has to carry the
  // session's id.
  const runId = insertRun(db, { workflow: '__quick__', session_id: 'ses' });
  const artifacts = ArtifactRouter.initialize(db);
  const feedback = FeedbackRouter.initialize(db);
  registerDesignTools({ db });
  const { callTool } = await agentSocket(db);
  const handoff: DesignHandoffDeps = {
    ...{ db, artifacts },
    snapshotBaseDir: temporaryFolder(),
    // The page's text is its revision, so a kept file shows which revision was copied.
    loadPrototypeHtml: async ({ revision }) => `<p>${revision}</p>`,
    announceIdeaChange: vi.fn(),
    logger: recordingLogger(),
  };
  return {
    ...{ db, ideaId, runId, artifacts, feedback, handoff },
    call: (tool: string, args = {}) => callTool(runId, `halvoran_${tool}`, args),
    // Each call gives the same page its next revision. The payload names no hash, so the approval
    // goes by the revision alone.
    showPage: (version: number) =>
      artifacts.apply(1, {
        ...{ op: 'create', actor: 'agent:chat', runId, atype: 'interactive-prototype', label: 'Page' },
        payloadJson: JSON.stringify({ version }),
      }),
    idea: () => findEntityById(db, ideaId, 'idea')!.row,
    // A new idea is at version 1, hence the default.
    approve: (draftRevision: number, expectedIdeaVersion = 1) =>
      approveDesign(handoff, { sessionId: 'ses', draftRevision, expectedIdeaVersion }),
  };
}

// Drafts are numbered in the order they are saved: 1 has no page, 2 was written for page revision
// 1, 3 and 4 for revision 2.
test('an approved design is kept as it was, and its spec becomes one section of the idea', async () => {
  const { db, ideaId, handoff, call, showPage, idea, approve } = await designSession();
  await call('save_design_draft', { markdown: 'No page yet' });
  expect(await approve(1)).toMatchObject({ code: 'no-prototype' });
  await showPage(1);
  await call('save_design_draft', {
    markdown: '## Design spec\n\nA button.\n\n## Architecture design\n\nNone.',
  });
  // Moves the page on after draft 2 was saved, which makes that draft stale.
  await showPage(2);
  expect(await approve(2)).toMatchObject({ code: 'stale-draft' });
  expect(idea()).toMatchObject({ version: 1, body: BODY });

  // An open code fence would swallow whatever follows it in the idea's body. The refused draft
  // takes up no number, so the next one saved is 3.
  await expect(call('save_design_draft', { markdown: '```\nopen' })).rejects.toThrow('never closed');
  await call('save_design_draft', {
    markdown: '## Design spec\n\nA button.\n\n## Architecture design\n\nNone.',
  });
  // The idea is at 1, not 7. This refusal comes before a handoff is written, so the same draft can
  // be approved on the next line.
  expect(await approve(3, 7)).toMatchObject({ code: 'stale-idea-version' });
  expect(await approve(3)).toEqual({ ok: true, ideaId });
  // The spec's second heading has gone down one level to '###'. It stays inside the spec's
  // section, and the idea's own architecture section is untouched.
  expect(idea()).toMatchObject({
    version: 2,
    body: `${BODY}\n\n## Design spec\n\nA button.\n\n### Architecture design\n\nNone.\n`,
  });
  const design = getCurrentApprovedDesign(db, ideaId);
  expect(readFileSync(design?.snapshotPath ?? '', 'utf8')).toBe('<p>2</p>');
  expect(handoff.announceIdeaChange).toHaveBeenCalledWith(ideaId);
  // 2 is the idea's present version, so the refusal is about the finished handoff and not about
  // the version.
  expect(await approve(3, 2)).toMatchObject({ code: 'already-complete' });

  await call('save_design_draft', { markdown: 'Two buttons.' });
  expect(await approve(4, 2)).toMatchObject({ ok: true });
  // The second spec has taken the place of the first and was not added below it.
  expect(idea().body?.match(/## Design spec/g)).toHaveLength(1);
  expect(getCurrentApprovedDesign(db, ideaId)?.draftRevision).toBe(4);
});

// Each row lists the steps that were finished before the program stopped; recovery has to do the
// remaining ones.
test.each([
  ['before its first step', []],
  ['with its page kept', [runSnapshotStep]],
  ['with its spec written', [runSnapshotStep, runFoldStep]],
])('an approval that was cut off %s is finished by the next start', async (_, done) => {
  const { db, ideaId, handoff, call, showPage, idea } = await designSession();
  const { artifactId: prototypeArtifactId } = await showPage(1);
  await call('save_design_draft', { markdown: 'A button.' });
  const asked = { sessionId: 'ses', ideaId, projectId: 1, draftRevision: 1, expectedIdeaVersion: 1 };
  // Written directly, because `approveDesign` would run through to the end and leave nothing to
  // recover.
  insertHandoff(db, { id: 'dho', ...asked, prototypeArtifactId, prototypeRevision: 1 });
  // The handoff is read again for each step, since a step moves the row on only from the state it
  // was given.
  for (const step of done) expect(await step(handoff, findHandoff(db, 'dho')!)).toBe('advanced');
  expect(await recoverDesignHandoffs(handoff)).toEqual({ completed: 1, unresolved: 0, errored: 0 });
  // Version 2 in all three rows: the spec was written exactly once, whether before the cut or
  // after it.
  expect(idea()).toMatchObject({ version: 2 });
  expect(existsSync(getCurrentApprovedDesign(db, ideaId)?.snapshotPath ?? '')).toBe(true);
  expect(await recoverDesignHandoffs(handoff)).toEqual({ completed: 0, unresolved: 0, errored: 0 });
});

test('whoever comes second leaves nothing of a step behind', async () => {
  const { db, ideaId, handoff, call, showPage, idea } = await designSession();
  const { artifactId: prototypeArtifactId } = await showPage(1);
  await call('save_design_draft', { markdown: 'A button.' });
  const asked = { sessionId: 'ses', ideaId, projectId: 1, draftRevision: 1, expectedIdeaVersion: 1 };
  insertHandoff(db, { id: 'dho', ...asked, prototypeArtifactId, prototypeRevision: 1 });
  // The stored row is still at 'intent' while this copy claims to be further. Moving it on
  // therefore fails, but only after the step has done its writing, so the checks below show that
  // the writing was rolled back.
  const asLateComersSeeIt = { ...findHandoff(db, 'dho')!, state: 'snapshotted' } as const;
  expect(runFoldStep(handoff, asLateComersSeeIt)).toBe('raced');
  expect(await runPublishStep(handoff, { ...asLateComersSeeIt, state: 'folded' })).toBe('raced');
  expect(idea()).toMatchObject({ version: 1, body: BODY });
  expect(getCurrentApprovedDesign(db, ideaId)).toBeNull();
});

async function commented() {
  const session = await designSession();
  const { db, feedback, artifacts, runId, ideaId, showPage } = session;
  const document = { runId, atype: 'interactive-prototype', sourceRef: ideaId } as const;
  const button = { tag: 'button', designId: 'export', label: 'Export' };
  const main = { tag: 'main', designId: null, label: null };
  const anchor = (): ElementCommentAnchor => ({
    kind: 'element',
    designId: 'export',
    ancestorStack: [button, main],
    pickedIndex: 0,
  });
  await showPage(1);
  // Saves one comment as a draft and puts it into a batch, which is what an outbox delivers.
  const send = async () => {
    const comment = {
      op: 'create-comment',
      ...document,
      anchor: anchor(),
    } as const;
    const { commentId } = await feedback.apply(1, { ...comment, body: 'Larger' });
    const batch = { projectId: 1, sessionId: 'ses', ...document, commentIds: [commentId] };
    return (await feedback.createDesignBatch(batch)).batchId;
  };
  const prompts: string[] = [];
  // Each call makes a new outbox without any memory of earlier ones, like a restarted program. By
  // default a delivered prompt is just collected.
  const open = (dispatchTurn = async ({ prompt }: { prompt: string }) => void prompts.push(prompt)) =>
    new DesignFeedbackOutbox({
      db,
      artifacts,
      feedbackRouter: feedback,
      dispatchTurn,
      logger: recordingLogger(),
    });
  // The latest batch, along with all comments of the run.
  const state = () => ({ ...feedback.listBatches(runId).at(-1)!, comments: feedback.listComments(runId) });
  return { ...session, send, prompts, open, state };
}

test('comments reach the agent once, again after a restart, and are done when it says so', async () => {
  const { send, prompts, open, state, call } = await commented();
  const outbox = open();
  const batchId = await send();
  // Both go for the same batch at once. Only one may deliver it, so recovery counts 0 and there is
  // a single attempt.
  expect(await Promise.all([outbox.drive(batchId, 'sent'), outbox.recoverOnBoot()])).toEqual([true, 0]);
  expect(state()).toMatchObject({ status: 'dispatched', attemptCount: 1 });
  expect(prompts[0]).toContain('<button data-design-id="export"> “Export”\nPath: <main> › <button');
  const firstAttempt = state().currentAttemptId;

  // Dispatched is not yet done: without the agent's word, a new start sends the batch again as
  // attempt 2.
  expect(await open().recoverOnBoot()).toBe(1);
  expect(state()).toMatchObject({ status: 'dispatched', attemptCount: 2 });
  const { text } = (await call('get_design_context')) as { text: string };
  expect(text).toContain('Larger');
  await expect(call('ack_design_feedback', { batch_id: 'other', attempt_id: 'x' })).rejects.toThrow(
    'not_found',
  );
  // The agent answers the first attempt although a second has been made since. That counts as
  // well, and the batch then names the first attempt as its current one.
  await call('ack_design_feedback', { batch_id: batchId, attempt_id: firstAttempt });
  expect(state()).toMatchObject({
    status: 'applied',
    currentAttemptId: firstAttempt,
    comments: [{ status: 'addressed' }],
  });
  expect(await open().recoverOnBoot()).toBe(0);
});

test('comments that cannot be delivered come back with the reason', async () => {
  const { db, send, prompts, open, state } = await commented();
  const failing = open(() => Promise.reject(new Error('Claude is switched off.')));
  expect(await failing.drive(await send(), 'sent')).toBe(false);
  // The comment is a draft again, so it can be sent once more.
  expect(state()).toMatchObject({
    status: 'failed',
    error: 'Claude is switched off.',
    comments: [{ status: 'draft' }],
  });
  // An archived session takes no more turns, so the second batch is blocked with a reason and not
  // marked as failed.
  db.exec(`UPDATE sessions SET archived = 1`);
  expect(await open().drive(await send(), 'sent')).toBe(false);
  expect(state()).toMatchObject({
    status: 'blocked',
    blockedReason: DESIGN_OUTBOX_BLOCKED_REASONS.sessionClosed,
  });
  // The second outbox would have collected a prompt, so an empty list shows that no turn was
  // tried.
  expect(prompts).toEqual([]);
});
