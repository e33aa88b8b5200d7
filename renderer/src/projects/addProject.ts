import type { AppConfig } from '../../../shared/types/config';
import { NOT_A_REPOSITORY } from '../../../shared/types/project';
import { nameInPath } from '../components/words';
import { openEnvelope } from '../data/answers';
import { queries } from '../data/mainProcess';
import { queryClient } from '../data/queryClient';
import { Value } from '../data/store';
import { openProject, readProjects, readProjectsAgain } from './projects';

/** A folder that shall become a project and is no repository yet, while the person is asked about it. */
export const folderInQuestion = new Value<string | undefined>(undefined);

/** Lets the person choose a folder, and opens it as a project. */
export async function addProject(): Promise<void> {
  const chosen = await window.desktopApi.dialogs.openDirectory({ title: 'Choose a repository' });
  const path = openEnvelope(chosen);
  if (path) await addFolder(path);
}

/** Opens a folder as a project. One that is no repository is only asked about, unless `initGit` makes it one. */
export async function addFolder(path: string, initGit = false): Promise<void> {
  const known = (await readProjects()).find((project) => project.path === path);
  if (known) return openProject(known.id);
  const settings = openEnvelope<AppConfig>(
    await queryClient.ensureQueryData(queries.config.get.queryOptions()),
  );
  const answer = await window.desktopApi.projects.create({
    name: nameInPath(path),
    path,
    initGit,
    defaultPermissionMode: settings.defaultPermissionMode === 'ignore' ? 'ignore' : 'approve',
  });
  if (!answer.success && answer.error === NOT_A_REPOSITORY) return folderInQuestion.set(path);
  const project = openEnvelope(answer);
  await readProjectsAgain();
  if (project) openProject(project.id);
}
