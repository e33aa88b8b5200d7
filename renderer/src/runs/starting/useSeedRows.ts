/*
 * Turns a project's backlog or its pending inbox into the rows of one group, together with the ids
 * that begin picked. Ids named in the request win over what the rows would suggest. Both lists are
 * read whatever the group is, because hooks may not stand behind the switch; until they arrive,
 * they count as empty.
 */
import { useBacklogItems } from '../../backlog/boardData';
import { useInboxItems } from '../../inbox/inboxData';
import type { RunRequest } from './runRequest';
import {
  findingRows,
  ideaRows,
  type SeedGroup,
  type SeedRow,
  suggestedIdeas,
  suggestedTasks,
  taskRows,
} from './seedRows';

interface SeedRows {
  rows: readonly SeedRow[];
  /** Picked as long as the person has said nothing else. */
  suggested: readonly string[];
}

const NONE: readonly never[] = [];

/** What a run can begin with. `hasWords` says that the person has brought something new. */
export function useSeedRows(
  { ideaIds = NONE, taskIds = NONE, findingIds = NONE }: RunRequest,
  projectId: number,
  group: SeedGroup | undefined,
  hasWords: boolean,
): SeedRows {
  const items = useBacklogItems(projectId).data ?? NONE;
  const pending = useInboxItems(projectId, 'pending').data ?? NONE;
  switch (group) {
    case 'ideas': {
      const rows = ideaRows(items, ideaIds);
      // Words hold back the guess but not the ideas that the request names: with words and no
      // ideaIds, nothing is picked.
      return { rows, suggested: ideaIds.length > 0 || hasWords ? ideaIds : suggestedIdeas(rows) };
    }
    case 'tasks': {
      const rows = taskRows(items, taskIds);
      return { rows, suggested: taskIds.length > 0 ? taskIds : suggestedTasks(rows) };
    }
    case 'findings': {
      const findings = pending.filter(({ kind, blocking }) => kind === 'finding' && !blocking);
      const chosen = findings.filter(({ selected }) => selected).map(({ id }) => id);
      // Worked out before the rows, since findingRows needs the picked ids too.
      const suggested = findingIds.length > 0 ? findingIds : chosen;
      return { rows: findingRows(findings, suggested), suggested };
    }
    case undefined:
      return { rows: NONE, suggested: NONE };
  }
}
