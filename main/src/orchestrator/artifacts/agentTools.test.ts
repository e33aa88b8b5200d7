/*
 * Drives the report tool through the agent socket, against a test database and temporary folders.
 * The first test follows a prototype page from the worktree into the run's folder and tries files
 * that must be refused. The second reports on an idea whose document already exists, and then
 * tries a type that agents may not report. Both initialize the router before any call, because the
 * tool's handler fetches that shared instance.
 */
import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { insertRun, temporaryFolder } from '../../../../test/builders';
import { agentSocket } from '../../../../test/builders/agentSocket';
import { backlog } from '../../../../test/builders/backlog';
import { ArtifactRouter } from '../artifactRouter';
import { registerArtifactTool } from './agentTools';

test('an agent shows its prototype, and each version of the page counts', async () => {
  const { db } = backlog();
  const [worktree, runs] = [temporaryFolder(), temporaryFolder()];
  const artifacts = ArtifactRouter.initialize(db);
  registerArtifactTool({ db, resolveRunFolder: (runId) => join(runs, runId) });
  const { callTool } = await agentSocket(db);
  const runId = insertRun(db, { worktree_path: worktree });
  const report = (file?: string) =>
    callTool(runId, 'halvoran_report_artifact', { atype: 'ui-prototype', label: 'Page', file });
  mkdirSync(join(worktree, '.halvoran/prototype'), { recursive: true });
  const page = '.halvoran/prototype/index.html';
  writeFileSync(join(worktree, page), 'one');
  await report(page);
  writeFileSync(join(worktree, page), 'two');
  await report(page);
  await report(page);
  // Three reports make two revisions: the third finds the same bytes, so its hash and payload
  // equal those of the second.
  expect(await artifacts.findCurrentPrototype([runId])).toMatchObject({ revision: 2 });
  expect(readFileSync(join(runs, runId, 'prototype/index.html'), 'utf8')).toBe('two');

  writeFileSync(join(runs, 'secret'), 'key');
  symlinkSync(join(runs, 'secret'), join(worktree, 'link'));
  // In turn: no file at all, a link inside the worktree, an absolute path that resolves outside
  // it, and a missing file. The page reader answers null for each, which the tool turns into one
  // refusal.
  for (const file of [undefined, 'link', join(runs, 'secret'), 'none.html']) {
    await expect(report(file)).rejects.toThrow('invalid_file');
  }
});

test('what an agent reports about an idea joins the document that the run has for it', async () => {
  const { db, add } = backlog();
  const idea = await add('idea', { title: 'Export', body: 'Export a month.' });
  const runId = insertRun(db, { workflow: 'planner', seed_idea_id: idea });
  const artifacts = ArtifactRouter.initialize(db);
  // No prototype is reported here, so the run folder is not asked for.
  registerArtifactTool({ db, resolveRunFolder: () => '' });
  const { callTool } = await agentSocket(db);
  const minted = { atype: 'idea-spec', label: 'Export', sourceRef: idea, runId } as const;
  await artifacts.apply(1, { op: 'create', actor: 'orchestrator', ...minted });
  const report = { atype: 'idea-spec', label: 'Idea spec', payload: { markdown: 'Another version' } };
  await callTool(runId, 'halvoran_report_artifact', report);
  // Still one artifact: the reported label gave way to the stored "Export", and the markdown was
  // dropped, which leaves the payload null.
  expect(await artifacts.listForRun(1, runId)).toMatchObject([{ ...minted, payloadJson: null }]);
  const grade = callTool(runId, 'halvoran_report_artifact', { atype: 'eval-report', label: 'Excellent' });
  await expect(grade).rejects.toThrow();
});
