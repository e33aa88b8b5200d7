/*
 * Goes to the workflows view without naming a workflow, which is where the list shows.
 */
import { ArrowLeft } from 'lucide-react';
import { Button } from '../components/basics/Button';
import { goTo } from '../frame/journey';

/** Back to all of them. */
export function WorkflowsButton() {
  return (
    <Button look="bare" isSmall icon={ArrowLeft} onClick={() => goTo({ view: 'workflows' })}>
      Workflows
    </Button>
  );
}
