/*
 * Checks that a run id becomes a single folder name, and that a snapshot's page is read only as a
 * plain file of limited size below the snapshot's folder. The second test turns one page into each
 * refused form in turn, so its steps depend on their order.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, renameSync, rmSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { MAX_PROTOTYPE_HTML_BYTES } from '../../../shared/types/artifacts';
import { temporaryFolder } from '../../../test/builders';
import { loadCommittedHtml, safeRunId } from './artifactSnapshots';

test.each([
  ['0b1e6c1e-5a0e-4c1a-9a52-1f2f3a4b5c6d', undefined],
  ['pending_k3x9', undefined],
  ['..', '__'],
  ['a/../b', 'a____b'],
  ['', '_'],
])('the id "%s" names one folder', (id, folder = id) => {
  // Each refused character becomes one underscore, so the four in "/../" give four. The empty id
  // has none to replace and takes the fallback.
  expect(safeRunId(id)).toBe(folder);
});

test('only a plain page inside its snapshot is read', async () => {
  const store = temporaryFolder();
  const folder = join(store, 'run', 'ui-prototype', 'files', 'prototype');
  const page = join(folder, 'index.html');
  const read = () => loadCommittedHtml(store, 'run', 'ui-prototype');
  const elsewhere = join(store, 'elsewhere');
  mkdirSync(elsewhere);
  writeFileSync(join(elsewhere, 'index.html'), 'secret');
  expect(await read()).toBeNull();

  mkdirSync(folder, { recursive: true });
  writeFileSync(page, '<p>Hi</p>');
  expect(await read()).toBe('<p>Hi</p>');
  // This lengthens the file to one byte over the limit; exactly the limit would still be read.
  truncateSync(page, MAX_PROTOTYPE_HTML_BYTES + 1);
  expect(await read()).toBeNull();
  rmSync(page);
  symlinkSync(join(elsewhere, 'index.html'), page);
  expect(await read()).toBeNull();
  rmSync(page);
  execFileSync('mkfifo', [page]); // reading it would wait for good
  expect(await read()).toBeNull();
  // Now the parent folder is the link and the page behind it is plain, so only the check of the
  // resolved parent refuses it.
  renameSync(folder, `${folder}-away`);
  symlinkSync(elsewhere, folder);
  expect(await read()).toBeNull();
});
