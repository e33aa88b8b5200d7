// Types, lint and formatting, side by side. Each says nothing when all is well.
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { root } from './installed.mjs';

const CHECKS = [
  { name: 'types', command: 'tsc', args: ['-p', '.'] },
  { name: 'lint', command: 'oxlint', args: ['--quiet'] },
  { name: 'format', command: 'biome', args: ['check', '--reporter=summary', '.'] },
];

/** Runs all checks and answers the names of those that failed, with their output printed. */
export async function runChecks() {
  const results = await Promise.all(CHECKS.map(runCheck));
  for (const { name, passed, output } of results) {
    console.log(passed ? `${name}: fine` : `${name}: FAILED\n${output}`);
  }
  return {
    passed: results.filter((check) => check.passed).length,
    failed: results.filter((check) => !check.passed).length,
  };
}

function runCheck({ name, command, args }) {
  return new Promise((resolve) => {
    const check = spawn(join(root, 'node_modules/.bin', command), args, {
      cwd: root,
      shell: process.platform === 'win32',
    });
    let output = '';
    check.stdout.on('data', (chunk) => (output += chunk));
    check.stderr.on('data', (chunk) => (output += chunk));
    check.on('close', (code) => resolve({ name, passed: code === 0, output }));
  });
}
