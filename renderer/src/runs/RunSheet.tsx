/*
 * Loads a run, its phase state and its definition, and shows the steps beside the one that is open
 * once all three are there. OpenRun works out the open step from the person's choice and the run's
 * current step, and passes it to both StepList and StepPane. An ask that belongs to the screen
 * goes to the foot of the sheet, and also into the pane if the current step is open. The run's
 * actions serve the head and the keyboard alike.
 */
import { useState } from 'react';
import type { RunPhaseState } from '../../../main/src/orchestrator/runs/phaseState';
import type { Session } from '../../../shared/types/session';
import type { WorkflowRunRow } from '../../../shared/types/workflowRows';
import { flattenSteps, type WorkflowDefinition } from '../../../shared/types/workflows';
import { ActionButton } from '../actions/ActionButton';
import { useActions } from '../actions/keyboard';
import { AskFoot } from '../asks/AskFoot';
import { useAsks } from '../asks/useAsks';
import { OwnWorkflows } from '../chat/OwnWorkflows';
import { Button } from '../components/basics/Button';
import { Placeholder } from '../components/states/Placeholder';
import { Strip } from '../components/states/Strip';
import { Sheet } from '../frame/Sheet';
import { ActionMenu } from '../overlays/ActionMenu';
import { LastWord, type LastWordOn } from './LastWord';
import { RUN_TAB } from './place';
import { RunFacts } from './RunFacts';
import { RunHead } from './RunHead';
import { useRunActions } from './runActions';
import { usePhaseState, useRun, useRunDefinition } from './runsData';
import { StepList } from './StepList';
import { StepPane } from './StepPane';
import { SwitchedAgents } from './SwitchAgents';
import { useIsAsking, useWhenRead } from './useIsAsking';

interface RunSheetProps {
  runId: string;
  /** In which it works. Gone for an old one. */
  session?: Session;
}

/** Where a run stands, step by step, and what one of its steps is about. */
export function RunSheet({ runId, session }: RunSheetProps) {
  const run = useRun(runId);
  const state = usePhaseState(runId);
  const definition = useRunDefinition(runId);
  // OpenRun is a component of its own, so its hooks can count on all three, and its state begins
  // only when they are there.
  if (run.data && state.data && definition) {
    return <OpenRun run={run.data} state={state.data} definition={definition} session={session} />;
  }
  // If the run's query has failed, the placeholder gets that one, otherwise the query of the phase
  // state.
  return (
    <Sheet head={<RunHead session={session} />}>
      <Placeholder what="The run" query={run.error ? run : state} />
    </Sheet>
  );
}

interface OpenRunProps {
  run: WorkflowRunRow;
  state: RunPhaseState;
  definition: WorkflowDefinition;
  session?: Session;
}

function OpenRun({ run, state, definition, session }: OpenRunProps) {
  const steps = flattenSteps(definition);
  // Undefined means that the view follows the run. Clicking the current step stores undefined and
  // not its id: whoever opens step 4 and then goes back to the current step 2 will see step 3 once
  // the run gets there.
  const [chosenId, choose] = useState<string>();
  const [lastWord, ask] = useState<LastWordOn>();
  // Without a known current step the first one counts. If the definition has no steps at all, this
  // is undefined and no pane is drawn.
  const current = steps.find(({ id }) => id === state.currentStepId) ?? steps[0];
  // As long as the person has opened no other, it goes along with the run.
  const open = steps.find(({ id }) => id === chosenId) ?? current;
  // Asks that are not of the screen are left to RunConversation, whose test for them is the
  // reverse of this one.
  const gate = useAsks().waiting.find(
    ({ place, tab, isOfScreen }) => isOfScreen && place.item === session?.id && tab === RUN_TAB,
  );
  const isAsking = useIsAsking();
  useWhenRead(session?.id, () => choose(undefined));
  // The asks that RunFailures makes for such runs also match the search for a gate. They are about
  // the run and not about a step, so they stay at the foot, without "Read it" and without taking
  // over the pane.
  const isStranded = run.status === 'failed' || run.status === 'stuck';
  const { first, others } = useRunActions(run, state, ask);
  // The keyboard gets the same actions as the head, where the first has a button and the others
  // share a menu.
  useActions([...(first ? [first] : []), ...others]);
  return (
    <Sheet
      head={
        <RunHead run={run} session={session}>
          <SwitchedAgents run={run} />
          <RunFacts run={run} isAsking={isAsking(run)} />
          {first && <ActionButton action={first} isSmall />}
          {others.length > 0 && <ActionMenu label="More" actions={others} />}
        </RunHead>
      }
      foot={
        gate && (
          <AskFoot ask={gate}>
            {open !== current && !isStranded && (
              <Button look="bare" onClick={() => choose(undefined)}>
                Read it
              </Button>
            )}
          </AskFoot>
        )
      }
    >
      {run.status === 'failed' && (
        <Strip mark="fail">
          <b>It has failed.</b> {run.error_message ?? 'Nobody said why.'}
        </Strip>
      )}
      {lastWord && <LastWord on={lastWord} run={run} onClose={() => ask(undefined)} />}
      <OwnWorkflows ownerId={run.id} />
      <div className="split with-steps">
        <StepList
          definition={definition}
          state={state}
          openId={open?.id}
          onOpen={(id) => choose(id === current?.id ? undefined : id)}
        />
        {open && (
          <StepPane
            key={open.id}
            run={run}
            step={open}
            state={state}
            session={session}
            gate={open === current && !isStranded ? gate : undefined}
            onRewind={() => ask({ kind: 'rewind', step: open })}
          />
        )}
      </div>
    </Sheet>
  );
}
