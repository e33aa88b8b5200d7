/*
 * Asks the main process what a selection would end and delete, shows the answer as a question, and
 * carries it out once confirmed. Resolving runs on mount and again when the person looks again;
 * executing sends only the manifest's id, which ties the deed to what was shown. A manifest counts
 * as outdated once its time is up or an attempt to execute it has failed. The helpers below turn
 * its targets into the button, the question and the sentences about losses.
 */
import { useMutation } from '@tanstack/react-query';
import { useEffect, useState } from 'react';
import { REAP_MANIFEST_TTL_MS, type ReapManifest, type ReapSelection } from '../../../shared/types/reaping';
import { Confirmation } from '../components/asks/Confirmation';
import { EntryError } from '../components/basics/EntryError';
import { Bones } from '../components/states/Bones';
import { capitalised, counted, nameInPath } from '../components/words';
import { reasonOf } from '../data/answers';
import { mainProcess } from '../data/mainProcess';
import { queryClient } from '../data/queryClient';
import { showToast } from '../overlays/toastMessages';
import { inProcesses } from './processes';

interface ReapingProps {
  projectId: number;
  selection: ReapSelection;
  /** How many processes end, where the selection names only those that have started the others. */
  processCount?: number;
  /** What happens beyond the end of the processes: "Its agent stops in the middle of its work." */
  about?: string;
  onClose: () => void;
}

/** Says what exactly would be ended and deleted, and does it once that is confirmed. */
export function Reaping({ projectId, selection, processCount, about, onClose }: ReapingProps) {
  // As a mutation it runs only when called, so no refetch in the background swaps the manifest
  // while the person reads it.
  const look = useMutation({
    mutationFn: () => mainProcess.monitorReap.resolve.mutate({ projectId, selection }),
  });
  const { mutate: lookNow } = look;
  // `mutate` stays the same function between renders, so a render does not ask again, and neither
  // does a changed `selection` on its own.
  useEffect(() => lookNow(), [lookNow]);
  const end = useMutation({
    mutationFn: (manifestId: string) => mainProcess.monitorReap.execute.mutate({ manifestId }),
    // A call that succeeds can still bring errors for single targets. Each becomes a toast and the
    // question closes all the same; only a rejected call keeps it open, through `end.error`.
    onSuccess({ errors }) {
      for (const error of errors) {
        const text = error.kind === 'failed' ? error.error : 'A process is still there. Try again.';
        showToast({ text });
      }
      onClose();
    },
    // Without a filter this marks all cached queries as stale, after a failure too, since the call
    // may have got part of the way.
    onSettled: () => queryClient.invalidateQueries(),
  });
  const manifest = look.data?.manifest;
  const isOld = useIsOld(manifest);

  if (look.error) return <EntryError>{reasonOf(look.error)}</EntryError>;
  // This shows while looking again as well, because a new run of the mutation clears the data of
  // the last.
  if (!manifest) return <Bones of="question" />;
  // A failed attempt goes before age as the reason given.
  const outdated = end.error ? reasonOf(end.error) : isOld ? 'That was a minute ago.' : undefined;
  const lookAgain = () => {
    // Without the reset the old error would stay and mark the new manifest as outdated too.
    end.reset();
    lookNow();
  };
  return (
    <Confirmation
      question={`${questionOf(manifest, processCount)}?`}
      confirm={end.isPending ? 'Ending' : deedOf(manifest)}
      keep="Keep"
      onConfirm={() => !end.isPending && end.mutate(manifest.id)}
      onKeep={onClose}
      {...(outdated && { outdated: { because: outdated, onLookAgain: lookAgain } })}
    >
      {[about, ...lossesOf(manifest)].filter(Boolean).join(' ')}
    </Confirmation>
  );
}

function deedOf({ targets }: ReapManifest): string {
  // With worktrees in front, the two ends tell the whole mix: worktree and worktree is "Delete",
  // worktree and process is "End and delete". No targets at all give "End".
  const [first, last] = [targets[0], targets.at(-1)]; // worktrees come first
  if (first?.kind !== 'worktree') return 'End';
  return last?.kind === 'worktree' ? 'Delete' : 'End and delete';
}

/** "End 11 processes, delete 2 worktrees" */
function questionOf({ targets }: ReapManifest, processCount?: number): string {
  const worktrees = targets.filter(({ kind }) => kind === 'worktree').length;
  // Two worktrees among five targets leave 3 processes, unless `processCount` is given, which wins
  // even when it is 0.
  const processes = processCount ?? targets.length - worktrees;
  const deeds = [
    processes > 0 && `end ${inProcesses(processes)}`,
    worktrees > 0 && `delete ${counted(worktrees, 'worktree')}`,
  ];
  return capitalised(deeds.filter(Boolean).join(', '));
}

function lossesOf({ targets }: ReapManifest): string[] {
  return targets.flatMap((target) => {
    if (target.kind !== 'worktree') return [];
    const name = `“${nameInPath(target.path)}”`;
    const { dirtyFileCount: files, aheadOfMain, branch } = target;
    const losses: string[] = [];
    // `null` means that the count is unknown, which is said openly; 0 adds no sentence.
    if (files === null) losses.push(`Whether everything in ${name} is committed could not be found out.`);
    else if (files > 0) {
      const were = files === 1 ? 'was' : 'were';
      losses.push(`${counted(files, 'file')} in ${name} ${were} never committed and will be gone.`);
    }
    // Independent of the file count, so one worktree can give two sentences, or none.
    if (aheadOfMain && branch) {
      losses.push(`What it has committed stays on the branch ${branch}.`);
    }
    return losses;
  });
}

function useIsOld(manifest: ReapManifest | undefined): boolean {
  // Holds the id and not a flag, so a new manifest with another id counts as fresh at once, with
  // nothing to reset.
  const [oldId, setOldId] = useState<string>();
  useEffect(() => {
    if (!manifest) return;
    const timer = setTimeout(() => setOldId(manifest.id), REAP_MANIFEST_TTL_MS);
    return () => clearTimeout(timer);
  }, [manifest]);
  return manifest !== undefined && oldId === manifest.id;
}
