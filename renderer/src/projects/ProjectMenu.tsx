/*
 * Shows the name of the current project as a menu that leads to the other projects, to adding one
 * and to the settings. While the list is not read it shows nothing. The record for adding is
 * exported, so that the same one serves wherever a project can be added.
 */
import { Check, Folder, FolderPlus, Settings2 } from 'lucide-react';
import type { Action } from '../actions/action';
import { Button } from '../components/basics/Button';
import { goTo } from '../frame/journey';
import { ActionMenu } from '../overlays/ActionMenu';
import { attempt } from '../overlays/toastMessages';
import { addProject } from './addProject';
import { openProject, useCurrentProject, useProjects } from './projects';

export const addProjectAction: Action = {
  id: 'projects.add',
  label: 'Add a project',
  icon: FolderPlus,
  run: () => attempt(addProject),
};

/** At the top of the rail: which project it is about, and the way to the others. */
export function ProjectMenu() {
  const projects = useProjects();
  const current = useCurrentProject();
  if (!projects) return null;
  // The first project stands in when none is chosen, so this means that the list is empty.
  if (!current) {
    return (
      <Button look="bare" icon={FolderPlus} onClick={() => addProjectAction.run()}>
        {addProjectAction.label}
      </Button>
    );
  }
  // Holds the current project too, and is left out of the menu when that is the only one.
  const others = projects.map(({ id, name }) => ({
    id: `projects.choose.${id}`,
    label: name,
    icon: id === current.id ? Check : Folder,
    run: () => openProject(id),
  }));
  const settings: Action = {
    id: 'projects.settings',
    label: `Settings of ${current.name}`,
    icon: Settings2,
    run: () => goTo({ view: 'settings', tab: 'project' }),
  };
  return (
    <ActionMenu label="Project" actions={[...(others.length > 1 ? others : []), addProjectAction, settings]}>
      <b className="cut">{current.name}</b>
    </ActionMenu>
  );
}
