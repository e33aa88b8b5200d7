/*
 * Tests how a run's prototype becomes the approved design of its ideas, with a real table and
 * folder but made-up prototypes. A test sets a revision for a run, binds, and then looks at the
 * answer, the current rows and the kept file.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { insertRow, insertRun, recordingLogger, temporaryFolder } from '../../../../test/builders';
import { backlog } from '../../../../test/builders/backlog';
import type { CurrentPrototype } from '../artifactRouter';
import { bindApprovedDesignsForRun } from './flowDesignBinding';

async function design() {
  const { db, add } = backlog();
  const [idea, other] = [await add('idea'), await add('idea')];
  const folder = temporaryFolder();
  // The present revision by run id. A run without an entry has no prototype.
  const prototypes: Record<string, number> = {};
  const bind = (runId: string, ideaIds = [idea]) =>
    bindApprovedDesignsForRun(
      {
        db,
        snapshotBaseDir: folder,
        logger: recordingLogger(),
        artifacts: {
          async findCurrentPrototype([id = '']) {
            const revision = prototypes[id];
            const prototype = {
              artifactId: `art_${id}`,
              runId: id,
              atype: 'ui-prototype',
            } as CurrentPrototype;
            return revision === undefined ? null : { ...prototype, revision };
          },
        },
        // The text names run and revision, so a kept file shows where it came from. The component
        // router below rejects every change, and the bindings still have to succeed.
        loadPrototypeHtml: async ({ runId: id, revision }) => `${id}, ${revision}`,
        ideaComponentRouter: { applyChange: () => Promise.reject(new Error('locked')) },
      },
      { runId, projectId: 1, ideaIds },
    );
  // Returns a list and not one row, so that two current designs for one idea would be noticed.
  const current = (ideaId = idea) =>
    db
      .prepare(
        'SELECT source, source_run_id AS run, snapshot_path AS path FROM approved_designs WHERE idea_id = ? AND superseded_at IS NULL',
      )
      .all(ideaId) as { source: string; run: string | null; path: string }[];
  return { db, idea, other, folder, prototypes, bind, current };
}

test('an approved idea keeps the prototype as it was, until there is a newer one', async () => {
  const { db, idea, folder, prototypes, bind, current } = await design();
  const [first, second] = [insertRun(db), insertRun(db)];
  expect(await bind(first)).toMatchObject({ bound: [], skipped: [{ reason: 'no-prototype-artifact' }] });
  prototypes[first] = 1;
  expect(await bind(first, [idea, 'ide_none'])).toEqual({
    bound: [idea],
    skipped: [{ ideaId: 'ide_none', reason: 'unknown-idea' }],
  });
  // The name depends on idea and run but not on the revision, so a newer revision of the same run
  // overwrites the file.
  const path = join(folder, idea, `flow-${first}.html`);
  expect(current()).toEqual([{ source: 'flow', run: first, path }]);
  // Nothing has changed since the last binding, so the same revision is not bound twice.
  expect(await bind(first)).toMatchObject({ skipped: [{ reason: 'already-bound' }] });
  prototypes[first] = 2;
  expect(await bind(first)).toMatchObject({ bound: [idea] });
  expect(readFileSync(path, 'utf8')).toBe(`${first}, 2`);
  prototypes[second] = 1;
  await bind(second);
  // Exactly one row is left: the design of the first run has been superseded.
  expect(current()).toMatchObject([{ run: second }]);
});

test('no run replaces what somebody has designed by hand', async () => {
  const { db, other, prototypes, bind, current } = await design();
  // No `source` is given, so the column's default applies, and the expected reason shows that it
  // counts as made in design mode.
  insertRow(db, 'approved_designs', {
    id: 'apd_1',
    idea_id: other,
    project_id: 1,
    draft_revision: 1,
    prototype_artifact_id: 'art_1',
    prototype_revision: 1,
    snapshot_path: '/by-hand.html',
  });
  const runId = insertRun(db);
  prototypes[runId] = 1;
  expect(await bind(runId, [other])).toMatchObject({ skipped: [{ reason: 'designed-in-design-mode' }] });
  expect(current(other)).toMatchObject([{ path: '/by-hand.html' }]);
});
