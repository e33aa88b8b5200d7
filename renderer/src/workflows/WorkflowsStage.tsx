/*
 * Decides what the workflows view shows from the current project and the place, where item names a
 * workflow and tab one of its variants. Workflows finds the workflow or falls back to the list,
 * and OpenWorkflow picks between the workflow itself and a variant, under tabs that tell how the
 * runs are shared out. What is open is read from the place and not kept as state here, so opening
 * a tab goes through openVariant.
 */
import { Plus } from 'lucide-react';
import type { Workflow, WorkflowVariantRow } from '../../../shared/types/workflowRows';
import { isHalvoranWorkflowName, parseWorkflowDefinition } from '../../../shared/types/workflows';
import { Button } from '../components/basics/Button';
import { Tabs } from '../components/basics/Tabs';
import { Placeholder } from '../components/states/Placeholder';
import { Quiet } from '../components/states/Quiet';
import type { Place } from '../frame/place';
import { Sheet, SheetHead } from '../frame/Sheet';
import { ActionMenu } from '../overlays/ActionMenu';
import { attempt } from '../overlays/toastMessages';
import { NoProject } from '../projects/NoProject';
import { useCurrentProject } from '../projects/projects';
import { LEVEL_NAMES } from './levels';
import { nameOf } from './names';
import { shareInWords, sharesOf, takesTurns } from './variants/shares';
import { VariantSheet } from './variants/VariantSheet';
import { addVariant, openVariant, setVariantArchived } from './variants/variantDeeds';
import { WorkflowList } from './WorkflowList';
import { WorkflowSheet } from './WorkflowSheet';
import { WorkflowsButton } from './WorkflowsButton';
import { definitionOf, useBaseline, useVariants, useWorkflows } from './workflowsData';
import './workflows.css';

interface Project {
  id: number;
  name: string;
}

export function WorkflowsStage({ place }: { place: Place }) {
  const project = useCurrentProject();
  // The key mounts everything below anew for another project, so no state of the former one is
  // carried over.
  if (project) return <Workflows key={project.id} project={project} place={place} />;
  return (
    <Sheet head={<SheetHead title="Workflows" />}>
      <NoProject about="Workflows run in a project." />
    </Sheet>
  );
}

function Workflows({ project, place }: { project: Project; place: Place }) {
  const query = useWorkflows(project.id);
  // This finds nothing while the workflows are still loading, too. The sheet below therefore asks
  // for the data first, and only then says that a workflow is not here.
  const workflow = query.data?.find(({ id }) => id === place.item);
  if (workflow) return <OpenWorkflow workflow={workflow} project={project} variantId={place.tab} />;
  const head = (
    <SheetHead
      title="Workflows"
      back={place.item && <WorkflowsButton />}
      facts={<span className="dim">What agents do one after another, and when they ask you</span>}
    />
  );
  return (
    <Sheet head={head}>
      {!query.data ? (
        <Placeholder what="The workflows" query={query} />
      ) : place.item ? (
        <Quiet
          title="This workflow is not here"
          about={`It was deleted, or ${project.name} does not have it.`}
        />
      ) : (
        <WorkflowList workflows={query.data} project={project} />
      )}
    </Sheet>
  );
}

interface OpenWorkflowProps {
  workflow: Workflow;
  project: Project;
  variantId: string | undefined;
}

function OpenWorkflow({ workflow, project, variantId }: OpenWorkflowProps) {
  const { data: variants = [] } = useVariants(workflow.id);
  // An id that matches no variant, or variants that are not loaded yet, leave this undefined, and
  // the workflow itself is shown.
  const open = variants.find(({ id }) => id === variantId);
  const definition = open ? parseWorkflowDefinition(open.spec_json) : definitionOf(workflow);
  // The tabs stand outside the choice below, so a person can still change to another one when the
  // steps of this one cannot be read. The key gives each variant a sheet of its own, without the
  // state of the one open before.
  return (
    <>
      <VariantTabs workflow={workflow} variants={variants} open={open} />
      {!definition ? (
        <Sheet head={<SheetHead title={open?.label ?? nameOf(workflow)} back={<WorkflowsButton />} />}>
          <Quiet
            title="Its steps cannot be read"
            about="Runs of it cannot start. Nothing else is affected."
          />
        </Sheet>
      ) : open ? (
        <VariantSheet
          key={open.id}
          workflow={workflow}
          variant={open}
          definition={definition}
          projectId={project.id}
        />
      ) : (
        <WorkflowSheet workflow={workflow} project={project} definition={definition} />
      )}
    </>
  );
}

/**
 * The id of the workflow's own tab among those of its variants, and also the key under which its
 * share is looked up.
 */
const ITSELF = '';

interface VariantTabsProps {
  workflow: Workflow;
  variants: readonly WorkflowVariantRow[];
  open: WorkflowVariantRow | undefined;
}

/** The workflow itself, its variants, and how often each is drawn. */
function VariantTabs({ workflow, variants, open }: VariantTabsProps) {
  const { id, name } = workflow;
  const { data: baseline } = useBaseline(id);
  // Only shipped workflows count as having a level here; for the others null is compared with the
  // level of each variant.
  const level = isHalvoranWorkflowName(name) ? workflow.tuning_level : null;
  // Variants put away get no tab and come back through the restorations below. The rest stand in
  // the reverse of the order in which they were loaded.
  const listed = variants.filter(({ archived_at }) => archived_at === null).toReversed();
  // Until the baseline is loaded, the workflow counts as taking turns with weight 1.
  const shares = sharesOf(baseline ?? { inRotation: true, weight: 1 }, listed, level);
  // When no variant takes turns at this level there is nothing to share, and the workflow's tab
  // goes without a note.
  const isAlone = !listed.some((variant) => takesTurns(variant, level));
  // A variant tied to another level is told by that level before its turns are looked at. With the
  // workflow at custom, a variant tied to a different level reads "only" and that level's name,
  // even if it is paused. One tied to custom, or to no level, shows its share or "paused".
  const noteOf = (variant: WorkflowVariantRow): string => {
    if (variant.tuning_level !== level && variant.tuning_level)
      return `only ${LEVEL_NAMES[variant.tuning_level]}`;
    return takesTurns(variant, level) ? shareInWords(shares.get(variant.id) ?? 0) : 'paused';
  };
  const add = {
    id: 'workflows.addVariant',
    label: 'Add a variant',
    icon: Plus,
    run: () => attempt(() => addVariant(id, variants)),
  };
  const restorations = variants
    .filter(({ archived_at }) => archived_at !== null)
    .map((variant) => ({
      id: `workflows.restore.${variant.id}`,
      label: `Put ${variant.label} back`,
      run: () => attempt(() => setVariantArchived(variant, false)),
    }));
  // With nothing to put back, the plus adds a variant at once; otherwise it opens a menu in which
  // adding comes first.
  return (
    <Tabs
      label={nameOf(workflow)}
      tabs={[
        {
          id: ITSELF,
          name: nameOf(workflow),
          note: isAlone ? undefined : `${shareInWords(shares.get(ITSELF) ?? 0)} of the runs`,
        },
        ...listed.map((variant) => ({ id: variant.id, name: variant.label, note: noteOf(variant) })),
      ]}
      openId={open?.id ?? ITSELF}
      onOpen={(tab) => openVariant(id, tab || undefined)}
      adder={
        restorations.length > 0 ? (
          <ActionMenu label={add.label} icon={Plus} actions={[add, ...restorations]} />
        ) : (
          <Button look="bare" isSmall icon={Plus} aria-label={add.label} onClick={() => add.run()} />
        )
      }
    />
  );
}
