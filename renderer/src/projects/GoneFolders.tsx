/*
 * Turns each project that is marked as gone into a question with three answers, and hands these
 * questions to useAskSource. The project list drives it: a new list builds the questions anew, and
 * a reply either leads to the settings or has the list read again. The component itself draws
 * nothing.
 */
import { useMemo } from 'react';
import type { ListedProject } from '../../../shared/types/project';
import type { Ask } from '../asks/ask';
import { useAskSource } from '../asks/useAsks';
import { requests } from '../data/requests';
import { useWindowFocus } from '../data/useWindowFocus';
import { goTo } from '../frame/journey';
import { chooseProject, readProjects, readProjectsAgain, useProjects } from './projects';

/** Since when each folder is missed. One that was back can go again, and is then asked about again. */
const missedSince = new Map<number, number>();

const SETTINGS = { view: 'settings', tab: 'project' };

/** Says which projects have no repository any more: nothing works there until somebody puts it back. */
export function GoneFolders() {
  const projects = useProjects();
  useWindowFocus(() => void readProjectsAgain()); // one moves a folder in another window
  useAskSource(
    'projects',
    useMemo(() => goneAmong(projects ?? []).map(askAbout), [projects]),
  );
  return null;
}

/**
 * Has to run before askAbout, which builds the id of the question from the time noted here. The
 * first time is kept on later readings, so the question keeps its id while the folder stays away.
 */
function goneAmong(projects: readonly ListedProject[]): ListedProject[] {
  for (const { id, is_gone } of projects) {
    if (!is_gone) missedSince.delete(id);
    else if (!missedSince.has(id)) missedSince.set(id, Date.now());
  }
  return projects.filter(({ is_gone }) => is_gone);
}

const askAbout = ({ id, name, path }: ListedProject): Ask => ({
  id: `project:${id}:gone:${missedSince.get(id)}`,
  place: SETTINGS,
  title: name,
  asker: 'Halvoran',
  question: 'Its repository is no longer there. Say where it is now, or put it back.',
  subject: path,
  since: missedSince.get(id) ?? Date.now(),
  answers: [
    { label: 'Choose its folder', given: 'Choosing', leavesOpen: true },
    { label: 'Look again', given: 'Looking' },
    { label: 'Settings', given: 'Left to you' },
  ],
  // The numbers count the answers above from 1, so changing their order means changing these
  // checks too.
  reply: async ({ numbers: [number] }) => {
    if (number === 3) {
      chooseProject(id);
      return goTo(SETTINGS);
    }
    if (number === 1) {
      const chosen = await requests.dialogs.openDirectory({ title: `Where is ${name} now?` });
      if (chosen) await requests.projects.update(id, { path: chosen });
    }
    // readProjects answers from the cache when it can, so without this step a folder that was put
    // back would still count as gone.
    await readProjectsAgain();
    const now = (await readProjects()).find((project) => project.id === id);
    if (number === 2 && now?.is_gone) throw new Error('There is still no repository at this place.');
  },
});
