import { useEffect } from 'react';
import { mainProcess } from '../data/mainProcess';
import { goTo } from '../frame/journey';
import { showToast } from '../overlays/toastMessages';
import { useCurrentProject } from '../projects/projects';
import { inProcesses } from './processes';

/** The start has more urgent things to do. */
const LOOK_AFTER_MS = 5000;

let hasLooked = false;

/** Says once that a crash has left something running, which nobody would look for. */
export function useLeftoverNotice(): null {
  const projectId = useCurrentProject()?.id;
  useEffect(() => {
    if (projectId === undefined || hasLooked) return;
    const timer = setTimeout(() => {
      hasLooked = true;
      void tellOfLeftovers(projectId).catch(() => {}); // the screen itself says what is wrong
    }, LOOK_AFTER_MS);
    return () => clearTimeout(timer);
  }, [projectId]);
  return null;
}

async function tellOfLeftovers(projectId: number): Promise<void> {
  const { processes } = await mainProcess.system.snapshot.query({ projectId });
  const count = processes.filter(({ bucket }) => bucket === 'orphan').length;
  if (count === 0) return;
  showToast({
    text: `Halvoran was cut off. Its agents have left ${inProcesses(count)} running.`,
    wayOut: { label: 'Look at them', run: () => goTo({ view: 'machines' }) },
  });
}
