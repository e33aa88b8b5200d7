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
  expect(projectClaudeModelRows(rows, 2)).toEqual([
    { id: 'next', resolvedModel: 'claude-next-1', label: 'Next', description: 'New' },
    { id: 'own-model', label: 'own-model', description: '' },
  ]);
});

test('the agent itself is asked once, and again only after it could not answer', async () => {
  let executable: string | undefined;
  let searches = 0;
  const service = new ClaudeModelCatalogService({
    findExecutable: () => (searches++, executable),
    environment: () => agentEnvironment('http://127.0.0.1:9', temporaryFolder()),
  });
  await expect(service.getCatalog()).rejects.toThrow('was not found');
  executable = claudeExecutable();
  const [first, second] = await Promise.all([service.getCatalog(), service.getCatalog()]);
  expect(first).toBe(second);
  expect(first.defaultModel).toBeNull();
  expect(searches).toBe(2);
});
