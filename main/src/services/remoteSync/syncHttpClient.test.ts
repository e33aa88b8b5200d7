/*
 * Checks SyncHttpClient against a `fetch` that is faked, so no request leaves the process.
 * `clientAnswering` returns a client whose every call gets the same answer, and the list of URLs
 * that it asked for.
 */
import { expect, test } from 'vitest';
import { SyncHttpClient } from './syncHttpClient';

/**
 * The origin ends in a slash here, yet the expected URLs further down have no doubled one.
 */
function clientAnswering(status: number, body: unknown, headers = {}) {
  const urls: string[] = [];
  const client = new SyncHttpClient({
    origin: 'https://cloud.test/',
    getToken: () => 'token',
    appVersion: '1',
    fetch: async (url) => {
      urls.push(url);
      return new Response(JSON.stringify(body), { status, headers });
    },
  });
  return { client, urls };
}

// Two pairs share a status and differ in the code alone, so both parts decide the kind.
// `Retry-After: 30` means seconds and arrives as 30_000 ms.
test.each([
  [401, 'device_revoked', 'revoked'],
  [401, 'unauthorized', 'auth'],
  [426, 'protocol', 'upgrade_required'],
  [409, 'rewound', 'rewound'],
  [409, 'project_exists', 'terminal'],
  [404, 'not_found', 'terminal'],
  [429, 'slow_down', 'retryable'],
  [507, 'full', 'retryable'],
])('%s "%s" means "%s"', async (status, error, kind) => {
  const details = { project: { id: 'p' } };
  const { client } = clientAnswering(status, { error, details }, { 'Retry-After': '30' });
  await expect(client.createProject('a', 'b')).rejects.toMatchObject({ kind, details, retryAfterMs: 30_000 });
});

test('an answer that cannot be read counts as none: the service may have done its work', async () => {
  const lost = new SyncHttpClient({
    origin: 'https://cloud.test',
    getToken: () => 'token',
    appVersion: '1',
    fetch: async () => new Response('<html>'),
  });
  await expect(lost.push('p', { batchId: 'b', ops: [] })).rejects.toMatchObject({ kind: 'network' });
});

test('an answer may come with its wrapping or without', async () => {
  for (const body of [{ projects: [{ id: 'p' }] }, [{ id: 'p' }]]) {
    const { client } = clientAnswering(200, body);
    expect((await client.listProjects()).body.projects).toEqual([{ id: 'p' }]);
  }
  // Only the URLs matter from here on. The slash in `a/b` has to become `%2F`, or the id would
  // split into two path segments.
  const { client, urls } = clientAnswering(200, {});
  await client.pull('a/b', { since: 3, limit: 500 });
  await client.pull('a/b', { since: 0, limit: 500, reset: true });
  expect(urls).toEqual([
    'https://cloud.test/v1/projects/a%2Fb/changes?since=3&limit=500',
    'https://cloud.test/v1/projects/a%2Fb/changes?since=0&limit=500&reset=true',
  ]);
});
