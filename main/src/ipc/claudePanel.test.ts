/*
 * Sends the settings requests of a Claude chat to a chat program built for the test and reads all
 * three settings back after each step. The steps run from the defaults through accepted, refused
 * and oddly typed values to values that the handlers never saw.
 */
import { expect, test } from 'vitest';
import type { EffortLevel } from '../../../shared/agents';
import { chatProgram } from '../../../test/builders/chatProgram';

test('each chat keeps its own model, fast mode and effort', async () => {
  const { ask, addSession, panelManager, databaseService } = await chatProgram();
  const { id: sessionId } = await addSession('grow-tea');
  const { id } = await panelManager.createPanel({ sessionId, type: 'claude' });
  const read = async () => {
    const answers = [
      await ask('claude-panels:get-model', id),
      await ask('claude-panels:get-fast-mode', id),
      await ask('claude-panels:get-effort', id),
    ];
    return answers.map((answer) => answer.success && answer.data);
  };
  expect(await read()).toEqual(['opus', false, null]);
  await ask('claude-panels:set-model', id, 'sonnet');
  await ask('claude-panels:set-fast-mode', id, true);
  await ask('claude-panels:set-effort', id, 'max');
  // A refused effort writes nothing, so the next read still finds 'max'.
  expect(await ask('claude-panels:set-effort', id, 'extreme' as EffortLevel)).toEqual({
    success: false,
    error: 'Invalid reasoning effort: extreme',
  });
  expect(await read()).toEqual(['sonnet', true, 'max']);
  // Only the boolean true turns fast mode on; the text 'true' is stored as false.
  await ask('claude-panels:set-fast-mode', id, 'true' as never);
  await ask('claude-panels:set-effort', id, null);
  expect(await read()).toEqual(['sonnet', false, null]);
  // Goes past the handlers' checks, so only the reading side can turn these values away.
  databaseService.updatePanelSettings(id, { model: 'gpt-5.5', reasoningEffort: 'extreme' });
  expect(await read()).toEqual(['opus', false, null]); // neither is Claude's
});
