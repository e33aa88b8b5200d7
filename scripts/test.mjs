// npm test: checks and all tests, against real parts. Ends with "N passed, N failed" on a line of its own.
// Arguments go to the test runner: npm test -- main/src/database
import { spawnSync } from 'node:child_process';
import { readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ensureBrowser } from './browser.mjs';
import { runChecks } from './checks.mjs';
import { ensureInstalled, root } from './installed.mjs';
import { ensureSshServer } from './sshServer.mjs';

await Promise.all([
  ensureInstalled(),
  ensureInstalled(join(root, 'test/agents'), 'the agents that tests drive'),
]);
ensureBrowser();
ensureSshServer();

const chosen = process.argv.slice(2);
// All tests at once keep a machine so busy that something real may come late. What is broken fails twice.
const patience = chosen.length ? [] : ['--retry=1'];

const checks = await runChecks();
const report = join(tmpdir(), `halvoran-tests-${process.pid}.json`);
const vitest = spawnSync(
  process.execPath,
  [
    join(root, 'node_modules/vitest/vitest.mjs'),
    'run',
    '--reporter=dot',
    '--reporter=json',
    `--outputFile=${report}`,
    ...patience,
    ...chosen,
  ],
  { cwd: root, stdio: ['ignore', 'inherit', 'inherit'] },
);
const tests = readReport();
const passed = checks.passed + tests.passed;
const failed = checks.failed + tests.failed;
console.log(`${passed} passed, ${failed} failed`);
process.exit(failed ? 1 : 0);

/** A test file that does not even load counts as one failure, and so does a runner that gave up. */
function readReport() {
  try {
    const { numPassedTests, numFailedTests, testResults } = JSON.parse(readFileSync(report, 'utf8'));
    const unloaded = testResults.filter(
      (file) => file.status === 'failed' && file.assertionResults.length === 0,
    ).length;
    const failed = numFailedTests + unloaded;
    return { passed: numPassedTests, failed: failed || (vitest.status === 0 ? 0 : 1) };
  } catch {
    return { passed: 0, failed: 1 };
  } finally {
    rmSync(report, { force: true });
  }
}
