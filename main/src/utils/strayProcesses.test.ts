/*
 * Starts real background processes with spawn markers and ends them in ever wider circles: one
 * agent, one worktree, all strays, then everything of this instance. After each step the list of
 * survivors must match exactly, so a process ended too early fails as well.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { onTestFinished, test } from 'vitest';
import { eventually, isRunning } from '../../../test/builders';
import { stampSpawnMarker } from './spawnMarker';
import { endOwnProcesses, endStrays } from './strayProcesses';

/** Runs a line in a shell of its own, as agents do, and answers the process that it names. */
async function started(spawnKey: string, worktree: string, line: string, detached = true): Promise<number> {
  const env = stampSpawnMarker(process.env, worktree, spawnKey);
  const shell = spawn('sh', ['-c', line], { env, detached, stdio: ['ignore', 'pipe', 'ignore'] });
  const [printed] = await once(shell.stdout, 'data');
  const pid = Number(printed);
  // Otherwise a failed test would leave its processes sleeping for up to a minute.
  onTestFinished(() => void (isRunning(pid) && process.kill(pid, 'SIGKILL')));
  return pid;
}

test('what an agent has left in the background ends, but no daemon and nothing that is still looked after', async () => {
  // The shell prints the process id of `sleep` and exits, which leaves `sleep` without its parent.
  const background = 'sleep 60 & echo $!';
  // `stubborn` inherits the ignored TERM, `daemon` gets a session of its own, and `attended` keeps
  // a shell that waits for it.
  const processes = {
    left: await started('chat', '/one', background),
    leftInOurSession: await started('chat', '/one', background, false),
    stubborn: await started('chat', '/one', `trap '' TERM; ${background}`),
    daemon: await started('chat', '/one', 'setsid sleep 60 & echo $!'),
    attended: await started('chat', '/one', `${background}; wait`),
    ofAnother: await started('other', '/one', background),
    elsewhere: await started('other', '/two', background),
  };
  // Names come in the order of declaration, which the lists below rely on.
  const alive = () => Object.entries(processes).flatMap(([name, pid]) => (isRunning(pid) ? [name] : []));

  await endStrays({ spawnKey: 'chat' });
  await eventually(alive).toEqual(['daemon', 'attended', 'ofAnother', 'elsewhere']);
  await endStrays({ worktree: '/one' });
  await eventually(alive).toEqual(['daemon', 'attended', 'elsewhere']);
  await endStrays();
  await eventually(alive).toEqual(['daemon', 'attended']);
  await endOwnProcesses();
  await eventually(alive).toEqual(['daemon']);
});
