/*
 * Drives the creation of quick sessions through the same channel that the page uses, against a
 * program built by chatProgram with scripted agents. The tests send a wish, then compare the
 * answer with the session row, the run, the tabs and the repository. They cover which runtime a
 * wish leads to, requests that overlap, refusals that must leave no trace, and the invented branch
 * names.
 */
import { expect, test } from 'vitest';
import type { QuickSessionRequest } from '../../../../shared/types/quickSession';
import { ScriptedAgent } from '../../../../test/agents/scriptedAgent';
import { ScriptedTerminal } from '../../../../test/agents/scriptedTerminal';
import { chatProgram } from '../../../../test/builders/chatProgram';
import {
  generateQuickWorktreeBranchName,
  QUICK_NAME_ADJECTIVES,
  QUICK_NAME_NOUNS,
} from '../../services/sessions/quickSessionNames';

/**
 * A function and not a constant, so that each program gets agents of its own and no state passes
 * from one row of the table to the next.
 */
const allAgents = () => ({
  claudeCodeManager: new ScriptedAgent({}),
  interactiveCliManager: new ScriptedTerminal({}),
  codexSdkManager: new ScriptedAgent({}),
  codexPtyManager: new ScriptedTerminal({}),
  ompSdkManager: new ScriptedAgent({}),
});

type Wish = Omit<QuickSessionRequest, 'projectId'>;
/**
 * The cast is needed because the types allow neither value. The request schema turns both into
 * undefined, so this row must end like the empty wish.
 */
const bogus = { substrate: 'bogus', worktreeMode: 'moon' } as unknown as Wish;

// The third row shows that the ultracode effort beats a provider asked for beside it: codex is
// wished for, and claude-interactive comes out. A chat tab is open from the start exactly where
// the substrate is interactive.
test.each<[Wish, runtime: string, substrate: string, hasOpenChat: boolean]>([
  [{}, 'claude-interactive', 'interactive', true],
  [bogus, 'claude-interactive', 'interactive', true],
  [{ effort: 'ultracode', agentProvider: 'codex' }, 'claude-interactive', 'interactive', true],
  [{ substrate: 'sdk' }, 'claude-sdk', 'sdk', false],
  [{ agentRuntime: 'claude-sdk' }, 'claude-sdk', 'sdk', false],
  [{ agentProvider: 'codex', agentModel: 'gpt-5.5' }, 'codex-sdk', 'sdk', false],
  [{ agentProvider: 'codex', agentRuntime: 'codex-pty' }, 'codex-pty', 'interactive', true],
  [{ agentProvider: 'omp' }, 'omp-sdk', 'sdk', false],
])('a session for %j runs on %s (%s)', async (wish, agent_runtime, substrate, hasOpenChat) => {
  const settings = { agentProviderAccess: { omp: true } };
  const { ask, project, databaseService, panelManager, services } = await chatProgram(allAgents(), settings);
  const answer = await ask('sessions:create-quick', { projectId: project.id, ...wish });
  // The data can be read only from a successful answer. A refusal falls back to an empty object,
  // and the test then fails at the expectations on the session.
  const { sessionId = '', runId = '', claudePanelId } = (answer.success && answer.data) || {};
  const session = databaseService.getSession(sessionId);
  expect(session).toMatchObject({ agent_runtime, substrate, is_quick: 1, run_id: runId, chat_run_id: runId });
  expect(session?.status).toBe('completed'); // it rests until somebody speaks
  // The provider has no column in the table, as the runtime begins with it: a row with codex-pty
  // must hold the provider codex.
  expect(agent_runtime).toMatch(new RegExp(`^${session?.agent_provider}-`));
  expect(services.workflowRegistry.getRunById(runId)?.agent_provider).toBe(session?.agent_provider);
  const chats = panelManager.getPanelsForSession(sessionId).filter(({ type }) => type === 'claude');
  // Compares the whole list, so a second chat tab would fail too, as would an answer that names
  // another tab than the one that exists.
  expect(chats.map(({ id }) => id)).toEqual(hasOpenChat ? [claudePanelId] : []);
});

test('sessions that are asked for together get what each of them asked for', async () => {
  const { ask, project, databaseService } = await chatProgram(allAgents());
  const wishes: Wish[] = [
    { branchName: 'tea', agentPermissionMode: 'acceptEdits', substrate: 'sdk' },
    { branchName: 'coffee', worktreeMode: 'in-place', substrate: 'sdk' },
  ];
  // Both requests are sent before either is answered, so their work can overlap. Promise.all keeps
  // the order of the wishes, whichever ends first, so the first answer is the one for tea.
  const answers = await Promise.all(
    wishes.map((wish) => ask('sessions:create-quick', { projectId: project.id, ...wish })),
  );
  const sessions = answers.map(
    (answer) => answer.success && databaseService.getSession(answer.data?.sessionId ?? ''),
  );
  expect(sessions).toMatchObject([
    { worktree_name: 'tea', agent_permission_mode: 'acceptEdits', in_place: 0 },
    { worktree_name: 'coffee', agent_permission_mode: null, in_place: 1, worktree_path: project.path },
  ]);
});

test('a session that cannot be leaves nothing behind', async () => {
  const settings = { agentProviderAccess: { codex: false } };
  const { ask, project, repository, sessionManager } = await chatProgram({}, settings);
  // The wish is spread after the project's id and can replace it, even with undefined. A session
  // made against expectation yields 'created', which matches none of the texts below.
  const refusal = async (wish: object) => {
    const answer = await ask('sessions:create-quick', { projectId: project.id, ...wish });
    return answer.success ? 'created' : answer.error;
  };
  expect(await refusal({ projectId: undefined })).toMatch(/^sessions:create-quick: projectId /);
  expect(await refusal({ projectId: 404 })).toBe('Project with ID 404 not found');
  expect(await refusal({ agentProvider: 'codex' })).toContain('Codex is turned off');
  expect(await refusal({ substrate: 'interactive' })).toBe(
    'The terminal of Claude cannot be used in Halvoran yet.',
  );
  expect(await refusal({ designIdeaId: 'none' })).toBe('Idea none not found.');
  expect(await sessionManager.getAllSessions()).toEqual([]);
  expect(await repository.branches()).toEqual(['main']);
  // Git prints one line for each worktree, so output without a line break means that only the main
  // checkout is there.
  expect(await repository.git(['worktree', 'list'])).not.toContain('\n');
});

test('invented names are plain words with the day in UTC', () => {
  // At this hour it is still July 14 in the Americas, so a name built from the local day would end
  // in 20260714 there.
  const evening = new Date('2026-07-15T03:04:05Z');
  expect(generateQuickWorktreeBranchName(() => 0, evening)).toBe('amber-alpaca-20260715');
  expect(generateQuickWorktreeBranchName(() => 0.999999)).toMatch(/^[a-z]+-[a-z]+-\d{8}$/);
  for (const [words, least] of [
    [QUICK_NAME_ADJECTIVES, 40],
    [QUICK_NAME_NOUNS, 60],
  ] as const) {
    expect(new Set(words).size).toBe(words.length);
    expect(words.length).toBeGreaterThanOrEqual(least);
  }
});
