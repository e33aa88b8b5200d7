import { randomUUID } from 'node:crypto';
import { beforeEach, expect, test } from 'vitest';
import type { TrackerSelection } from '../../../../shared/types/trackerSync';
import { type Container, type ScriptedTrackers, scriptedTrackers } from '../../../../test/stand-ins/trackers';
import { adapterContract } from '../../../../test/stand-ins/trackers/adapterContract';
import { PlaneAdapter, type PlaneAdapterOptions } from './planeAdapter';
import { fromDescriptionHtml, toDescriptionHtml } from './planeDescription';

let trackers: ScriptedTrackers;
let project: Container;
let selection: TrackerSelection;
/**
 * Builds a new adapter on each call, so nothing remembered by one carries over to the next. The
 * trailing slash on the base URL has to be stripped by the constructor.
 */
const adapter = (given: Partial<PlaneAdapterOptions> = {}) =>
  new PlaneAdapter({
    apiKey: trackers.apiKey,
    workspaceSlug: trackers.model.workspace.slug,
    baseUrl: `${trackers.addressOf('plane')}/`,
    ...given,
  });
const paths = () => trackers.requests.map(({ method, path }) => `${method} ${path.split('/projects/')[1]}`);

beforeEach(async () => {
  trackers = await scriptedTrackers();
  project = trackers.model.addContainer('Ferry');
  selection = { containerId: project.id, narrowId: 'all', narrowKind: 'all' };
});

// Passed as a function because the trackers, project and selection exist only once beforeEach has
// run. The colleague changes the model directly, so it must build and split the composite ids
// itself.
adapterContract('Plane', async () => ({
  adapter: adapter(),
  selection,
  strangersAdapter: adapter({ apiKey: 'another' }),
  colleague: {
    file: async (title) => `${project.id}/${trackers.model.addIssue(project.id, { title }).id}`,
    rename: async (id, title) => void trackers.model.edit(id.split('/')[1]!, { title }),
    delete: async (id) => trackers.model.delete(id.split('/')[1]!),
  },
}));

test.each([false, true])(
  'a new issue joins the cycle or module that is read (links: %s)',
  async (areLinks) => {
    trackers.plane.listsMembersAsLinks = areLinks;
    trackers.model.addIssue(project.id, { title: 'Outside' });
    for (const kind of ['cycle', 'module'] as const) {
      const source = {
        ...selection,
        narrowId: trackers.model.addPart(project, kind, 'Spring').id,
        narrowKind: kind,
      };
      // Without the source, createSubIssue would file the child in the project but not in the
      // cycle or module, and the listing below would lack it.
      const client = adapter({ source });
      const idea = await client.createIssue(source, { title: 'Idea', description: null }, randomUUID());
      const step = { title: 'Step', description: null };
      const child = await client.createSubIssue(idea.externalId, step, randomUUID());
      expect(await client.listIssueIds(source)).toEqual([child.externalId, idea.externalId]);
    }
    const names = (await adapter().listNarrows(project.id)).map(({ kind, name }) => `${kind} ${name}`);
    expect(names).toEqual(['all Whole project · all work items', 'cycle Spring', 'module Spring']);
  },
);

test('an older server is found by its path, but never by a failure', async () => {
  const { id } = trackers.model.addIssue(project.id, { title: 'Known' });
  const externalId = `${project.id}/${id}`;
  const client = adapter();
  // The first attempt meets the 404 and the retry under "issues" meets the 500. The next call must
  // still use the newer path, so a failed retry may not switch it.
  trackers.mishaps.push({ status: 404 }, { status: 500 });
  await expect(client.getIssue(externalId)).rejects.toMatchObject({ status: 500 });
  expect(await client.getIssue(externalId)).toMatchObject({ identifier: 'FER-1' });

  trackers.plane.knowsOnlyIssues = true;
  expect(await client.listIssueIds(selection)).toEqual([externalId]);
  trackers.requests.length = 0;
  expect(await client.getIssue(externalId)).not.toBeNull();
  expect(paths()).toEqual([`GET ${project.id}/issues/${id}/`]);
});

test('a pass over many issues reads each page once', async () => {
  for (let number = 0; number < 250; number++)
    trackers.model.addIssue(project.id, { title: `Issue ${number}` });
  const client = adapter();
  // The time lies a minute ahead, so no issue counts as changed, yet the whole listing is
  // remembered for the next call. At 100 rows a page, 250 issues take three requests and the ids
  // take none.
  expect(await client.listIssues(selection, new Date(Date.now() + 60_000).toISOString())).toEqual([]);
  expect(new Set(await client.listIssueIds(selection)).size).toBe(250);
  expect(trackers.requests).toHaveLength(3);
  expect(await client.listIssues(selection, 'no time')).toEqual([]);
});

test('a wrong workspace and a project out of sight are named, never taken for empty', async () => {
  await expect(adapter({ workspaceSlug: 'fery' }).validateCredentials()).rejects.toThrow(
    'workspace not found — check the workspace slug "fery"',
  );
  trackers.hidden.add(project.id);
  // The 404 is thrown here, since an empty list would read as a project without issues.
  await expect(adapter().listIssueIds(selection)).rejects.toMatchObject({ status: 404 });
  await expect(adapter().getIssue('no-slash')).rejects.toThrow('malformed composite externalId: "no-slash"');
});

test('texts keep their lines, and what was formatted in Plane arrives as Markdown', () => {
  const typed = 'a < b & "c"\n    indented\n\n# Title\n\n- *one*\n- `two`';
  expect(toDescriptionHtml('a\n\nb\nc')).toBe('<p>a</p><p>b<br />c</p>');
  expect(fromDescriptionHtml(toDescriptionHtml(typed))).toBe(typed);
  expect(
    fromDescriptionHtml(
      '<h2 class="x">Plan</h2><p># typed<br>by <strong>hand</strong></p>' +
        '<ol><li><p>one</p></li><li><p>two</p><ul><li><p>deep</p></li></ul></li></ol>' +
        '<pre><code>if (a &lt; b)\n\n  run();</code></pre><p>halvoran-sync: key</p>',
    ),
  ).toBe(
    '## Plan\n\n# typed\nby **hand**\n\n1. one\n2. two\n   - deep\n\n' +
      '```\nif (a < b)\n\n  run();\n```\n\nhalvoran-sync: key',
  );
});
