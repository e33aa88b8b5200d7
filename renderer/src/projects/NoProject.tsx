import { ActionButton } from '../actions/ActionButton';
import { Quiet } from '../components/states/Quiet';
import { addProjectAction } from './ProjectMenu';

/** In place of a screen that belongs to a project. `about` says why: "Workflows run in a project." */
export function NoProject({ about }: { about: string }) {
  return (
    <Quiet title="No project yet" about={about}>
      <ActionButton action={addProjectAction} />
    </Quiet>
  );
}
