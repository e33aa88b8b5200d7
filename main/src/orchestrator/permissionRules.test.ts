import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, describe, expect, test } from 'vitest';
import { temporaryFolder } from '../../../test/builders';
import {
  isToolAllowed,
  loadMergedPermissionRules,
  type PermissionRuleSet,
  parsePermissionRule,
  projectSettingsContainAllowRules,
  setProjectPermissionTrustResolver,
} from './permissionRules';

test.each([
  [' WebSearch ', { toolName: 'WebSearch' }],
  ['Bash(git add:*)', { toolName: 'Bash', content: 'git add:*' }],
  ['Bash( )', { toolName: 'Bash' }],
  ['Bash(git add', undefined],
  ['(git add)', undefined],
  ['  ', undefined],
])('the rule "%s"', (text, rule) => {
  expect(parsePermissionRule(text)).toEqual(rule);
});

const rules = (given: Partial<PermissionRuleSet>): PermissionRuleSet => ({
  allow: [],
  deny: [],
  ask: [],
  ...given,
});
function allowsCommand(command: string, given: Partial<PermissionRuleSet>): boolean {
  const worktreePath = temporaryFolder();
  symlinkSync(tmpdir(), join(worktreePath, 'link'));
  return isToolAllowed('Bash', { command }, rules(given), { worktreePath, cwd: worktreePath });
}

describe('a command line is allowed when rules cover every command in it', () => {
  const allow = ['Bash(git:*)', 'Bash(echo:*)', 'Bash(cat:*)', 'Bash(npm test)'];

  test.each([
    'git status',
    'npm test',
    'git add . && git commit -m "fix: a && b"',
    'git status -s 2>&1 | cat',
    'git log &>out.txt',
    `git commit -m 'say "no" \\ <( # it'`,
    'git commit -m "one\n\n# two"',
    'echo "$HOME" # done',
    'echo ${HOME##*/} "${EDITOR:-vi}" ${HOME:0:3}',
    'git log 2>/dev/null >notes/log.txt; cat < README.md',
  ])('%s', (command) => {
    expect(allowsCommand(command, { allow })).toBe(true);
  });

  test.each([
    'git-crypt unlock',
    'npm test --force',
    'git status; rm x',
    'git status\nrm x',
    'git status & rm x',
    'git status |& rm x',
    'echo $(rm x)',
    'echo "`rm x`"',
    'echo \\" ; rm x ; echo \\"',
    "echo \\' ; rm x ; echo \\'",
    'echo \\>& rm x',
    'cat <(rm x)',
    `echo "\${x:-"'"}" ; rm -rf src ; echo "'"`,
    'A=1 git status',
    'echo x > /tmp/x',
    'echo x >> ~/.profile',
    'echo x >../x',
    'echo x &> "$HOME"',
    'echo x >.git/config',
    'echo x > link/y',
    'git checkout other && echo x > a',
    'cat </dev/tcp/localhost/80',
    "echo 'a[$(rm x)]'",
    'echo a > >(rm x)',
    "echo $'\\'' ; rm x ; echo $'\\''",
    "echo ${a:=$'\\x24(rm x)'} ${a@P}",
    "echo ${a:='$'} ${b:=c[${a}'(rm x)']} ${!b}",
    "echo ${a:='$'} ${b:=c[${a}'(rm x)']} $[b]",
    'echo () (rm x); echo',
    "git status # it's\nrm x\necho '",
    "cat <<END\nit's\nEND\nrm x\necho '",
    ' ',
  ])('but not %j', (command) => {
    expect(allowsCommand(command, { allow })).toBe(false);
  });
});

describe('a rule that asks or denies outranks one that allows', () => {
  test.each([
    'git ${x}push',
    '$x',
    "a['$(git push)']=1",
    "PS4='$(git push)'; set -x; ls",
    'eval "git $x"',
    'source /dev/stdin <<< "git push"',
    'git {push,origin}',
    'git pu{sh,sh}',
    'git pus?',
    'git -C . push',
    '{ git push; }',
    '>&-git push',
    '! git push',
    'if git push; then ls; fi',
    'for x in a; do git push; done',
    'A=1 git push',
    'command git push',
    'env -u A /usr/bin/git push',
    'echo push | xargs git',
    "sh -c 'ls; git push'",
    'eval git "push; ls"',
    'echo "git push" | sh',
    "cat <<'END'\nit's\nEND\ngit push",
    'cat <<END\n$(git push)\nEND',
    'git push origin main',
    'git add . && git push',
    'git status | git push',
    'git  push',
    `git "pu"sh`,
    'git \\\n push',
    'echo $(git push)',
    'echo "now `git push`"',
    '(git push)',
    'git push>log',
    'echo \\" ; git push ; echo \\"',
  ])('%j', (command) => {
    for (const list of ['ask', 'deny'] as const)
      expect(allowsCommand(command, { allow: ['Bash'], [list]: ['Bash(git push:*)'] })).toBe(false);
  });

  test('only where it applies', () => {
    const ask = ['Bash(git push:*)', 'Bash(:*)', 'Bash(rm'];
    for (const command of [
      'git status -s',
      'git commit -m "x && git push"',
      'git pushy',
      `git commit -m "$(cat <<'END'\nDon't \`git push\`\nEND\n)"`,
      'cd "$HOME" && for x in *.ts; do echo "$x"; done',
      "find . \\( -name '*.ts' \\) -exec grep -n x {} +",
      'find .; . venv/bin/activate; bash build.sh',
    ])
      expect(allowsCommand(command, { allow: ['Bash'], ask })).toBe(true);
  });
});

test.each([
  ['Read', { file_path: 'a' }, { allow: ['Read'] }, true],
  ['Read', { file_path: 'a' }, { allow: ['Read(src/**)'] }, false],
  ['Read', { file_path: 'a' }, { allow: ['Read'], deny: ['Read(.env)'] }, false],
  ['read', {}, { allow: ['Read'] }, false],
  ['Bash', { command: 'a $(b)' }, { allow: ['Bash()'] }, true],
  ['Bash', {}, { allow: ['Bash(:*)'] }, false],
  ['WebFetch', { url: 'https://docs.Example.com:8443/a' }, { allow: ['WebFetch(domain:example.com)'] }, true],
  ['WebFetch', { url: 'https://badexample.com' }, { allow: ['WebFetch(domain:example.com)'] }, false],
  ['WebFetch', { url: 'https://example.com@evil.org' }, { allow: ['WebFetch(domain:example.com)'] }, false],
  ['WebFetch', { url: 'example.com' }, { allow: ['WebFetch(domain:example.com)'] }, false],
  ['WebFetch', { url: 'https://a.org' }, { allow: ['WebFetch'], ask: ['WebFetch(domain:a.org)'] }, false],
])('%s %j under %j', (toolName, input, given, isAllowed) => {
  expect(isToolAllowed(toolName, input, rules(given))).toBe(isAllowed);
});

describe("the agents' settings files", () => {
  afterEach(() => setProjectPermissionTrustResolver(undefined));

  function write(folder: string, file: string, settings: unknown): void {
    mkdirSync(join(folder, '.claude'), { recursive: true });
    writeFileSync(
      join(folder, '.claude', file),
      typeof settings === 'string' ? settings : JSON.stringify(settings),
    );
  }

  test("a project's own allow rules count once the user trusts it, its other rules always", () => {
    const project = temporaryFolder();
    write(homedir(), 'settings.json', { permissions: { allow: ['WebSearch'] } });
    write(project, 'settings.json', { permissions: { allow: ['Bash', 7], deny: ['Read(.env)'] } });
    write(project, 'settings.local.json', { permissions: { ask: ['Write'] } });

    const distrusted = { allow: ['WebSearch'], deny: ['Read(.env)'], ask: ['Write'] };
    expect(loadMergedPermissionRules(project)).toEqual(distrusted);
    setProjectPermissionTrustResolver(() => {
      throw new Error('no database');
    });
    expect(loadMergedPermissionRules(project)).toEqual(distrusted);
    setProjectPermissionTrustResolver((dir) => dir === project);
    expect(loadMergedPermissionRules(project).allow).toEqual(['WebSearch', 'Bash']);
  });

  test('tell whether a project allows itself anything', () => {
    const project = temporaryFolder();
    expect(projectSettingsContainAllowRules(project)).toBe(false);
    write(project, 'settings.json', { permissions: { allow: [], deny: ['Bash'] } });
    write(project, 'settings.local.json', '{ "permissions": ');
    expect(projectSettingsContainAllowRules(project)).toBe(false);
    write(project, 'settings.local.json', { permissions: { allow: ['Bash'] } });
    expect(projectSettingsContainAllowRules(project)).toBe(true);
  });
});
