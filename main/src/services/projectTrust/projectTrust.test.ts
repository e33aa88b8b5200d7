/*
 * Tests the checks behind the trust question against real folders and files. They cover which
 * project a folder belongs to and what was answered for it, what Claude Code's own settings say,
 * and whether a repository brings settings for Claude or for other agents. The last two look
 * mainly at which files and keys exist, so nearly empty files are enough here.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { setAgentProviderAccessResolver } from '../../../../shared/agents';
import { migratedDatabaseService, projectWithSession, temporaryFolder } from '../../../../test/builders';
import {
  bringsAgentSettings,
  bringsSettingsOfOthers,
  isInTrustedProject,
  isTrustedInClaude,
} from './projectTrust';

test('the rules in a folder count when the user trusts the project it belongs to', () => {
  const records = migratedDatabaseService();
  const addProject = (path: string, trust: string | null, worktree_path: string) => {
    const { project } = projectWithSession(records.getDb(), { path, session: { worktree_path } });
    records.updateProject(project.id, { permission_trust: trust });
  };
  addProject('/code/trusted', 'trusted', '/elsewhere/of-trusted');
  // A session's worktree outranks the path it lies under, so this folder follows the declined
  // project although the trusted one surrounds it.
  addProject('/code/declined', 'declined', '/code/trusted/worktrees/of-declined');
  addProject('/code/unasked', null, '/elsewhere/of-unasked');

  const trusted = ['/code/trusted', '/code/trusted/packages/a', '/elsewhere/of-trusted'];
  const others = [
    '/code/trusted-not', // a neighbour with a similar name
    '/code/trusted/worktrees/of-declined',
    '/code/declined/packages/a',
    '/code/unasked',
    '/code',
  ];
  expect([...trusted, ...others].filter((folder) => isInTrustedProject(records, folder))).toEqual(trusted);
});

test('what was trusted in the terminal of Claude Code is trusted here, with all that lies in it', () => {
  const file = join(homedir(), '.claude.json');
  const told = (hasTrustDialogAccepted: boolean) => ({ hasTrustDialogAccepted });
  writeFileSync(file, JSON.stringify({ projects: { '/code/shop': told(true), '/code/tea': told(false) } }));
  // Trust reaches down to '/code/shop/worktrees/a' but neither up to '/code' nor across to
  // '/code/shop-b', which merely begins with the same letters. '/code/tea' is listed with false,
  // which counts like not being listed.
  const folders = ['/code/shop', '/code/shop/worktrees/a', '/code/shop-b', '/code/tea', '/code'];
  expect(folders.filter(isTrustedInClaude)).toEqual(['/code/shop', '/code/shop/worktrees/a']);
  // JSON cut off in the middle, as after an interrupted write. What was accepted before no longer
  // counts, and the caller gets false and no exception.
  writeFileSync(file, '{"projects": {"/code');
  expect(isTrustedInClaude('/code/shop')).toBe(false);
});

// Top-level keys count whatever they hold, so an empty `hooks` or `env` is enough. `permissions`
// alone is not, because those rules are checked elsewhere, and names beginning with "halvoran-"
// are skipped in the agent folders.
test.each([
  ['hooks', '.claude/settings.json', '{"hooks": {}}', true],
  ['the address that its key is sent to', '.claude/settings.local.json', '{"env": {}}', true],
  ['tool servers', '.mcp.json', '{}', true],
  ['a skill', '.claude/skills/tea/SKILL.md', '', true],
  ['no more than what is forbidden', '.claude/settings.json', '{"permissions": {"deny": ["Bash"]}}', false],
  ['an agent of ours', '.claude/agents/halvoran-plan.md', '', false],
])('a repository that gives an agent %s', (_, file, text, isAsked) => {
  const repository = temporaryFolder();
  mkdirSync(dirname(join(repository, file)), { recursive: true });
  writeFileSync(join(repository, file), text);
  expect(bringsAgentSettings(repository)).toBe(isAsked);
});

test.each([
  ['codex', '.codex/config.toml'],
  ['omp', '.omp/mcp.json'],
  ['omp', 'lsp.json'],
  ['pi', '.pi/settings.json'],
])('what a repository brings for %s in %s is asked about as long as that may work', (agent, file) => {
  // The resolver reads this object at every call, so changing `on` later switches the agent off
  // without installing another resolver.
  const access = { on: true };
  setAgentProviderAccessResolver((provider) => access.on && provider === agent);
  // The resolver is shared by everything that asks about provider access, so it has to be reset or
  // it would reach into later tests.
  onTestFinished(() => setAgentProviderAccessResolver(null));
  const repository = temporaryFolder();
  // For '.codex/config.toml' this leaves an empty '.codex' folder, which must not count yet; for
  // 'lsp.json' it only makes sure that the repository exists.
  mkdirSync(dirname(join(repository, file)), { recursive: true });
  expect(bringsSettingsOfOthers(repository)).toBe(false);
  // The file stays empty: its presence decides, not its content.
  writeFileSync(join(repository, file), '');
  expect(bringsSettingsOfOthers(repository)).toBe(true);
  access.on = false;
  expect(bringsSettingsOfOthers(repository)).toBe(false);
});
