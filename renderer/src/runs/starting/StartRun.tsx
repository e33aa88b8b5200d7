/*
 * Shows the dialog for starting a workflow run while `requestedRun` holds a request. The request
 * passes a check for the current project and the loading of that project's workflows before it
 * reaches the form, so the form mounts only when it has a list to work with. The form keeps no
 * choices of its own: one object from `useRunChoices` feeds the radio list, the seeds, the dials
 * and the launch. Submitting starts the run and settles the written words; then the dialog closes
 * and the view moves to the new session, while an error is shown inside the form.
 */
import { useEffect, useRef } from 'react';
import { AGENT_PROVIDER_LABELS } from '../../../../shared/agents/providers';
import { providerForRuntime } from '../../../../shared/agents/runtimes';
import type { Workflow } from '../../../../shared/types/workflowRows';
import { flattenSteps } from '../../../../shared/types/workflows';
import { useToolState } from '../../agentTools/useToolState';
import { Button } from '../../components/basics/Button';
import { classes } from '../../components/classes';
import { Placeholder } from '../../components/states/Placeholder';
import { counted } from '../../components/words';
import { useValue } from '../../data/store';
import { goTo } from '../../frame/journey';
import { Dialog } from '../../overlays/Dialog';
import { useSending } from '../../overlays/useSending';
import { NoProject } from '../../projects/NoProject';
import { useCurrentProject } from '../../projects/projects';
import { Refusal } from '../../settings/Refusal';
import { nameOf, purposeOf } from '../../workflows/names';
import { definitionOf, useWorkflows } from '../../workflows/workflowsData';
import { Dials } from './Dials';
import { type RunRequest, requestedRun } from './runRequest';
import { Seeds } from './Seeds';
import type { Staffing } from './staffing';
import { startRun } from './startRun';
import { useRunChoices } from './useRunChoices';

/**
 * Clearing the request is all that closing takes. `isOpen` follows from it, and `Start` unmounts
 * together with the choices held below it, so the next request begins with new component state.
 */
const close = () => requestedRun.set(undefined);

/** Which workflow, what it begins with, and who does it. */
export function StartRun() {
  const request = useValue(requestedRun);
  const project = useCurrentProject();
  return (
    <Dialog label="Start a workflow" className="run-start" isOpen={request !== undefined} onClose={close}>
      {request && project && <Start request={request} projectId={project.id} />}
      {request && !project && <NoProject about="Workflows run in a project." />}
    </Dialog>
  );
}

function Start({ request, projectId }: { request: RunRequest; projectId: number }) {
  const query = useWorkflows(projectId);
  // Optional chaining keeps this undefined until there is data, which is what the next line tests.
  // Archived workflows are dropped here, before the choices are worked out, so a request that
  // names one by its id cannot select it.
  const workflows = query.data?.filter(({ archived_at }) => archived_at === null);
  if (!workflows) return <Placeholder what="The workflows" query={query} />;
  return <RunForm request={request} projectId={projectId} workflows={workflows} />;
}

interface RunFormProps {
  request: RunRequest;
  projectId: number;
  workflows: readonly Workflow[];
}

function RunForm({ request, projectId, workflows }: RunFormProps) {
  const choices = useRunChoices(request, projectId, workflows);
  // `workflow` is an element of the `workflows` array itself and not a copy, which is why the
  // radio list can find the chosen one with `===`.
  const { workflow, obstacle } = choices;
  // The order matters: a refused run throws before `settleWords`, so what the person wrote is
  // still there for another try. The returned session id is the `item` that the success callback
  // opens.
  const start = async () => {
    const item = await startRun(choices.start);
    choices.settleWords();
    return item;
  };
  const {
    error,
    isUnderWay: isStarting,
    submit,
  } = useSending(start, (item) => {
    close();
    goTo({ view: 'session', item });
  });
  const form = useRef<HTMLFormElement>(null);
  // With no dependencies this runs once, when the form takes the place of the placeholder. The
  // test on `role` leaves the focus alone if it is already on a control.
  useEffect(() => {
    // The dialog was there before the workflows were, and had nothing else to give the focus to.
    if (document.activeElement?.role === 'dialog') {
      form.current?.querySelector<HTMLElement>('input:checked')?.focus();
    }
  }, []);

  const name = nameOf(workflow);
  return (
    <form ref={form} onSubmit={submit}>
      <div className="run-choices">
        <fieldset className="flows">
          <legend className="unseen">Workflow</legend>
          {workflows.map((one) => (
            <Flow key={one.id} workflow={one} isChosen={one === workflow} onChoose={choices.chooseWorkflow} />
          ))}
        </fieldset>
        <div className="run-form">
          <h2 className="title">{name}</h2>
          <Seeds choices={choices} />
          <Dials choices={choices} />
          {error !== undefined && <Refusal error={error} onLeave={close} />}
        </div>
      </div>
      <div className="dialog-foot">
        <span className="mid grow">{obstacle ?? <WhatToKnow staffing={choices.staffing} />}</span>
        <Button keys="escape" onClick={close}>
          Cancel
        </Button>
        <Button
          type="submit"
          look="main"
          keys="enter"
          disabledBecause={isStarting ? 'It is starting.' : obstacle}
        >
          {isStarting ? 'Starting' : `Start ${name}`}
        </Button>
      </div>
    </form>
  );
}

/** An agent that nobody is signed in to would fail only once its turn comes. */
function WhatToKnow({ staffing: { worker, checker } }: { staffing: Staffing }) {
  // The worker is a runtime while the checker is already a provider, so only the worker has to be
  // translated before the two can be looked up alike.
  const provider = providerForRuntime(worker);
  const isWorkerOut = useToolState(provider).step === 'signIn';
  const isCheckerOut = useToolState(checker).step === 'signIn';
  // If both are signed out, the worker is the one named: with Claude working and Codex checking,
  // the text speaks of Claude. This is a hint only. It stands where an obstacle would otherwise
  // stand, and it does not disable the start button.
  if (isWorkerOut || isCheckerOut) {
    return `Nobody is signed in to ${AGENT_PROVIDER_LABELS[isWorkerOut ? provider : checker]} yet.`;
  }
  return 'It works in a copy of the project. Your own files stay as they are.';
}

interface FlowProps {
  workflow: Workflow;
  isChosen: boolean;
  onChoose: (workflow: Workflow) => void;
}

function Flow({ workflow, isChosen, onChoose }: FlowProps) {
  // The count is shown only for a workflow without a stated purpose; `purposeOf` takes precedence
  // over it.
  const steps = flattenSteps(definitionOf(workflow)).length;
  return (
    <label className={classes('flow', isChosen && 'on')}>
      <input
        type="radio"
        name="workflow"
        className="unseen"
        checked={isChosen}
        // The dialog gives the focus to the first that can be reached.
        tabIndex={isChosen ? 0 : -1}
        onChange={() => onChoose(workflow)}
      />
      <b>{nameOf(workflow)}</b>
      <span>{purposeOf(workflow) ?? `Yours, ${counted(steps, 'step')}`}</span>
    </label>
  );
}
