/*
 * Adds a path to a setting through the system's file dialog. Both exported buttons share `Pick`,
 * which asks for a path and hands it on; they differ in the dialog they open and in what they
 * save. A picked file replaces the value, while a picked folder joins the list, where the `Set`
 * drops a path that is already there.
 */
import { FolderOpen } from 'lucide-react';
import type { ReactNode } from 'react';
import type { FileDialogOptions } from '../../../../shared/bridge/requests';
import { Button } from '../../components/basics/Button';
import { requests } from '../../data/requests';
import { attempt } from '../../overlays/toastMessages';

type Ask = (options: FileDialogOptions) => Promise<string | null>;

interface PickProps {
  label: string;
  ask: Ask;
  onPick: (path: string) => unknown;
}

function Pick({ label, ask, onPick }: PickProps): ReactNode {
  const pick = async () => {
    const path = await ask({ title: label });
    // A null path means that nothing was picked, so nothing is saved.
    if (path) await onPick(path);
  };
  return <Button icon={FolderOpen} aria-label={label} onClick={() => attempt(pick)} />;
}

/** Beside a field that holds one path. */
export const PickFile = ({ save }: { save: (path: string) => Promise<unknown> }) => (
  <Pick label="Choose a file" ask={(options) => requests.dialogs.openFile(options)} onPick={save} />
);

/** Beside a field that holds several paths. */
export const PickFolder = (props: { value: string[]; save: (paths: string[]) => Promise<unknown> }) => (
  <Pick
    label="Add a folder"
    ask={(options) => requests.dialogs.openDirectory(options)}
    onPick={(path) => props.save([...new Set([...props.value, path])])}
  />
);
