/*
 * Shows the closing message of a run, together with the one or two steps that follow from it.
 * Planner runs come first, because their result is a plan and not a change to land: it is either
 * approved or not. Other runs divide on whether their outcome is already merged.
 */
import type { Session } from '../../../shared/types/session';
import type { WorkflowRunRow } from '../../../shared/types/workflowRows';
import { ActionButton } from '../actions/ActionButton';
import { Button } from '../components/basics/Button';
import { Quiet } from '../components/states/Quiet';
import { goTo } from '../frame/journey';
import { reviewAction } from '../sessions/sessionActions';
import { useRunDefinition } from './runsData';
import { openRunStart } from './starting/runRequest';

/** Where a person goes on once the last decision of a run is made. */
export function AfterRun({ run, session }: { run: WorkflowRunRow; session?: Session }) {
  // Until the definition is there this is false, so a planner run would be judged by the branches
  // for other runs.
  const isPlanner = useRunDefinition(run.id)?.id === 'planner';
  // A missing approval time is what marks the plan as not approved. Because this case returns, the
  // next check can take approval for granted.
  if (isPlanner && !run.plan_approved_at) {
    return <Quiet title="The plan is not approved" about="Its idea can be planned again." />;
  }
  if (isPlanner) {
    return (
      <Quiet title="The plan is approved" about="Its tasks are in the backlog. A sprint builds them.">
        <Button look="main" onClick={() => openRunStart({ flow: 'sprint' })}>
          Start a sprint
        </Button>
        <Button onClick={() => goTo({ view: 'backlog' })}>Open the backlog</Button>
      </Quiet>
    );
  }
  if (run.outcome === 'merged')
    return <Quiet title="All steps are done" about="What they changed has landed." />;
  // Landing goes through the session, so without one both the hint and the button are left out and
  // the title stands alone.
  return (
    <Quiet title="All steps are done" about={session && 'Read what has changed, then land it.'}>
      {session && <ActionButton action={reviewAction(session)} look="main" />}
    </Quiet>
  );
}
