/*
 * Reads and changes the files that lie with an idea. Adding, taking off and undoing all pass
 * through `changeFiles`, which queues them, and `writeFiles`, which applies a change to the list
 * just read. Changes are therefore functions of the known list, not finished lists.
 */
import { keepPreviousData, type UseQueryResult, useQuery } from '@tanstack/react-query';
import type { BacklogTaskItem, IdeaAttachment } from '../../../../shared/types/backlog';
import { mainProcess } from '../../data/mainProcess';
import { readAsDataUrl } from '../../data/readAsDataUrl';
import { requests } from '../../data/requests';
import { attempt, showToast } from '../../overlays/toastMessages';

const { tasks } = mainProcess;

/** What lies with an idea, read anew with each version. */
export const useIdeaFiles = ({ id: ideaId, version }: BacklogTaskItem): UseQueryResult<IdeaAttachment[]> =>
  useQuery({
    queryKey: ['ideaFiles', ideaId, version],
    queryFn: () => tasks.listAttachments.query({ ideaId }),
    placeholderData: keepPreviousData,
  });

export const attachFiles = (idea: BacklogTaskItem, files: readonly File[]): Promise<void> =>
  attempt(async () => {
    const given = files.map(async (file) => ({
      name: file.name,
      type: file.type || 'application/octet-stream',
      dataUrl: await readAsDataUrl(file),
    }));
    // The files are saved first, and what comes back is what joins the list.
    const saved = await requests.ideas.saveAttachments(idea.id, await Promise.all(given));
    await changeFiles(idea, (known) => [...known, ...saved]);
  });

export const takeFileOff = (idea: BacklogTaskItem, taken: IdeaAttachment): Promise<void> =>
  attempt(async () => {
    const others = (files: readonly IdeaAttachment[]) => files.filter(({ id }) => id !== taken.id);
    await changeFiles(idea, others);
    showToast({
      text: `${taken.name} is taken off.`,
      // The file is filtered out before it is put back, so it cannot stand there twice. It returns
      // at the end, not at its former place.
      undo: () => attempt(() => changeFiles(idea, (known) => [...others(known), taken])),
    });
  });

/**
 * One queue serves all ideas.
 */
let lastChange: Promise<unknown> = Promise.resolve();

/** One after another, or the second of two quick changes would be refused. */
function changeFiles(...change: Parameters<typeof writeFiles>): Promise<void> {
  const changed = lastChange.then(() => writeFiles(...change));
  // The queue goes on after a refused change, while the caller still gets the rejection through
  // `changed`.
  lastChange = changed.catch(() => undefined);
  return changed;
}

/** The whole list is written, so it must be the one that stands there. */
async function writeFiles(
  { id: taskId, project_id: projectId }: BacklogTaskItem,
  change: (known: readonly IdeaAttachment[]) => IdeaAttachment[],
): Promise<void> {
  // The version is read before the list. If somebody writes in between, the expected version is
  // already behind, and their change is not silently overwritten.
  const idea = await tasks.get.query({ taskId });
  const attachments = change(await tasks.listAttachments.query({ ideaId: taskId }));
  await tasks.update.mutate({ projectId, taskId, expectedVersion: idea?.version, attachments });
}

/** "3 KB", "1.2 MB" */
export function sizeInWords(bytes: number): string {
  // 300 bytes count as 1 KB. 123456 bytes are 123.456, shortened to "1.2e+2", which `Number` turns
  // into 120 KB.
  const kilobytes = Math.max(bytes / 1000, 1);
  const inShort = (size: number) => Number(size.toPrecision(2)).toString();
  return kilobytes < 1000 ? `${inShort(kilobytes)} KB` : `${inShort(kilobytes / 1000)} MB`;
}
