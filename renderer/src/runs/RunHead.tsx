/*
 * Chooses the heading for a sheet of a run and puts the children into it. With a session, the
 * session's own head is used and the run is not looked at.
 */
import { ArrowLeft } from 'lucide-react';
import type { ReactNode } from 'react';
import type { Session } from '../../../shared/types/session';
import type { WorkflowRunRow } from '../../../shared/types/workflowRows';
import { Button } from '../components/basics/Button';
import { goTo } from '../frame/journey';
import { SheetHead } from '../frame/Sheet';
import { SessionHead } from '../sessions/SessionHead';
import { nameOfRun } from './runInWords';

interface RunHeadProps {
  run?: WorkflowRunRow;
  session?: Session;
  children?: ReactNode;
}

/** Heads the sheets of a run: as part of its session or, once that is gone, by itself. */
export function RunHead({ run, session, children }: RunHeadProps) {
  if (session) return <SessionHead session={session}>{children}</SessionHead>;
  const back = (
    <Button look="bare" isSmall icon={ArrowLeft} onClick={() => goTo({ view: 'runs' })}>
      Runs
    </Button>
  );
  // The run may be missing here too, and then the plain title "Run" stands in for its name.
  return (
    <SheetHead title={run ? nameOfRun(run) : 'Run'} back={back}>
      {children}
    </SheetHead>
  );
}
