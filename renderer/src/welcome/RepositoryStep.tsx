/*
 * Asks for the first repository, or names the current project once there is one. Both branches
 * share the same way of choosing, so another project can be added from the finished step too.
 */
import { Button } from '../components/basics/Button';
import { classes } from '../components/classes';
import { useValue } from '../data/store';
import { attempt } from '../overlays/toastMessages';
import { addProject } from '../projects/addProject';
import { isFolderOver } from '../projects/FolderDrop';
import { useCurrentProject } from '../projects/projects';
import { Step } from './Step';

export function RepositoryStep() {
  const project = useCurrentProject();
  // Follows whether a folder is being dragged over, which only changes the look of the drop area.
  const isOver = useValue(isFolderOver);
  const choose = () => void attempt(addProject);
  if (project) {
    return (
      <Step mark="done" title={project.name} note={project.path}>
        <Button isSmall onClick={choose}>
          Add another
        </Button>
      </Step>
    );
  }
  return (
    <Step mark="wait" markLabel="To be chosen" title="Your first repository">
      <div className={classes('drop', isOver && 'over')}>
        Drop a folder here, or
        <Button isSmall onClick={choose}>
          Choose a folder
        </Button>
      </div>
    </Step>
  );
}
