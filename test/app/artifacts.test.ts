/*
 * Takes a planner run from an idea through two human gates, with a model that tells its tasks
 * apart by the words in the request. At the first gate a comment has the idea's document revised;
 * after the approval the model writes a prototype and reports it. The prototype is then committed,
 * approved and loaded again once the run is cancelled. Most steps go on in the background, so the
 * test waits for each result before it acts on it.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { eventually } from '../builders';
import { agentAtWork } from './agentAtWork';

const PAGE = '<!doctype html><button data-design-id="export">Export</button>';
const FILE = '.halvoran/prototype/index.html';

test('a plan shows its documents, revises them as asked at its gate, and a kept prototype outlives it', {
  timeout: 180_000,
}, async () => {
  // The model's script reads this when it is asked, so it must be filled in before the run starts.
  let worktree = '';
  const { page, rpc, projectId, git } = await agentAtWork((request) => {
    const said = JSON.stringify(request.body.messages);
    // The words of the comment mark the request for a revision. It is answered with the new
    // document first, and with 'done' once the conversation holds a tool result.
    if (said.includes('Export a quarter, please')) {
      const input = { revisedDocument: '## Idea spec\n\nExport a quarter.' };
      return said.includes('tool_result') ? 'done' : [{ type: 'tool', name: 'StructuredOutput', input }];
    }
    // Of the other requests, just those that name this artifact and have no tool result yet get
    // past here.
    if (!said.includes('(id: `ui-prototype`)') || said.includes('tool_result')) return 'done';
    // The script writes the page itself, so the file is there before the agent reports it.
    mkdirSync(join(worktree, '.halvoran/prototype'), { recursive: true });
    writeFileSync(join(worktree, FILE), PAGE);
    const input = { atype: 'ui-prototype', label: 'Export page', file: FILE };
    return [{ type: 'tool', name: 'mcp__halvoran__halvoran_report_artifact', input }];
  });
  const idea = { title: 'Export', body: '## Idea spec\n\nExport a month.' };
  const { taskId: ideaId } = await rpc.tasks.create.mutate({ projectId, entityType: 'idea', ...idea });
  const sessionId = await page.evaluate(async (project) => {
    const { createQuick } = window.desktopApi.sessions;
    const session = await createQuick({ projectId: project, branchName: 'plan', substrate: 'sdk' });
    return (session.success && session.data?.sessionId) || '';
  }, projectId);
  const worktrees = await git(['worktree', 'list', '--porcelain']);
  // Git prints one `worktree <path>` line per worktree; the first path that contains the branch
  // name is taken.
  worktree = /^worktree (.*plan.*)$/m.exec(worktrees)?.[1] ?? '';
  const workflows = await rpc.workflows.list.query({ projectId });
  const workflowId = workflows.find(({ name }) => name === 'planner')?.id ?? '';
  const { runId } = await rpc.runs.start.mutate({ workflowId, projectId, sessionId, ideaIds: [ideaId] });

  // Sorted, so that the order of the list does not matter.
  const documents = async () =>
    (await rpc.artifacts.listByRun.query({ runId })).map(({ label }) => label).sort();
  await eventually(documents).toEqual(['Export', 'Idea summary']);

  const gate = async () => (await rpc.reviewItems.list.query({ projectId, status: 'pending' }))[0];
  await eventually(async () => (await gate())?.source).toBe('gate:human-step:approve-idea');
  const document = { runId, atype: 'idea-spec', sourceRef: ideaId } as const;
  // Points at the first 'a month' in the body, counted from zero.
  const anchor = { quote: 'a month', occurrence: 0, bodyHash: 'h' };
  await rpc.feedback.createComment.mutate({ ...document, anchor, body: 'Export a quarter, please' });
  expect(await rpc.feedback.send.mutate(document)).toMatchObject({ ok: true, round: 1 });
  await eventually(async () => (await rpc.feedback.list.query({ runId })).comments).toMatchObject([
    { status: 'addressed' },
  ]);
  expect((await rpc.tasks.get.query({ taskId: ideaId }))?.body).toContain('Export a quarter.');
  // A revision does not pass the gate: the same approval is still awaited.
  expect((await gate())?.source).toBe('gate:human-step:approve-idea');

  const { id: reviewItemId } = (await gate())!;
  await rpc.reviewItems.resolve.mutate({ projectId, reviewItemId, outcome: 'approve' });
  await eventually(documents).toContain('Export page');

  const prototype = (await rpc.artifacts.listByRun.query({ runId })).find(
    ({ atype }) => atype === 'ui-prototype',
  )!;
  await rpc.artifacts.commit.mutate({ artifactId: prototype.id });
  // Without `--untracked-files=all` git would name just the new folder and not the file in it.
  expect(await git(['status', '--porcelain', '--untracked-files=all'])).toContain(
    `.halvoran/artifacts/${runId}/ui-prototype/files/prototype/index.html`,
  );
  // The page written into the worktree must not show up there as a change.
  expect(await git(['status', '--porcelain'], worktree)).toBe('');
  await eventually(async () => (await gate())?.source).toBe('gate:human-step:approve-design');
  // The id is fetched anew, because this gate is another review item than the first.
  await rpc.reviewItems.resolve.mutate({
    ...{ projectId, reviewItemId: (await gate())!.id },
    outcome: 'approve',
  });
  const approved = async () =>
    (await rpc.ideaComponents.get.query({ ideaId })).find(({ component }) => component === 'prototype');
  await eventually(approved).toMatchObject({ state: 'complete', sourceRunId: runId });
  // What is read from here on has to be there without a running run.
  await rpc.runs.cancel.mutate({ runId });
  const links = await rpc.artifacts.listByIdea.query({ ideaId });
  // Five links in this order: two with an artifact, three without.
  expect(links.map(({ artifact }) => artifact?.label)).toEqual([
    'Export',
    'Export page',
    ...[undefined, undefined, undefined],
  ]);
  const kept = await page.evaluate(async (id) => {
    const request = { runId: id, atype: 'ui-prototype', committed: true } as const;
    const answer = await window.desktopApi.artifacts.loadHtml(request);
    // On failure the error text is returned, so that the expectation below shows it.
    return answer.success ? answer.data?.html : answer.error;
  }, runId);
  expect(kept).toContain('data-design-id="export"');
});
