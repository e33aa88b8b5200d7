/*
 * Draws the settings of a run about to start as a list of names and controls. It keeps no state:
 * values come from `choices`, and each pick goes back through `change`, or through `restaff` for
 * worker, checker and leader. Since the staffing also decides which dials appear, picking another
 * worker can make "Checks it" or "Leads" come or go.
 */
import type { ReactNode } from 'react';
import { AGENT_PROVIDER_LABELS } from '../../../../shared/agents/providers';
import { providerForRuntime } from '../../../../shared/agents/runtimes';
import { hasCustomSpecSlot, isHalvoranWorkflowName } from '../../../../shared/types/workflows';
import { Segments } from '../../components/basics/Segments';
import { ChoiceMenu } from '../../overlays/ChoiceMenu';
import { ASKS_ABOUT_CHOICES } from '../../sessions/agentChoices';
import { LEVELS } from '../../workflows/levels';
import { hasChecks, mayBeChecked, mayLead } from './staffing';
import type { RunChoices } from './useRunChoices';

/**
 * A checker is a provider, while a worker is a runtime. One of these is offered if it is the
 * present checker or if some worker on offer has that provider, so a chosen `codex` stays even
 * with only Claude workers.
 */
const CHECKERS = (['claude', 'codex'] as const).map((id) => ({ id, label: AGENT_PROVIDER_LABELS[id] }));

/**
 * The ids are the values of `staffing.leader` and go to `restaff` as they are.
 */
const LEADERS = [
  { id: 'programmatic', label: 'Halvoran, step by step' },
  { id: 'orchestrated', label: 'One agent' },
] as const;

/** How thorough the run is, who does it, and what they ask about. */
export function Dials({ choices }: { choices: RunChoices }) {
  const { workflow, staffing, agents, tuningLevel, permissionMode, change, restaff } = choices;
  // Care is a matter of shipped workflows only, and among its levels `custom` needs a slot in the
  // workflow's spec.
  const isShipped = isHalvoranWorkflowName(workflow.name);
  // A disabled agent stays as long as it is the chosen one, or the control would have a value
  // without an option. Labels are shortened to fit: "X in its terminal" becomes "X’s terminal".
  const workers = agents
    .filter(({ id, disabledBecause }) => !disabledBecause || id === staffing.worker)
    .map(({ id, label }) => ({
      id,
      label: label.replace(' in its terminal', '’s terminal'),
    }));
  return (
    <dl className="run-dials">
      {isShipped && (
        <Dial name="Care">
          <Segments
            label="Care"
            options={LEVELS.filter(({ id }) => id !== 'custom' || hasCustomSpecSlot(workflow.spec_json))}
            value={tuningLevel}
            onChange={(level) => change({ tuningLevel: level })}
          />
        </Dial>
      )}
      <Dial name="Does the work">
        <Segments
          label="Does the work"
          options={workers}
          value={staffing.worker}
          onChange={(worker) => restaff({ worker })}
        />
      </Dial>
      {hasChecks(workflow) && mayBeChecked(staffing.worker) && (
        <Dial name="Checks it">
          <Segments
            label="Checks it"
            options={CHECKERS.filter(
              ({ id }) => id === staffing.checker || workers.some((one) => providerForRuntime(one.id) === id),
            )}
            value={staffing.checker === 'codex' ? 'codex' : 'claude'}
            onChange={(checker) => restaff({ checker })}
          />
        </Dial>
      )}
      {mayLead(staffing) && (
        <Dial name="Leads">
          <Segments
            label="Leads"
            options={LEADERS}
            value={staffing.leader}
            onChange={(leader) => restaff({ leader })}
          />
        </Dial>
      )}
      <Dial name="Asks you about">
        <ChoiceMenu
          label="Asks you about"
          choices={ASKS_ABOUT_CHOICES}
          value={permissionMode}
          onChange={(mode) => change({ permissionMode: mode })}
        />
      </Dial>
    </dl>
  );
}

function Dial({ name, children }: { name: string; children: ReactNode }) {
  // A fragment, so that `dt` and `dd` stand directly in the `dl` without a wrapper.
  return (
    <>
      <dt>{name}</dt>
      <dd>{children}</dd>
    </>
  );
}
