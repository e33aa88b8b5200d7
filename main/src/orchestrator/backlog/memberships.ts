/** The sprints and experiments under way that a task is part of. */
import type { BacklogMembership } from '../../../../shared/types/backlog';
import { isBaselineArm, isQuickArm } from '../../../../shared/types/experiments';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { readIfThere } from '../../database/olderSchema';
import { hasColumn } from '../../database/shape';
import { statement } from '../../database/statement';
import { LIVE_SEEDS } from './experimentSandbox';

interface Link {
  taskId: string;
  id: string;
  status: string;
}

export interface TaskMembership {
  taskId: string;
  membership: BacklogMembership;
}

/** Those of one task, or of all of them at once: sprints before experiments, older ones first. */
export function selectMemberships(db: DatabaseLike, taskId?: string): TaskMembership[] {
  const [sprints, experiments] = taskId ? [sprintsOf, experimentsOf] : [allSprints, allExperiments];
  const only = { taskId: taskId ?? null };
  return [
    ...label('sprint', readIfThere(() => sprints(db).all(only)) ?? [], (ids) => sprintLabels(db, ids)),
    ...label('experiment', readIfThere(() => experiments(db).all(only)) ?? [], (ids) =>
      experimentLabels(db, ids),
    ),
  ];
}

/**
 * `julianday` compares points in time, so timestamps written in different formats still sort by
 * age; the id settles ties and keeps the order stable.
 */
function sprintLinks(condition: string) {
  return statement<[{ taskId: string | null }], Link>(`
    SELECT lane.task_id AS taskId, batch.id, batch.status
    FROM sprint_batch_tasks lane JOIN sprint_batches batch ON batch.id = lane.batch_id
    WHERE batch.status IN ('planning', 'running', 'finalizing') AND lane.task_id ${condition}
    ORDER BY julianday(batch.created_at), batch.id`);
}

const sprintsOf = sprintLinks('= @taskId');
const allSprints = sprintLinks('IS NOT @taskId');

/** Each arm names the task once. Its copies in the arms are no members: they carry the experiment's tag. */
function experimentLinks(condition: string) {
  return statement<[{ taskId: string | null }], Link>(`
    SELECT DISTINCT seed.original_task_id AS taskId, experiments.id, experiments.status
    FROM ${LIVE_SEEDS} WHERE seed.original_task_id ${condition}
    ORDER BY julianday(experiments.created_at), experiments.id`);
}

const experimentsOf = experimentLinks('= @taskId');
const allExperiments = experimentLinks('IS NOT @taskId');

/** Labels are looked up once for each sprint or experiment, however many tasks it has. */
function label(
  kind: BacklogMembership['kind'],
  links: Link[],
  labelsOf: (idsJson: string) => Map<string, string>,
): TaskMembership[] {
  if (links.length === 0) return [];
  // The ids travel as one JSON array in a single parameter, which `json_each` unfolds, so one
  // prepared statement serves any number of them.
  const labels = labelsOf(JSON.stringify([...new Set(links.map(({ id }) => id))]));
  const fallback = kind === 'sprint' ? 'Sprint' : 'Experiment';
  // An id that got no label still yields a membership: sprint `0123456789ab` without runs reads
  // "Sprint · 01234567".
  return links.map(({ taskId, id, status }) => ({
    taskId,
    membership: { kind, id, status, label: `${labels.get(id) ?? fallback} · ${shortId(id)}` },
  }));
}

const shortId = (id: string) => id.slice(0, 8);

interface SprintNames {
  id: string;
  session: string | null;
  workflow: string | null;
}

const sprintNames = statement<[idsJson: string], SprintNames>((db) => {
  // Where one of these columns is missing, the join is left out and NULL stands in for the
  // session's name, so the sprint falls back on its workflow's name.
  const hasSession = hasColumn(db, 'workflow_runs', 'session_id') && hasColumn(db, 'sessions', 'name');
  return `
    SELECT run.batch_id AS id, ${hasSession ? 'sessions.name' : 'NULL'} AS session, workflows.name AS workflow
    FROM workflow_runs run
    LEFT JOIN workflows ON workflows.id = run.workflow_id
    ${hasSession ? 'LEFT JOIN sessions ON sessions.id = run.session_id' : ''}
    WHERE run.batch_id IN (SELECT value FROM json_each(?))
    ORDER BY julianday(run.created_at), run.id`;
});

/** The newest run of a sprint names it. */
function sprintLabels(db: DatabaseLike, idsJson: string): Map<string, string> {
  const names = readIfThere(() => sprintNames(db).all(idsJson)) ?? [];
  // Runs come oldest first and a Map keeps the last entry of a repeated key, so the order in the
  // query is what lets the newest run win. If that run has neither name, the label is "Sprint",
  // even when an older run had one. `||` treats a blank name like a missing one.
  return new Map(
    names.map(({ id, session, workflow }) => [id, session?.trim() || workflow?.trim() || 'Sprint']),
  );
}

/**
 * One arm as `armNames` packs it; the keys there have to match these fields, since the parsed JSON
 * is not checked.
 */
interface ArmNames {
  variantId: string | null;
  session: string | null;
  /** The variant's name now; a deleted one is known by the name that its run has kept. */
  variant: string | null;
  runVariant: string | null;
}

const armNames = (arm: 'a' | 'b') => `
  json_object('variantId', experiment.variant_${arm}_id, 'session', session_${arm}.name,
    'variant', variant_${arm}.label, 'runVariant', run_${arm}.variant_label)`;

/**
 * Left joins keep the experiment when an arm has no session, variant or run; what is missing
 * arrives as null. `armNames` relies on these aliases for the same arm.
 */
const armJoins = (arm: 'a' | 'b') => `
  LEFT JOIN sessions session_${arm} ON session_${arm}.id = experiment.session_${arm}_id
  LEFT JOIN workflow_variants variant_${arm} ON variant_${arm}.id = experiment.variant_${arm}_id
  LEFT JOIN workflow_runs run_${arm} ON run_${arm}.id = experiment.run_${arm}_id`;

/**
 * The workflow is joined strictly: an experiment whose workflow is gone gives no row, and `label`
 * then calls it "Experiment".
 */
const experimentNames = statement<[idsJson: string], { id: string; workflow: string; arms: string }>(`
  SELECT experiment.id, workflows.name AS workflow, json_array(${armNames('a')}, ${armNames('b')}) AS arms
  FROM experiments experiment JOIN workflows ON workflows.id = experiment.workflow_id
  ${armJoins('a')} ${armJoins('b')}
  WHERE experiment.id IN (SELECT value FROM json_each(?))`);

function experimentLabels(db: DatabaseLike, idsJson: string): Map<string, string> {
  const names = readIfThere(() => experimentNames(db).all(idsJson)) ?? [];
  return new Map(
    names.map(({ id, workflow, arms }) => {
      // SQLite nests the objects in the array as JSON and not as quoted strings, so one parse
      // yields both arms, a before b.
      const [armA, armB]: [ArmNames, ArmNames] = JSON.parse(arms);
      return [id, `${workflow}: ${armLabel(armA)} vs ${armLabel(armB)}`];
    }),
  );
}

function armLabel({ variantId, session, variant, runVariant }: ArmNames): string {
  if (isBaselineArm(variantId)) return 'Current workflow';
  if (isQuickArm(variantId)) return session?.trim() || 'Quick session';
  // Without any name, the variant `abcdef123456` becomes "Variant abcdef12".
  return variant?.trim() || runVariant?.trim() || `Variant ${shortId(variantId ?? '')}`;
}
