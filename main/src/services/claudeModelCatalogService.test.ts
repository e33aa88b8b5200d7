/*
 * Checks the list of further models in two steps: the filter alone, with a row for each of its
 * rules, then the service with real processes, which are counted to show when an answer is reused.
 */
import { expect, test } from 'vitest';
import { agentEnvironment, claudeExecutable } from '../../../test/agents';
import { temporaryFolder } from '../../../test/builders';
import { ClaudeModelCatalogService, projectClaudeModelRows } from './claudeModelCatalogService';

test('pickers get each further model once, and none that they show already', () => {
  const rows = [
    { value: 'default', displayName: 'Default' },
    { value: 'opus', resolvedModel: 'claude-opus-9', displayName: 'Opus' },
    null,
    { value: ' next ', resolvedModel: 'claude-next-1', displayName: 'Next', description: ' New ' },
    { value: 'claude-next-1', displayName: 'Next 1' },
    { value: 'Claude-Fable-5-2', displayName: 'Fable 5.2' },
    { value: 'own-model', displayName: ' ' },
    { value: 'one-too-many' },
  ];
  // Both names of claude-next-1 share one key, so the first row wins. A blank label falls back to
  // the id. With two models taken the limit is reached, and the last row is not looked at.
  expect(projectClaudeModelRows(rows, 2)).toEqual([
    { id: 'next', resolvedModel: 'claude-next-1', label: 'Next', description: 'New' },
    { id: 'own-model', label: 'own-model', description: '' },
  ]);
});

test('the agent itself is asked once, and again only after it could not answer', async () => {
  let executable: string | undefined;
  let starts = 0;
  const service = new ClaudeModelCatalogService({
    findExecutable: () => executable,
    environment: () => (starts++, agentEnvironment('http://127.0.0.1:9', temporaryFolder())),
  });
  expect(await service.getCatalog()).toEqual({ models: [], defaultModel: null });
  executable = '/bin/false';
  await expect(service.getCatalog()).rejects.toThrow('exited with code 1');
  executable = claudeExecutable();
  const [first, second] = await Promise.all([service.getCatalog(), service.getCatalog()]);
  expect(first).toBe(second);
  // One start for /bin/false and one for the pair of calls, which share a promise. The first call
  // found no executable and returned before any environment was asked for.
  expect(starts).toBe(2);
});
