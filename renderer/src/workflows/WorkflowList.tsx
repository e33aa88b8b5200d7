/*
 * Lists the workflows of a project in three groups: the shipped ones, the project's own, and those
 * put away. Rows of the first two open their workflow, while a row of the last offers to put it
 * back or delete it. The lists are filtered from the given workflows on each render, and the only
 * state kept here is whether a name is being entered or a deletion asked about. Changes go out
 * through the deeds.
 */
import { Plus } from 'lucide-react';
import { useState } from 'react';
import type { Workflow } from '../../../shared/types/workflowRows';
import { flattenSteps, isHalvoranWorkflowName, isHumanGate } from '../../../shared/types/workflows';
import { Button } from '../components/basics/Button';
import { EntryLine } from '../components/basics/EntryLine';
import { classes } from '../components/classes';
import { counted } from '../components/words';
import { attempt } from '../overlays/toastMessages';
import { addWorkflow, openWorkflow, setArchived } from './deeds';
import { LEVEL_NAMES } from './levels';
import { nameOf, purposeOf } from './names';
import { WorkflowDeletion } from './WorkflowDeletion';
import { definitionOf } from './workflowsData';

interface WorkflowListProps {
  workflows: readonly Workflow[];
  project: { id: number; name: string };
}

/** All workflows of a project, each with its route in brief. */
export function WorkflowList({ workflows, project }: WorkflowListProps) {
  // While this holds, the entry line stands in place of the button, and the hint about having none
  // yet is hidden.
  const [isAdding, setAdding] = useState(false);
  // Being put away is decided before the name is looked at, so each workflow lands in exactly one
  // of the three lists. A shipped one that is put away shows under the last heading, not the
  // first.
  const active = workflows.filter(({ archived_at }) => archived_at === null);
  const shipped = active.filter(({ name }) => isHalvoranWorkflowName(name));
  const own = active.filter(({ name }) => !isHalvoranWorkflowName(name));
  const archived = workflows.filter(({ archived_at }) => archived_at !== null);
  return (
    <div className="workflow-list">
      <Group name="Came with Halvoran" workflows={shipped} />
      <section>
        <h2 className="h4">Yours in {project.name}</h2>
        <ul>
          {own.map((workflow) => (
            <WorkflowRow key={workflow.id} workflow={workflow} />
          ))}
        </ul>
        {own.length === 0 && !isAdding && (
          <p className="dim">None yet. Begin one here, or open another and duplicate it.</p>
        )}
        {isAdding ? (
          <EntryLine
            label="Name of the workflow"
            draftKey={`workflow:${project.id}`}
            hasFocus
            onAdd={async (name) => {
              // The line closes only after the workflow has been added; if that throws, it stays
              // open.
              await addWorkflow(project.id, name);
              setAdding(false);
            }}
            onClose={() => setAdding(false)}
          />
        ) : (
          <Button icon={Plus} onClick={() => setAdding(true)}>
            New workflow
          </Button>
        )}
      </section>
      {archived.length > 0 && (
        <section>
          <h2 className="h4">Put away</h2>
          <ul>
            {archived.map((workflow) => (
              <Archived key={workflow.id} workflow={workflow} />
            ))}
          </ul>
        </section>
      )}
    </div>
  );
}

/**
 * The heading stays even when there is nothing under it, unlike the section of workflows put away,
 * which is left out when empty.
 */
function Group({ name, workflows }: { name: string; workflows: readonly Workflow[] }) {
  return (
    <section>
      <h2 className="h4">{name}</h2>
      <ul>
        {workflows.map((workflow) => (
          <WorkflowRow key={workflow.id} workflow={workflow} />
        ))}
      </ul>
    </section>
  );
}

/**
 * One dot stands for each step, with marks for human gates and optional steps. As dots say nothing
 * to a screen reader, their label puts them in words: six steps with two gates read "6 steps, 2 of
 * them yours". The count also fills the line under the name when the workflow has no purpose to
 * show. Only shipped workflows name their level.
 */
function WorkflowRow({ workflow }: { workflow: Workflow }) {
  const steps = flattenSteps(definitionOf(workflow));
  const gates = steps.filter(isHumanGate).length;
  const count = counted(steps.length, 'step');
  return (
    <li>
      <button type="button" className="workflow-row" onClick={() => openWorkflow(workflow.id)}>
        <span>
          <b className="cut">{nameOf(workflow)}</b>
          <span className="dim cut">{purposeOf(workflow) ?? count}</span>
        </span>
        <span className="brief" role="img" aria-label={`${count}, ${gates} of them yours`}>
          {steps.map((step) => (
            <i key={step.id} className={classes('dot', isHumanGate(step) && 'you', step.optional && 'may')} />
          ))}
        </span>
        <span className="mid">
          {isHalvoranWorkflowName(workflow.name) && LEVEL_NAMES[workflow.tuning_level]}
        </span>
      </button>
    </li>
  );
}

/**
 * Each row keeps its own question about deletion, which takes the place of the name and buttons
 * until it is answered. Nothing has to follow the deletion here, since the person is already at
 * the list, so no onDeleted is passed.
 */
function Archived({ workflow }: { workflow: Workflow }) {
  const [isLeaving, setLeaving] = useState(false);
  return (
    <li className="row-x archived-row">
      {isLeaving ? (
        <WorkflowDeletion workflow={workflow} onClose={() => setLeaving(false)} />
      ) : (
        <>
          <span className="grow cut">{nameOf(workflow)}</span>
          <Button look="bare" isSmall onClick={() => attempt(() => setArchived(workflow, false))}>
            Put it back
          </Button>
          <Button look="bare" isSmall onClick={() => setLeaving(true)}>
            Delete
          </Button>
        </>
      )}
    </li>
  );
}
