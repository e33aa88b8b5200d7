import { expect, test } from 'vitest';
import { eventually } from '../builders';
import { sshServer } from '../stand-ins/sshServer';
import { startApp } from './index';

test('another machine is checked, opened in a terminal, and remembered when it is off', async () => {
  const { env, countTerminals, switchOff } = await sshServer();
  const app = await startApp({ env, isDevelopmentBuild: true });
  const { hosts, config } = app.rpc.halvoran;
  const box = { label: 'Box', sshTarget: 'box' };
  expect(await hosts.add.mutate(box)).toMatchObject({ ok: false, error: 'feature_disabled' });
  await config.update.mutate({ agents: { enabled: true } });
  const added = await hosts.add.mutate(box);
  const id = added.ok ? added.id : '';
  const view = () => hosts.get.query({ id });
  await eventually(view).toMatchObject({ lifecycleState: 'online', preflightRunning: false });
  const { preflight } = await view();

  const opened = await hosts.terminalOpen.mutate({ hostId: id });
  const terminalId = opened.ok ? opened.terminalId : '';
  await hosts.terminalResize.mutate({ terminalId, cols: 91, rows: 27 });
  await hosts.terminalInput.mutate({ terminalId, text: 'stty size\r' });
  const screen = async () => (await hosts.terminalBacklog.query({ terminalId })).backlog;
  await eventually(screen).toContain('27 91');

  await switchOff();
  expect(await hosts.runPreflight.mutate({ id })).toMatchObject({ ok: true, result: { reachable: false } });
  expect(await view()).toMatchObject({ lifecycleState: 'unreachable', preflight });
  expect(countTerminals()).toBe(0);
});
