/*
 * Registers a run's conversation with the chat under an id of its own and returns that id. Reading
 * and searching go to the main process with the same speakers by which the live stream is filtered
 * here.
 */
import type { RunStreamEnvelope } from '../../../shared/types/runStream';
import { isRecord } from '../../../shared/utils/isRecord';
import { bringTalk } from '../chat/useTranscript';
import { mainProcess } from '../data/mainProcess';

/** Whose words in a run. Without a step or a task, of those who do none: whoever leads it or watches it. */
export interface RunSpeakers {
  runId: string;
  stepId?: string;
  taskId?: string;
}

/** The conversation as the chat's components know it. */
export function runTalk({ runId, stepId, taskId }: RunSpeakers): string {
  // Empty parts keep their place, so step `a` gives `run:r1:a:` and task `a` gives `run:r1::a`.
  const id = ['run', runId, stepId ?? '', taskId ?? ''].join(':');
  const isAboveSteps = !stepId && !taskId;
  const speakers = { stepId, taskId, ...(isAboveSteps && { isAboveSteps }) };
  const spawnKey = taskId && `${runId}:${taskId}`;
  bringTalk(id, {
    hasPromptsInOutput: true,
    read: (before, onArrival) =>
      mainProcess.runs.getTranscript.query({ runId, ...speakers, before }, { context: { onArrival } }),
    find: (words) => mainProcess.runs.findInTranscript.query({ runId, ...speakers, words }),
    follow: ({ onOutput }) => {
      const hear = ({ payload: data, timestamp }: RunStreamEnvelope) => {
        if (!isRecord(data)) return;
        const { halvoran_step_id: step, halvoran_spawn_key: key } = data;
        // The channel carries the whole run. Above the steps, only events without a step id count;
        // otherwise each id that was given must match, so a step without a task hears all its
        // tasks.
        const isMeant = isAboveSteps
          ? step === undefined
          : (!stepId || step === stepId) && (!spawnKey || key === spawnKey);
        if (isMeant) onOutput({ sessionId: '', type: 'json', data, timestamp });
      };
      const stop = window.desktopBridge.on(`halvoran:stream:${runId}`, hear);
      return () => stop?.();
    },
  });
  return id;
}
