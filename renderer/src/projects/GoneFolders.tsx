import { useMemo } from 'react';
import type { ListedProject } from '../../../shared/types/project';
import type { Ask } from '../asks/ask';
import { useAskSource } from '../asks/useAsks';
import { goTo } from '../frame/journey';
import { chooseProject, readProjects, readProjectsAgain, useProjects } from './projects';

const PAGE_OPENED_AT = Date.now();
const SETTINGS = { view: 'settings', tab: 'project' };

/** Says which projects have no folder any more: nothing works there until somebody puts it back. */
export function GoneFolders() {
  const projects = useProjects();
  useAskSource(
    'projects',
    useMemo(() => (projects ?? []).filter((project) => project.is_gone).map(askAbout), [projects]),
  );
  return null;
}

const askAbout = ({ id, name, path }: ListedProject): Ask => ({
  id: `project:${id}:gone`,
  place: SETTINGS,
  title: name,
  asker: 'Halvoran',
  question: 'Its folder is gone. Put it back, or take the project out.',
  subject: path,
  since: PAGE_OPENED_AT,
  answers: [
    { label: 'Look again', given: 'Looking' },
    { label: 'Settings', given: 'Left to you' },
  ],
  reply: async ({ numbers: [number] }) => {
    if (number === 2) {
      chooseProject(id);
      return goTo(SETTINGS);
    }
    await readProjectsAgain();
    const now = (await readProjects()).find((project) => project.id === id);
    if (now?.is_gone) throw new Error('There is still no folder at this place.');
  },
});
