import type { ReviewItem } from '../../../shared/types/reviews';
import { RESOLUTION_PREFIX_PROMOTED } from '../../../shared/types/reviews';
import type { Action } from '../actions/action';
import { mainProcess } from '../data/mainProcess';
import { attempt, showToast } from '../overlays/toastMessages';
import { locationsOf } from './itemInWords';

/** Ticks a finding for the next round of fixes, or takes it out again. It stays among those to be fixed. */
export async function pick({ id, project_id: projectId, staged_at, selected }: ReviewItem): Promise<void> {
  if (!staged_at) await mainProcess.reviewItems.approve.mutate({ projectId, reviewItemId: id });
  await mainProcess.reviewItems.setSelected.mutate({ projectId, reviewItemIds: [id], selected: !selected });
}

/** From then on it is a task like any other. */
async function moveToBacklog(finding: ReviewItem): Promise<void> {
  const { id: reviewItemId, project_id: projectId, title, priority } = finding;
  const { taskId } = await mainProcess.tasks.create.mutate({
    projectId,
    entityType: 'task',
    category: 'bug',
    title,
    body: textOf(finding),
    ...(priority && { priority }),
  });
  const resolution = RESOLUTION_PREFIX_PROMOTED + taskId;
  await mainProcess.reviewItems.resolve.mutate({ projectId, reviewItemId, resolution });
  showToast({ text: `“${title}” is in the backlog.` });
}

/** Everything that a finding says, for whoever is to fix it. */
export function textOf({ body, payload }: ReviewItem): string {
  const places = locationsOf(payload).map(placeInWords);
  const fix = payload?.suggestedFix;
  return [
    body,
    places.length > 0 && places.map((place) => `- \`${place}\``).join('\n'),
    typeof fix === 'string' && fix && `**Suggested fix**\n\n${fix}`,
  ]
    .filter(Boolean)
    .join('\n\n');
}

export const placeInWords = ({ path, line }: { path: string; line?: number }): string =>
  line === undefined ? path : `${path}:${line}`;

/** The agent finds each of them by its title, with everything that is known about it. */
export function promptToFix(findings: readonly ReviewItem[]): string {
  const lines = findings.map(({ title, payload }) => {
    const [place] = locationsOf(payload);
    return `- ${title}${place ? ` (${placeInWords(place)})` : ''}`;
  });
  return ['Fix these findings of the project, and settle each of them once it is fixed:', '', ...lines].join(
    '\n',
  );
}

export const findingActions = (finding: ReviewItem): Action[] => [
  {
    id: 'inbox.pick',
    label: finding.selected ? 'Do not fix it now' : 'Pick it to be fixed',
    keys: 'x',
    run: () => attempt(() => pick(finding)),
  },
  {
    id: 'inbox.toBacklog',
    label: 'Add to the backlog',
    keys: 'b',
    run: () => attempt(() => moveToBacklog(finding)),
  },
];
