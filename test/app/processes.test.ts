/*
 * Checks which processes the program counts as its own and which it ends, with real processes
 * whose pids are looked at afterwards. They come from an agent's command, from the test itself, or
 * from a second instance. Each test looks both at what must end and at what the page or the RPC
 * tree says about it, and some also at what must stay. Helpers set up a chat with a server left
 * running and open the screen for machines.
 */
import { spawn } from 'node:child_process';
import { mkdirSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { eventually, isRunning, temporaryFolder } from '../builders';
import { answersToolCall } from '../model/scriptedModel';
import { startApp } from '.';
import { agentAtWork } from './agentAtWork';

/** A chat whose agent has left a server running in the background. Answers the server's process. */
async function serverLeftByAgent(seconds: number) {
  // The ampersand lets the command return while sleep goes on, and the redirected output keeps
  // sleep from holding the output of the call open. Each test passes its own number of seconds, so
  // that the command can be told from others.
  const command = `sleep ${seconds} > /dev/null 2>&1 &`;
  const work = await agentAtWork((request) =>
    answersToolCall(request) ? 'It runs.' : [{ type: 'tool', name: 'Bash', input: { command } }],
  );
  const { page, say, rpc, projectId } = work;
  await say('Start the server.');
  let server = 0;
  // Each try does two things: it allows the command if the question is still open, and looks for
  // the process. The pid stays 0 until it is found, which is why the wait is for more than 0.
  await eventually(async () => {
    await page.keyboard.press('Alt+1'); // allows it, once one could have read what it is
    const { processes } = await rpc.system.snapshot.query({ projectId });
    const found = processes.find((one) => one.command === `sleep ${seconds}`);
    if (found && 'pid' in found) server = found.pid;
    return server;
  }).toBeGreaterThan(0);
  // Cleans up if the test has not ended the server. A signal to a pid that no longer exists would
  // throw, hence the check.
  onTestFinished(() => void (isRunning(server) && process.kill(server)));
  return { ...work, server };
}

async function openMachines(page: Page) {
  // The chat must be listed before the palette takes over the keyboard.
  await page.getByRole('navigation', { name: 'Sessions' }).getByText('grow-tea').first().waitFor();
  await page.keyboard.press('Control+k');
  await page.keyboard.type('>See machines');
  await page.getByRole('option', { name: 'See machines' }).click();
  return page.locator('.screen:not([hidden])');
}

test('a chat and the server it has started are one group, and end together without a crash', async () => {
  const { page, server } = await serverLeftByAgent(4321);
  const machines = await openMachines(page);
  await machines.getByRole('cell', { name: 'sleep' }).waitFor();
  await machines.getByRole('button', { name: 'End grow-tea' }).click();
  // The server is one of the three that end together with the chat.
  const question = machines.getByRole('group', { name: 'End 3 processes?' });
  await question.getByRole('button', { name: 'End' }).click();
  await machines.getByText('Nothing runs for it now').waitFor();
  expect(isRunning(server)).toBe(false);
  await page.getByRole('navigation', { name: 'Sessions' }).getByText('grow-tea').first().click();
  await page.getByText('It runs.').waitFor();
  // An end that the person asked for must not be told as a crash.
  expect(await page.getByText(/exited|crashed|stopped working/).count()).toBe(0);
});

test('what a crash has left behind ends after one confirmation, and nothing else', async () => {
  const { crash, server, git, projectPath } = await serverLeftByAgent(4322);
  const worktrees = join(projectPath, 'worktrees');
  // Runs in the agent's worktree but was started by the test, as a person's editor would be. It
  // must survive, so being in the folder is not enough to be ended.
  const editor = spawn('sleep', ['4323'], { cwd: join(worktrees, 'grow-tea'), stdio: 'ignore' });
  onTestFinished(() => void editor.kill());
  await git(['worktree', 'add', '--quiet', join(worktrees, 'forgotten')]);
  // A rename that is staged but not committed; it counts as the 1 file that the question warns
  // about.
  await git(['mv', 'README.md', 'READ.md'], join(worktrees, 'forgotten'));

  // From here on the page is that of the program started after the crash; the server and the
  // worktrees are still those from before.
  const { page } = await crash();
  await page.getByText('Its agents have left 1 process running').first().waitFor();
  await page.getByRole('button', { name: 'Look at them' }).click();
  const leftOver = page.getByRole('complementary', { name: 'Left over' });
  await leftOver.getByRole('checkbox', { name: 'sleep, in “grow-tea”', checked: true }).waitFor();
  await leftOver.getByRole('checkbox', { name: 'Worktree “forgotten”', checked: true }).waitFor();
  await leftOver.getByRole('button', { name: 'End and delete' }).click();
  const question = leftOver.getByRole('group', { name: 'End 1 process, delete 1 worktree?' });
  await question.getByText('1 file in “forgotten” was never committed and will be gone.').waitFor();
  await question.getByRole('button', { name: 'End and delete' }).click();
  await leftOver.getByText('Nothing.').waitFor();
  // The server of the agent is gone and the editor still runs. The worktree of the chat stays too,
  // and only the forgotten one is deleted.
  expect([server, editor.pid!].map(isRunning)).toEqual([false, true]);
  expect(readdirSync(worktrees)).toEqual(['grow-tea']);
});

test('instances beside each other leave each other alone, also after one of them has crashed', async () => {
  // Both instances share one home directory and differ only in their data directory within it.
  const HOME = temporaryFolder();
  const start = (name: string, env = {}) => {
    const dataDirectory = join(HOME, name);
    mkdirSync(dataDirectory, { recursive: true });
    return startApp({ dataDirectory, env: { HOME, ...env } });
  };
  // An instance keeps a file named after its id, so abc.json gives abc. It can be asked for only
  // after that instance has started.
  const idOf = (name: string) => readdirSync(join(HOME, name, 'instances'))[0]!.replace('.json', '');
  const first = await start('.halvoran_first');
  // From a terminal of the first one, whose mark it then carries for life.
  await start('.halvoran_second', { HALVORAN_INSTANCE: idOf('.halvoran_first') });
  // Killed without a chance to tidy up, and before the two servers below are started.
  await first.kill();
  const showing = ['first', 'second'].map((name) => {
    const prototype = join(HOME, `.halvoran_${name}`, 'artifacts/runs/run/prototype');
    // argv0 changes how sleep appears in the list of processes: like a web server for the
    // prototype folder of one instance.
    const server = spawn('sleep', ['4324'], { argv0: `http.server -d ${prototype}`, stdio: 'ignore' });
    onTestFinished(() => void server.kill('SIGKILL'));
    return server.pid!;
  });
  const next = await start('.halvoran_first');
  // The restarted first instance ends the server for its own folder and leaves the one that
  // belongs to the second, which is still running.
  await eventually(() => showing.map(isRunning)).toEqual([false, true]); // a prototype that nobody needs now
  const { processes } = await next.rpc.halvoran.system.snapshot.query({ projectId: 1 });
  const others = processes.filter(
    ({ command }) => command.includes('halvoran_second') || command.includes('main/index.js'),
  );
  // Each process of the other instance must be marked as foreign and carry the id of the second
  // one, not of the first whose mark it was started with.
  expect(others.map((one) => [one.bucket, 'foreignInstanceId' in one && one.foreignInstanceId])).toEqual(
    others.map(() => ['foreign', idOf('.halvoran_second')]),
  );
  // Without this the comparison above would also hold for two empty lists.
  expect(others.length).toBeGreaterThan(0);
});

test('ending the agent of a workflow cancels its run, and a confirmation counts once', async () => {
  // The model holds back its answer for a minute, so the agents of the run are still at work when
  // they are ended.
  const { page, rpc, projectId, projectPath } = await agentAtWork(() => ({ delayMs: 60_000 }));
  const sessionId = await page.evaluate(async (project) => {
    const session = await window.desktopApi.sessions.createQuick({ projectId: project, substrate: 'sdk' });
    return (session.success && session.data?.sessionId) || '';
  }, projectId);
  const workflows = await rpc.workflows.list.query({ projectId });
  const workflowId = workflows.find(({ name }) => name === 'planner')?.id ?? '';
  const { runId } = await rpc.runs.start.mutate({ workflowId, projectId, sessionId });
  // The pids that belong to the run. The owner's sessionId is compared with the id of the run, not
  // with that of the chat session; a process that doesn't fit adds an empty list and so drops out.
  const pidsOfRun = async () => {
    const { processes } = await rpc.system.snapshot.query({ projectId });
    return processes.flatMap((one) =>
      one.bucket === 'owned' && one.owner?.kind === 'cli' && one.owner.sessionId === runId ? one.pid : [],
    );
  };
  await eventually(async () => (await pidsOfRun()).length).toBeGreaterThan(1);
  const selection = { kind: 'row', pids: await pidsOfRun() } as const;
  // Ending takes two steps: resolve turns the selection into a manifest, and execute gets nothing
  // but its id.
  const { manifest } = await rpc.monitorReap.resolve.mutate({ projectId, selection });
  const { errors } = await rpc.monitorReap.execute.mutate({ manifestId: manifest.id });
  expect(errors).toEqual([]);
  expect((await rpc.runs.get.query({ runId })).status).toBe('canceled');
  expect(selection.pids.filter(isRunning)).toEqual([]);

  // The manifest is used up by the first execute, so a second confirmation finds nothing and can't
  // end processes that came later.
  const again = rpc.monitorReap.execute.mutate({ manifestId: manifest.id });
  await expect(again).rejects.toMatchObject({ data: { code: 'NOT_FOUND', reason: 'not_found' } });
  // The project's own checkout is refused at resolve already, so there is no manifest to execute.
  const checkout = { kind: 'card', worktreePath: projectPath } as const;
  const own = rpc.monitorReap.resolve.mutate({ projectId, selection: checkout });
  await expect(own).rejects.toMatchObject({ data: { code: 'BAD_REQUEST', reason: 'not_reapable' } });
});
