/*
 * Checks the pieces of a terminal start one by one, without starting an agent: the argument list,
 * the tool configuration on disk and the text of the first prompt. The arguments come from a pure
 * list of choices, while the other two use a real repository and a migrated database.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { gitProject, insertRun, migratedDatabase, recordingLogger } from '../../../../../../test/builders';
import { type InlineHooks } from '../interactiveSettingsWriter';
import { interactiveArguments, type TerminalChoices } from './interactiveArguments';
import { InteractiveMcpEnabler } from './interactiveMcpEnabler';
import { composePromptBody } from './interactivePrompt';

/**
 * The least that can be chosen; each test overrides what it is about.
 */
const plain: TerminalChoices = {
  conversation: { id: 'c1', isResumed: false },
  hooks: {} as InlineHooks,
  isUngated: false,
  isUltracode: false,
  fastMode: false,
  disabledMcps: [],
  userMcps: [],
  disallowedTools: [],
  prompt: '',
};
/**
 * Without the flag, indexOf gives -1 and the first argument is parsed instead, which is no JSON
 * and fails the test.
 */
const settingsIn = (args: string[]) => JSON.parse(args[args.indexOf('--settings') + 1] ?? '');

test('an idle terminal starts with a conversation of its own and nothing to say', () => {
  const args = interactiveArguments(plain);
  expect(args.slice(0, 4)).toEqual(['--session-id', 'c1', '--permission-mode', 'default']);
  expect(args).not.toContain('--');
  // Compared exactly, so choices that were not made must leave no key behind.
  expect(settingsIn(args)).toEqual({ hooks: {}, permissions: { allow: ['mcp__halvoran__*'] } });
});

test('every choice reaches the agent, and no value is taken for a file or for a tool', () => {
  const args = interactiveArguments({
    ...plain,
    conversation: { id: 'c1', isResumed: true },
    agentPermissionMode: 'auto',
    isUltracode: true,
    fastMode: true,
    model: 'claude-opus-5-5',
    reasoningEffort: 'high',
    enabledPlugins: { review: true },
    disabledMcps: ['my.server', 'halvoran'],
    mcpConfigPath: '/tools.json',
    systemPromptAppend: 'Be brief.',
    prompt: '--help',
  });
  // Taken from the result itself: the list below checks only its position, and its content follows
  // apart.
  const [settings] = [args[args.indexOf('--settings') + 1]];
  // The dot in "my.server" becomes an underscore, and "halvoran" is dropped from the disabled
  // servers, so the program's own tools cannot be switched off this way. After "--" the prompt
  // "--help" is read as text, not as an option.
  expect(args).toEqual([
    ...['--resume', 'c1', '--model', 'claude-opus-5-5', '--effort', 'high', '--permission-mode', 'auto'],
    '--disallowedTools=mcp__my_server__*',
    ...['--mcp-config', '/tools.json', '--settings', settings],
    ...['--append-system-prompt', 'Be brief.', '--', '--help'],
  ]);
  expect(settingsIn(args)).toMatchObject({
    enabledPlugins: { review: true },
    ultracode: true,
    fastMode: true,
  });
});

test("a session in the user's own checkout leaves nothing there", async () => {
  const { path: worktreePath, git } = await gitProject();
  const tools = new InteractiveMcpEnabler(recordingLogger());
  // In place has to come first: the second round leaves its folder in the same worktree, and the
  // check for an absent folder would then fail.
  for (const isInPlace of [true, false]) {
    const place = { worktreePath, sessionId: 's1', isInPlace };
    await tools.write(place, '/server.cjs');
    expect(existsSync(join(worktreePath, '.halvoran'))).toBe(!isInPlace);
    expect(JSON.parse(readFileSync(tools.configPath(place), 'utf8')).mcpServers.halvoran.args).toEqual([
      '/server.cjs',
    ]);
    tools.remove(place);
    // Removing deletes the file of an in-place session, while one in a separate worktree stays.
    expect(existsSync(tools.configPath(place))).toBe(!isInPlace);
  }
  // Empty although the second round's file still lies there, so git must not see it.
  expect(await git(['status', '--porcelain'])).toBe('');
});

test('the first prompt of a run says what the workflow expects, the prompt of a chat stays as it is', () => {
  const db = migratedDatabase();
  const runId = insertRun(db);
  // Without a WHERE it renames every workflow, which is enough for the one run here.
  const name = (workflow: string) =>
    db.prepare("UPDATE workflows SET name = ?, spec_json = '{}'").run(workflow);
  name('sprint');
  db.prepare("UPDATE workflow_runs SET tuning_level = 'thorough'").run();
  const prompt = composePromptBody(db, runId, 'Go.', 'workflow');
  // The s flag lets the dots run across lines. The user's prompt has to stand last, after a blank
  // line.
  expect(prompt).toMatch(/^# Report your steps.*`execute-tasks`.*# Fan-out.*halvoran-sprint-.*\n\nGo\.$/s);
  expect(prompt).toContain('tablet');
  name('__quick__');
  expect(composePromptBody(db, runId, 'Go.', 'workflow')).toBe('Go.');
  // A run that is not in the database leaves the prompt untouched too.
  expect(composePromptBody(db, 'nobody', 'Go.', 'workflow')).toBe('Go.');
});
