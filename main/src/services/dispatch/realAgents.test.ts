/*
 * Sends turns through the dispatch facade to a Claude lane whose model answers from a script. The
 * first test switches the provider off and on in the settings between turns; the second aborts one
 * of two spawns that share a run. Spawns of one run are told apart by their spawn key.
 */
import { expect, onTestFinished, test } from 'vitest';
import { parseAgentProviderDisabled, setAgentProviderAccessResolver } from '../../../../shared/agents';
import { claudeLane } from '../../../../test/agents/claudeLane';
import { eventually, recordingLogger } from '../../../../test/builders';
import type { Scenario } from '../../../../test/model/scriptedModel';
import { selectRun } from '../../orchestrator/workflowStore';
import { ConfigManager } from '../configManager';
import type { CliSpawnOptions } from '../panels/cli/AbstractCliManager';
import { SubstrateDispatchFacade } from '../substrateDispatchFacade';

/** A run whose agents are reached as the program reaches them. */
async function runBehindDispatch(scenario: Scenario) {
  const lane = await claudeLane(scenario);
  const facade = new SubstrateDispatchFacade({
    managers: [{ lane: 'claude-sdk', manager: lane.manager }],
    registry: { getRunById: (id) => selectRun(lane.db, id) },
    logger: recordingLogger(),
  });
  const runId = lane.addRun();
  const spawn = (prompt: string, more: Partial<CliSpawnOptions> = {}) =>
    facade.spawnCliProcess({
      panelId: runId,
      sessionId: runId,
      worktreePath: lane.session.worktree_path,
      prompt,
      ...more,
    });
  return { lane, facade, runId, spawn };
}

test('a provider that is switched off refuses the next turn, and works again at once', async () => {
  const { spawn } = await runBehindDispatch(() => 'done');
  const settings = new ConfigManager(recordingLogger());
  await settings.initialize();
  // The resolver is shared by the whole module, so it is taken out again when the test ends, or
  // later tests would ask these settings.
  setAgentProviderAccessResolver((provider) => settings.isAgentProviderEnabled(provider));
  onTestFinished(() => setAgentProviderAccessResolver(null));

  await settings.updateConfig({ agentProviderAccess: { claude: false } });
  // A refusal arrives as a rejection; its text must still be enough to recover the provider and
  // the message.
  const refusal = await spawn('go').catch(String);
  expect(parseAgentProviderDisabled(refusal)).toEqual({
    provider: 'claude',
    message: expect.stringContaining('Settings → Integrations'),
  });
  await settings.updateConfig({ agentProviderAccess: { claude: true } });
  expect(await spawn('go')).toEqual({ resultText: 'done' });
});

test('a cancelled lane stops in the middle of its turn while the other goes on', async () => {
  const { lane, facade, runId, spawn } = await runBehindDispatch(({ body }) =>
    JSON.stringify(body.messages).includes('stay busy') ? { delayMs: 60_000 } : 'done',
  );
  // The catch is attached at once, so a rejection during the abort is already handled.
  const cancelled = spawn('stay busy', { spawnKey: `${runId}:1` }).catch(() => 'stopped');
  // Once the model has been asked, the turn is surely under way.
  await eventually(() => lane.model.requests.length).toBeGreaterThan(0);
  expect(facade.listLiveSpawnKeys(runId)).toEqual([`${runId}:1`]);
  const other = spawn('work', { spawnKey: `${runId}:2` });
  await facade.abort(`${runId}:1`);
  // Either a rejection or a result without text will do.
  expect(await cancelled).not.toEqual({ resultText: expect.anything() });
  expect(await other).toEqual({ resultText: 'done' });
});
