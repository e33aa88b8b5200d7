import { mkdirSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { BOOT_SLOTS, type BootHooks, runBootSlots } from '../../main/src/bootSteps';
import { createAppServices } from '../../main/src/ipc/services';
import { ApprovalRouter } from '../../main/src/orchestrator/approvalRouter';
import { runQuitDrain } from '../../main/src/quitDrain';
import { settingsPath } from '../../main/src/services/settingsFile';
import { createShell } from '../../main/src/shell';
import { getHalvoranDirectory } from '../../main/src/utils/halvoranDirectory';
import { agentEnvironment, claudeExecutable } from '../agents';
import { eventually, gitProject } from '../builders';
import { answersToolCall, type Scenario, scriptedModel } from '../model/scriptedModel';

/** Every service as the program wires them, without a window, and the real agent with a scripted model. */
async function startServices(scenario: Scenario) {
  const model = await scriptedModel(scenario);
  mkdirSync(dirname(settingsPath()), { recursive: true });
  writeFileSync(settingsPath(), JSON.stringify({ claudeExecutablePath: claudeExecutable() }));
  const shell = createShell({ dataDirectory: getHalvoranDirectory(), headless: true });
  const services = Object.assign(createAppServices(), { shell, getMainWindow: () => null, rpcContext: {} });
  const hooks: BootHooks[] = [];
  await runBootSlots(
    BOOT_SLOTS.filter(({ name }) => name !== 'window'),
    services,
    hooks,
    false,
  );
  const quit = () => runQuitDrain(hooks, services.logger);
  onTestFinished(quit);
  services.claudeCodeManager.getSystemEnvironment = async () => agentEnvironment(model.url, homedir());
  return { services, quit };
}

test('an agent works in a session, asks before it changes anything, rests, and ends with the program', async () => {
  const { path } = await gitProject();
  const { services, quit } = await startServices((request) =>
    JSON.stringify(request.body.messages).includes('Think')
      ? { delayMs: 60_000 }
      : answersToolCall(request)
        ? 'It stands.'
        : [{ type: 'tool', name: 'Write', input: { file_path: `${path}/tea.txt`, content: 'green\n' } }],
  );
  const { databaseService, sessionManager, panelManager, dispatchFacade, claudeCodeManager } = services;
  const project = databaseService.createProject('Shop', path);
  const session = await sessionManager.createSession({
    name: 'Sell tea',
    worktreePath: path,
    worktreeName: 'tea',
    projectId: project.id,
  });
  const { id: panelId } = await panelManager.createPanel({ sessionId: session.id, type: 'claude' });
  const status = () => sessionManager.getSession(session.id)?.status;

  const say = (prompt: string) =>
    dispatchFacade.spawnCliProcess({ panelId, sessionId: session.id, worktreePath: path, prompt });
  const turn = say('Plant tea');
  await eventually(status).toBe('running');
  const approvals = ApprovalRouter.getInstance();
  await eventually(() => approvals.getPending()).toMatchObject([{ toolName: 'Write' }]);
  await approvals.respond(approvals.getPending()[0]!.id, { behavior: 'allow' });
  await turn;
  await eventually(status).toBe('completed_unviewed');
  await eventually(() => databaseService.getExecutionDiffStats(session.id)).toMatchObject([
    { files_changed: ['tea.txt'] },
  ]);

  void say('Think about coffee');
  await eventually(status).toBe('running');
  await quit();
  expect(claudeCodeManager.processes.size).toBe(0);
  expect(status()).toBe('running'); // what was cut off is for the next start to judge
});
