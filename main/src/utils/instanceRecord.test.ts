import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { getHalvoranSubdirectory } from './halvoranDirectory';
import { writeInstanceRecord } from './instanceRecord';
import { getInstanceId } from './spawnMarker';

test('a running instance has a record, one that ended cleanly has none', () => {
  const folder = getHalvoranSubdirectory('instances');
  const remove = writeInstanceRecord();
  expect(readdirSync(folder)).toEqual([`${getInstanceId()}.json`]);
  expect(JSON.parse(readFileSync(join(folder, `${getInstanceId()}.json`), 'utf8'))).toEqual({
    instanceId: getInstanceId(),
    pid: process.pid,
    startedAt: expect.stringMatching(/^\d{4}-.*Z$/),
  });
  remove();
  remove();
  expect(readdirSync(folder)).toEqual([]);
});
