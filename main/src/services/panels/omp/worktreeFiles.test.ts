/*
 * Checks writeOmpMcpConfig and writeOmpAgentFiles on real files, in a git project made for each
 * test. The user's files are laid down first, then the writer runs, and the assertions read the
 * disk, git's status or the returned lists. In the test of the agents each `put` builds on what
 * the one before left behind, so the order of its steps counts.
 */
import { readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { gitProject, recordingLogger } from '../../../../../test/builders';
import type { EffectiveAgent } from '../../../orchestrator/agents';
import { writeOmpAgentFiles, writeOmpMcpConfig } from './worktreeFiles';

const server = { nodeExecutablePath: '/usr/bin/node', bridgeScriptPath: '/tools.cjs' };
/**
 * The cast stands in for the other fields of an agent; these three are what the rendered file is
 * made from.
 */
const agent = (agentKey: string, systemPrompt = 'Work.') =>
  ({ agentKey, systemPrompt, description: 'Does: it' }) as EffectiveAgent;

test('OMP finds our tools beside the user’s own, no secret in them, and git sees neither', async () => {
  const { path, git, write } = await gitProject();
  write('.omp/mcp.json', JSON.stringify({ mcpServers: { maps: { command: 'maps' } } }));
  const place = { worktreeRoot: path, logger: recordingLogger() };
  await writeOmpMcpConfig({ ...place, ...server });
  const { mcpServers } = JSON.parse(readFileSync(join(path, '.omp/mcp.json'), 'utf8'));
  // Compares the whole map: the user's `maps` has to survive, and each variable has to hold its
  // own name instead of a value.
  expect(mcpServers).toEqual({
    maps: { command: 'maps' },
    halvoran: {
      command: '/usr/bin/node',
      args: ['/tools.cjs'],
      env: {
        HALVORAN_RUN_ID: 'HALVORAN_RUN_ID',
        HALVORAN_ORCH_SOCKET: 'HALVORAN_ORCH_SOCKET',
        HALVORAN_ORCH_TOKEN: 'HALVORAN_ORCH_TOKEN',
        HALVORAN_SPAWN_KEY: 'HALVORAN_SPAWN_KEY',
      },
      timeout: 0,
    },
  });
  expect(await git(['status', '--porcelain'])).toBe('');
});

test('a file that the repository tracks stays as it is', async () => {
  const { path, git, write, commit } = await gitProject();
  write('.omp/mcp.json', '{"mcpServers": {}}');
  await commit('Tools for everybody');
  const place = { worktreeRoot: path, logger: recordingLogger() };
  await writeOmpMcpConfig({ ...place, ...server });
  expect(await git(['status', '--porcelain'])).toBe('');
  expect(readFileSync(join(path, '.omp/.mcp.json'), 'utf8')).toContain('halvoran');

  // Git still tracks the path although this content is not committed, so the name clash is found
  // and the call rejects.
  write('.omp/mcp.json', '{"mcpServers": {"halvoran": {"command": "other"}}}');
  await expect(writeOmpMcpConfig({ ...place, ...server })).rejects.toThrow('of its own');
});

test('the agents of a run are kept up to date, and the user’s own are never touched', async () => {
  const { path, write } = await gitProject();
  const logger = recordingLogger();
  const put = (...agents: EffectiveAgent[]) => writeOmpAgentFiles({ worktreeRoot: path, agents, logger });
  const folder = join(path, '.omp/agents');
  write('.omp/agents/halvoran-implement.md', 'mine');
  write('.omp/agents/notes.md', 'mine');

  const both = [agent('implement'), agent('code-review')];
  // Neither name is in a list of ours yet. The one whose file exists counts as the user's, the
  // other is free to write.
  expect(await put(...both)).toEqual({
    written: ['halvoran-code-review.md'],
    skipped: ['halvoran-implement.md'],
    removed: [],
  });
  expect(logger.lines.join()).toContain('not written by halvoran');
  const review = join(folder, 'halvoran-code-review.md');
  const { mtimeMs } = statSync(review);
  expect((await put(...both)).written).toEqual([]);
  // An unchanged time shows that the file was really left alone, not just missing from the
  // returned list.
  expect(statSync(review).mtimeMs).toBe(mtimeMs);
  expect((await put(agent('code-review', 'Look twice.'))).written).toEqual(['halvoran-code-review.md']);
  expect(readFileSync(review, 'utf8')).toMatch(
    /^---\nname: halvoran-code-review\ndescription: "Does: it"\n---\n\nLook twice\.\n$/,
  );
  // With no agents wanted, only what the list names as ours goes.
  expect((await put()).removed).toEqual(['halvoran-code-review.md']);
  expect(readdirSync(folder).sort()).toEqual(['halvoran-implement.md', 'notes.md']);
});

test('a damaged list of our files, or one that names others, makes none of them ours', async () => {
  const { path, write } = await gitProject();
  write('.omp/agents/notes.md', 'mine');
  const manifest = join(path, '.omp/halvoran-agents.json');
  // The first text is no JSON; the second parses, but neither name has the form of our files. With
  // no agents wanted, each name taken as ours would be deleted, and the first one leads to the
  // project's README.
  for (const text of ['{', '{"files": ["../../README.md", "notes.md"]}']) {
    writeFileSync(manifest, text);
    const place = { worktreeRoot: path, logger: recordingLogger() };
    expect((await writeOmpAgentFiles({ ...place, agents: [] })).removed).toEqual([]);
  }
  expect(readdirSync(path)).toContain('README.md');
});
