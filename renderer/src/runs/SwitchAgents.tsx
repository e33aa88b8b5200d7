/*
 * Offers two opposite controls for a run: one picks another runtime and model for a paused step
 * and asks the main process to switch, the other clears such an override once the run row carries
 * one. The chosen runtime decides which models are on offer, so both choices are held in local
 * state and sent in one mutation. A refusal comes back as a `noOp` code in the answer and is shown
 * in words, while what throws is left to `attempt`.
 */
import { useState } from 'react';
import { isAgentModelAlias } from '../../../shared/agents/models';
import {
  type AgentRuntime,
  isWorkflowLaunchableRuntime,
  providerForRuntime,
} from '../../../shared/agents/runtimes';
import type { WorkflowRunRow } from '../../../shared/types/workflowRows';
import { Button } from '../components/basics/Button';
import { mainProcess } from '../data/mainProcess';
import { ChoiceMenu } from '../overlays/ChoiceMenu';
import { attempt, showToast } from '../overlays/toastMessages';
import { AUTO } from '../sessions/agentChoices';
import { useModels } from '../settings/modelChoices';
import { useStepAgentChoices } from '../starting/useStartChoices';

/** Where one maker's limit is used up, another may do the work. */
export function SwitchAgents({ run }: { run: WorkflowRunRow }) {
  const agents = useStepAgentChoices(run.agent_runtime);
  // The first agent that is not disabled and belongs to another provider than the run's, so a
  // second runtime of the same provider is passed over.
  const other = agents.find(
    ({ id, disabledBecause }) => !disabledBecause && providerForRuntime(id) !== run.agent_provider,
  );
  // `useState` reads this only at the first render: agents that become available later do not move
  // the selection.
  const [runtime, setRuntime] = useState<AgentRuntime>(other?.id ?? run.agent_runtime);
  const [model, setModel] = useState<string>(AUTO);
  const models = useModels(providerForRuntime(runtime), model);
  const switchAgents = () =>
    attempt(async () => {
      if (!isWorkflowLaunchableRuntime(runtime)) return;
      // The target is `{ runtime }` alone for AUTO, `{ runtime, model }` for an alias, or `{
      // runtime, providerModel }` for another id, but never holds both model keys.
      const chosen = model === AUTO ? {} : isAgentModelAlias(model) ? { model } : { providerModel: model };
      const answer = await mainProcess.runs.switchPausedStepAgents.mutate({
        runId: run.id,
        target: { runtime, ...chosen },
      });
      if ('noOp' in answer) showToast({ text: REASONS[answer.noOp] });
    });
  return (
    <section className="switch-agents">
      <h2 className="h4">Or let somebody else go on</h2>
      <div className="row-x">
        <ChoiceMenu
          label="Agent"
          choices={agents}
          value={runtime}
          onChange={(chosen) => {
            setRuntime(chosen);
            // A model belongs to the provider it was listed for. Without this, the old one could
            // be sent along with the new runtime.
            setModel(AUTO);
          }}
        />
        <ChoiceMenu label="Model" choices={models} value={model} onChange={setModel} />
        <Button isSmall onClick={() => switchAgents()}>
          Switch and try again
        </Button>
      </div>
    </section>
  );
}

/**
 * Looked up by the `noOp` code of the switch, so a new code needs its sentence here.
 */
const REASONS = {
  not_found: 'The run is no longer there.',
  not_programmatic: 'One agent leads this run, so it cannot be switched.',
  no_pause: 'The run goes on already.',
  supervisor_blocked: 'Only the monitor has reached its limit, and it works with nobody else.',
  provider_disabled: 'That agent is switched off in the settings.',
  provider_not_ready: 'That agent cannot start here yet. Settings tell what it needs.',
} as const;

/** Takes such a switch back. */
export function SwitchedAgents({ run }: { run: WorkflowRunRow }) {
  // Only null means that nothing was switched; even an empty JSON object would show the button.
  const isSwitched = run.agent_target_overrides_json !== null;
  if (!isSwitched) return null;
  return (
    <Button
      look="bare"
      isSmall
      title="From the next step on, each agent works where its settings say."
      onClick={() =>
        void attempt(async () => {
          await mainProcess.runs.clearRunAgentTargets.mutate({ runId: run.id });
          showToast({ text: 'From the next step on, each agent works where its settings say.' });
        })
      }
    >
      With other agents ✕
    </Button>
  );
}
