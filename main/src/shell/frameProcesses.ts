import type { DevToolsSession } from './devToolsPipe';

const CATEGORY = 'disabled-by-default-devtools.timeline';

interface TraceEvent {
  name: string;
  args: { data?: { frames?: { frame: string; processId: number }[] } };
}

/**
 * The operating system's process behind each frame, by the browser's name for the frame. Only a trace tells: it
 * begins with a list of all frames, so a trace of nothing is enough.
 */
export function readFrameProcesses(session: DevToolsSession): Promise<Map<string, number>> {
  const processes = new Map<string, number>();
  return new Promise((resolve, reject) => {
    const take = ({ value }: { value: object[] }) => {
      for (const { name, args } of value as TraceEvent[]) {
        if (name !== 'TracingStartedInBrowser') continue;
        for (const { frame, processId } of args.data?.frames ?? []) processes.set(frame, processId);
      }
    };
    const finish = () => {
      session.off('Tracing.dataCollected', take);
      session.off('Tracing.tracingComplete', finish);
      resolve(processes);
    };
    session.on('Tracing.dataCollected', take);
    session.on('Tracing.tracingComplete', finish);
    session
      .send('Tracing.start', {
        traceConfig: { includedCategories: [CATEGORY] },
        transferMode: 'ReportEvents',
      })
      .then(() => session.send('Tracing.end'))
      .catch(reject);
  });
}
