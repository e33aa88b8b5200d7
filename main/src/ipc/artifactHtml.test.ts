/*
 * Checks where the policy tag is put into a page and which copy of a prototype is loaded. The
 * second test builds up its files step by step, so its expectations depend on their order: first
 * no page, then copies kept in the project, then one in the run's own folder, and last a link in
 * its place.
 */
import { mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { insertRun, migratedDatabaseService, recordingLogger, temporaryFolder } from '../../../test/builders';
import { pageRequests } from '../../../test/builders/pageRequests';
import { getHalvoranSubdirectory } from '../utils/halvoranDirectory';
import { injectAfterLeadingDoctype } from '../utils/injectAfterLeadingDoctype';
import { registerArtifactHtmlHandlers } from './artifactHtml';

// HTML skips spaces, tabs and line breaks before the doctype. A byte order mark, a no-break space
// and a vertical tab match `\s` in JavaScript but are not HTML whitespace, so there the tag goes
// to the very front.
test.each([
  ['<!doctype html><body>hi</body>', '<!doctype html>T<body>hi</body>'],
  ['\n\t <!DOCTYPE html>\n<p>', '\n\t <!DOCTYPE html>T\n<p>'],
  ['<p>hi</p>', 'T<p>hi</p>'],
  ['\uFEFF<!doctype html>', 'T\uFEFF<!doctype html>'],
  ['\u00A0<!doctype html>', 'T\u00A0<!doctype html>'],
  ['\v<!doctype html>', 'T\v<!doctype html>'],
])('into %j the tag goes as the parser reads it', (html, expected) => {
  expect(injectAfterLeadingDoctype(html, 'T')).toBe(expected);
});

test('a prototype comes from its run, else from the project, and always under its policy', async () => {
  const databaseService = migratedDatabaseService();
  const project = databaseService.createProject('Shop', temporaryFolder());
  const runId = insertRun(databaseService.getDb(), { project_id: project.id });
  const page = pageRequests();
  registerArtifactHtmlHandlers(page, {
    databaseService,
    configManager: { getArtifactCommitDir: () => '.halvoran/artifacts' },
    logger: recordingLogger(),
  });
  // Gives the page or the error text, so that both can be compared as strings. The cast lets types
  // through that the handler must refuse.
  const load = async (given: { atype?: string; committed?: boolean; runId?: string } = {}) => {
    const request = { runId, atype: 'ui-prototype', ...given } as never;
    const answer = await page.ask('artifacts:load-html', request);
    return answer.success ? answer.data?.html : answer.error;
  };
  const write = (file: string, html: string) => {
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, html);
  };
  const live = getHalvoranSubdirectory('artifacts', 'runs', runId, 'prototype/index.html');
  // Kept copies have the type in their path, while the run's own folder has one page for both
  // types.
  const kept = (atype: string) =>
    join(project.path, '.halvoran/artifacts', runId, atype, 'files/prototype/index.html');

  expect(await load()).toBe('This prototype has no page');
  write(kept('ui-prototype'), 'kept');
  write(kept('interactive-prototype'), 'alive');
  expect(await load()).toMatch(
    /^<meta http-equiv="Content-Security-Policy" content="default-src 'none'.*">kept$/,
  );
  // Without `script-src`, scripts fall under `default-src 'none'` and do not run.
  expect(await load()).not.toContain('script-src');
  expect(await load({ atype: 'interactive-prototype' })).toMatch(/script-src 'unsafe-inline'">alive$/);

  write(live, 'shown');
  expect(await load()).toMatch(/shown$/);
  expect(await load({ committed: true })).toMatch(/kept$/);
  rmSync(live);
  // A link is not followed. If it were, this would load 'kept' from the other type instead of
  // falling back to 'alive'.
  symlinkSync(kept('ui-prototype'), live);
  expect(await load({ atype: 'interactive-prototype' })).toMatch(/alive$/);

  expect(await load({ atype: '../ui-prototype' })).toContain('artifacts:load-html: atype ');
  expect(await load({ runId: 'gone' })).toBe('This prototype has no page');
});
