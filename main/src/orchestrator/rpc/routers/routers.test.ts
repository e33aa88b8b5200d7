import { rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { appRouter } from '../appRouter';
import { createContext } from '../context';

const settings = join(homedir(), '.claude.json');
afterEach(() => {
  rmSync(settings, { force: true });
  vi.unstubAllEnvs();
});

test('the tool servers of the agent are listed without anything that may hold a key', async () => {
  const { mcps } = appRouter.createCaller(createContext()).halvoran;
  expect(await mcps.list()).toEqual([]);
  writeFileSync(settings, 'not JSON');
  expect(await mcps.list()).toEqual([]);

  const files = {
    command: '/opt/bin/files --token=s3cret',
    args: ['--key', 's3cret'],
    env: { KEY: 's3cret' },
  };
  const tickets = {
    type: 'sse',
    url: 'https://user:s3cret@tickets.example/s3cret?key=s3cret',
    headers: { a: 's3cret' },
  };
  const projects = { '/work/app': { mcpServers: { tickets } }, '/work/odd': { mcpServers: 'none' } };
  writeFileSync(settings, JSON.stringify({ mcpServers: { files, odd: 7 }, projects }));
  expect(await mcps.list()).toEqual([
    { name: 'files', scope: 'global', transport: 'stdio', target: 'files' },
    {
      name: 'tickets',
      scope: 'project',
      projectPath: '/work/app',
      transport: 'sse',
      target: 'https://tickets.example',
    },
  ]);
});

test.each([
  ['what is asked for', {}, 'interactive', 'interactive'],
  ['the environment, when nothing is asked for', {}, undefined, 'interactive'],
  ['a lock, whatever is asked for', { getForcedSubstrate: () => 'sdk' as const }, 'interactive', 'sdk'],
] as const)('a launch runs on %s', async (_, context, requestedSubstrate, substrate) => {
  vi.stubEnv('HALVORAN_SUBSTRATE', 'interactive');
  const { substrates } = appRouter.createCaller(createContext(context)).halvoran;
  expect(await substrates.resolveEffective({ requestedSubstrate })).toEqual({ substrate });
});
