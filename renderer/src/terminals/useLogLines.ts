/*
 * Gives a panel the output of its script as lines that grow while it runs. The effect subscribes
 * to pushed output first, then reads the stored logs, and both pass through `withOutput` into the
 * same `read`. Pushed output is added once the logs are there.
 */
import { useEffect, useState } from 'react';
import type { ToolPanel } from '../../../shared/types/panels';
import { isRecord } from '../../../shared/utils/isRecord';
import { paints } from '../data/paintSchedule';
import { pushes, requests } from '../data/requests';
import { attempt } from '../overlays/toastMessages';
import { type LogLine, withOutput } from './logLines';

/** Read once for each run of the script, then followed. */
export function useLogLines({ id, sessionId }: ToolPanel, startTime: string | undefined): readonly LogLine[] {
  const [lines, setLines] = useState<readonly LogLine[]>([]);
  // A new `startTime` runs this again. The former lines stay in view until the new ones are read.
  useEffect(() => {
    let read: LogLine[] | undefined;
    let isGone = false;
    // The logs may arrive after the cleanup, which is why `isGone` is checked here.
    const show = () => read && !isGone && setLines(read);
    const stop = pushes.panels.onEvent(({ type, source, data, timestamp }) => {
      if (type !== 'process:output' || source.panelId !== id || !isRecord(data) || !read) return;
      read = withOutput(read, String(data.content), timestamp);
      paints.request(show);
    });
    void attempt(async () => {
      read = (await requests.sessions.getLogs(sessionId))
        .filter(({ source }) => source === 'Script')
        .reduce((all: LogLine[], { message, timestamp }) => withOutput(all, message, timestamp), []);
      show();
    });
    return () => {
      isGone = true;
      stop();
    };
  }, [id, sessionId, startTime]);
  return lines;
}
