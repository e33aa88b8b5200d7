import { mkdirSync, mkdtempSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { PermissionMode } from '../../../../../../shared/types/permissionMode';
import { setHalvoranDirectory } from '../../../../utils/halvoranDirectory';
import { decideToolCall, MOST_RESTRICTIVE_GATE_CONFIG, type OmpGateConfig } from './gatePolicy';

const worktreePath = mkdtempSync(join(homedir(), 'worktree-'));
mkdirSync(join(worktreePath, 'src'));
symlinkSync(tmpdir(), join(worktreePath, 'elsewhere'));
mkdirSync(join(worktreePath, 'bare/refs'), { recursive: true });
writeFileSync(join(worktreePath, 'bare/HEAD'), 'ref: refs/heads/main');
const dataFolder = join(worktreePath, '../data');
setHalvoranDirectory(dataFolder);

const config: OmpGateConfig = {
  ...MOST_RESTRICTIVE_GATE_CONFIG,
  denyTaskTool: false,
  disallowedTools: ['eval', 'mcp__foreign'],
  halvoranMcpToolNames: ['mcp__halvoran_report_finding'],
  autoAllowTools: ['read', 'eval'],
  editTools: ['write', 'edit', 'ast_edit'],
  rules: {
    allow: ['Bash(npm test:*)', 'Bash(git push:*)', 'Bash(echo:*)'],
    deny: ['Bash(git push --force:*)'],
    ask: [],
  },
};

/** In the order of the modes. */
type Outcomes = `${string} ${string} ${string} ${string}`;
const MODES: readonly PermissionMode[] = ['default', 'acceptEdits', 'auto', 'dontAsk'];

function outcomes(toolName: string, input: Record<string, unknown>, place = {}, more = {}) {
  return MODES.map((permissionMode) => {
    const told = { ...config, ...more, permissionMode };
    const decision = decideToolCall({ toolName, input }, told, {
      worktreePath,
      runsOwnPrograms: false,
      ...place,
    });
    return decision.kind === 'allow' ? decision.rule : decision.kind;
  }).join(' ');
}

const ASKS: Outcomes = 'ask ask ask dont-ask';
const EDITS: Outcomes = 'ask edit-tool edit-tool dont-ask';
const READS: Outcomes = 'ask safe-bash safe-bash dont-ask';
const bash = (command: string, more = {}) => ['bash', { command, ...more }] as const;
const patch = (...lines: string[]) => ['edit', { input: lines.join('\n') }] as const;
const write = (path: string, content = '') => ['write', { path, content }] as const;

test.each<[what: string, call: readonly [string, Record<string, unknown>], expected: Outcomes]>([
  ['a forbidden tool', ['eval', { code: '1' }], 'block block block block'],
  ['any tool of a forbidden server', ['mcp__foreign_x', {}], 'block block block block'],
  [
    'a tool of ours, whatever it cites',
    ['mcp__halvoran_report_finding', { body: 'https://example.com' }],
    'halvoran-mcp halvoran-mcp halvoran-mcp halvoran-mcp',
  ],
  ['reading', ['read', { path: '/etc/hosts' }], 'auto-allow-tool auto-allow-tool auto-allow-tool dont-ask'],
  ['reading from another machine', ['read', { path: 'ssh://host/x' }], ASKS],
  ['reading from an address that OMP mends', ['read', { path: 'a.ts,www.example.com/?q=1' }], ASKS],
  ['reading from another one', ['read', { path: 'https:/example.com' }], ASKS],
  ['a sub-agent', ['task', { tasks: [] }], 'ask ask auto-mode dont-ask'],
  [
    'news for another agent',
    ['hub', { op: ' Send', to: 'scout' }],
    'coordination coordination coordination dont-ask',
  ],
  ['input for a process', ['hub', { op: 'send', to: 'x', name: 'server', text: 'rm' }], ASKS],
  ['a new process', ['hub', { op: 'start', application: 'nc' }], ASKS],

  ['a file of the worktree', write('src/a.ts', 'see https://example.com'), EDITS],
  ['a file elsewhere', write('/etc/hosts'), ASKS],
  ['a file behind a link', write('elsewhere/a'), ASKS],
  ['a hook', write('.git/hooks/pre-commit'), ASKS],
  ['an edit', patch('[src/a.ts#12AB]', 'PUT 1.=2:', '+[/etc/hosts#12AB]', '+ssh://a'), EDITS],
  ['an edit elsewhere', patch('[src/a.ts#12AB]', 'CUT 1.=2', '[/etc/hosts#12AB]', 'PUT >1'), ASKS],
  ['a file moved away', patch('[src/a.ts#12AB]', 'MV ../a.ts'), ASKS],
  ['an edit that names no file', ['edit', {}], ASKS],
  ['a pattern of files', ['ast_edit', { paths: ['src/**'], ops: [] }], ASKS],
  ['files by name', ['ast_edit', { paths: ['src/a.ts'], ops: [{ pat: 'a://b', out: 'c://d' }] }], EDITS],
  ['one of the program’s own files', write(join(dataFolder, 'config.json')), 'block block block block'],

  ['a command that reads', bash('git status && ls'), READS],
  ['a commit', bash('git add -A && git commit -m "task (1)"'), READS],
  [
    'a command that becomes another by a variable',
    bash('git diff', { env: { GIT_EXTERNAL_DIFF: 'x' } }),
    ASKS,
  ],
  ['a command elsewhere', bash('git diff', { cwd: '/' }), ASKS],
  ['a command in a folder', bash('git diff', { cwd: 'src' }), READS],
  ['a command in what git takes for a repository', bash('git diff', { cwd: 'bare/refs' }), ASKS],
  ['a pattern that may be an option', bash('git diff --o*'), ASKS],
  ['what a rule allows', bash('npm test -- src'), 'ask ask allow-rule dont-ask'],
  ['what one rule allows and another forbids', bash('git push --force'), ASKS],
  ['a rule’s command that writes elsewhere', bash('echo x > /etc/hosts'), ASKS],
  ['any other command', bash('make'), ASKS],
])('%s: %j', (_, call, expected) => {
  expect(outcomes(...call)).toBe(expected);
});

test.each([
  '@/etc/a',
  ':/etc/a',
  '~/a',
  '[/etc/a#12AB]',
  '*** Update File: /etc/a',
  '"/etc/a"',
  ' /etc/a',
  'src/../../a',
])('OMP reads the path %j otherwise than it is written, so a person does too', (path) => {
  expect(outcomes(...write(path))).toBe(ASKS);
  expect(outcomes(...patch(`[${path}#12AB]`, 'REM'))).toBe(ASKS);
});

test('a commit that runs hooks of the worktree asks, and so does a sub-agent that nothing holds', () => {
  expect(outcomes(...bash('git commit -m x'), { runsOwnPrograms: true })).toBe(ASKS);
  expect(outcomes('task', {}, {}, { denyTaskTool: true })).toBe('block block block block');
});
