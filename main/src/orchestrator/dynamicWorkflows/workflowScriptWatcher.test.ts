/*
 * Drives WorkflowScriptWatcher over a temporary folder with a faked interval timer. Scripts are
 * written with chosen folder times, the timer is moved on, and the reported launches are compared.
 * A second watcher then shows that whatever lies there at the start is passed over in silence.
 */
import { mkdirSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { recordingLogger, temporaryFolder } from '../../../../test/builders';
import { type ScriptLaunch, WorkflowScriptWatcher } from './workflowScriptWatcher';

test('each script that is written from now on is reported once', () => {
  // Only the intervals are faked. The clock stays real, so the folder times below, given in
  // seconds after 1970, count as long past and the watcher remembers them.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  const keyDir = join(temporaryFolder(), 'not-there-yet');
  const launches: ScriptLaunch[] = [];
  const watch = () => {
    const watcher = new WorkflowScriptWatcher(keyDir, (launch) => launches.push(launch), recordingLogger());
    watcher.start();
    return watcher;
  };
  const write = (conversation: string, name: string, changedAt: number) => {
    const folder = join(keyDir, conversation, 'workflows/scripts');
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, name), '');
    // Each later write to a folder needs a new time, as the watcher skips a folder whose time it
    // has already noted.
    utimesSync(folder, changedAt, changedAt);
  };
  // Lets three polls pass and empties the list, so a script reported twice would show up.
  const found = () => {
    vi.advanceTimersByTime(3000);
    return launches.splice(0).map(({ wfRunId }) => wfRunId);
  };

  const first = watch();
  expect(found()).toEqual([]);
  write('one', 'foo-wf_aa11-2b.js', 1000);
  write('one', 'notes.js', 1000);
  expect(found()).toEqual(['wf_aa11-2b']);
  write('one', 'second-wf_2.js', 2000);
  write('two', 'third-wf_3.js', 2000);
  expect(found()).toEqual(['wf_2', 'wf_3']);
  // Both watchers report into the same list; if this one kept polling, it would add wf_4 and a
  // second wf_5.
  first.stop();
  write('two', 'unseen-wf_4.js', 3000);

  watch(); // for another agent, to whom the earlier ones do not belong
  write('two', 'fifth-wf_5.js', 4000);
  vi.advanceTimersByTime(1000);
  expect(launches).toEqual([
    {
      wfRunId: 'wf_5',
      scriptPath: join(keyDir, 'two/workflows/scripts/fifth-wf_5.js'),
      transcriptDir: join(keyDir, 'two/subagents/workflows/wf_5'),
    },
  ]);
});
