import type { NewProjectAnswer } from '../../../shared/types/project';
import { nameInPath } from '../components/words';
import { refusalOf } from '../data/answers';
import { queries } from '../data/mainProcess';
import { queryClient } from '../data/queryClient';
import { requests } from '../data/requests';
import { Value } from '../data/store';
import { openProject, readProjects, readProjectsAgain } from './projects';

/** A folder that shall become a project and is no repository yet, while the person is asked about it. */
export const folderInQuestion = new Value<string | undefined>(undefined);

/** Lets the person choose a folder, and opens it as a project. */
export async function addProject(): Promise<void> {
  const path = await requests.dialogs.openDirectory({ title: 'Choose a repository' });
  if (path) await addFolder(path);
}

/** Opens a folder as a project. One that is no repository is only asked about, unless `initGit` makes it one. */
export async function addFolder(path: string, initGit = false): Promise<void> {
  const known = (await readProjects()).find((project) => project.path === path);
  if (known) return openProject(known.id);
  const settings = await queryClient.ensureQueryData(queries.config.get.queryOptions());
  try {
    const project = await requests.projects.create({
      name: nameInPath(path),
      path,
      initGit,
      defaultPermissionMode: settings.defaultPermissionMode === 'ignore' ? 'ignore' : 'approve',
    });
    await readProjectsAgain();
    openProject(project.id);
  } catch (error) {
    if (refusalOf<NewProjectAnswer>(error)?.reason !== 'not_a_repository') throw error;
    folderInQuestion.set(path);
  }
}
