/*
 * Fills a database with artifacts and tasks, most of them for one run, then checks which ones the
 * digest keeps, in what order and at what length.
 */
import { expect, test } from 'vitest';
import { insertRow, insertRun } from '../../../../test/builders';
import { backlog } from '../../../../test/builders/backlog';
import { RUN_DIGEST_TRUNCATION_MARKER, readRunDigest } from './runDigestReader';

test('a supervisor reads what the run has made, documents first and only as much as there is room for', async () => {
  const { db, add } = backlog();
  const runId = insertRun(db);
  const write = (atype: string, markdown: string, run_id = runId) =>
    insertRow(db, 'artifacts', {
      id: atype + run_id,
      run_id,
      atype,
      label: '',
      payload_json: JSON.stringify({ markdown }),
    });
  write('project-brief', ' # Tea ');
  write('verify-runbook', 'x'.repeat(13_000));
  // Neither this type nor the brief of the other run may turn up in the digest.
  write('generic', 'not a document');
  write('project-brief', 'of another run', insertRun(db));
  for (const title of ['One', 'Two', 'Three', 'Four', 'Five']) {
    await add('task', { title, body: 'y'.repeat(12_000), actor: 'agent:planner', runId });
  }
  const { artifacts, entities } = readRunDigest(db, runId);
  // The labels were stored empty, so the type stands in for them.
  expect(artifacts.map(({ label }) => label)).toEqual(['project-brief', 'verify-runbook']);
  expect(artifacts[0]?.markdown).toBe('# Tea');
  expect(artifacts[1]?.markdown).toHaveLength(12_000);
  expect(artifacts[1]?.markdown.endsWith(`\n${RUN_DIGEST_TRUNCATION_MARKER}`)).toBe(true);
  // The documents use 5 and 12,000 characters, which leaves 47,995: three bodies take 12,000 each,
  // the fourth is cut to 11,995 and Five finds nothing left.
  expect(entities.map(({ title }) => title)).toEqual(['One', 'Two', 'Three', 'Four']);
  const sum = [...artifacts.map(({ markdown }) => markdown), ...entities.map(({ body }) => body)].join('');
  expect(sum).toHaveLength(60_000);
});
