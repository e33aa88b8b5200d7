/*
 * Shows the messages of the shared toasts store and offers to undo them, by a button on each that
 * allows it or by keys for the newest of these. Closing and undoing go through the store's own
 * functions, and the list is drawn again from there.
 */
import { Toast } from 'radix-ui';
import { useEffect } from 'react';
import type { Action } from '../actions/action';
import { addActions } from '../actions/keyboard';
import { Key } from '../components/basics/Key';
import { useValue } from '../data/store';
import { closeAllToasts, closeToast, type ToastMessage, toasts, undoToast } from './toastMessages';

const SHOWN_FOR_MS = 8000;
const UNDO_KEYS = 'mod+z';

/**
 * Passes over toasts without an undo: after one that has it and a later one that has not, the
 * earlier is found.
 */
const newestToUndo = (shown: readonly ToastMessage[]) => shown.findLast(({ undo }) => undo);

/** The newest step that can be taken back, unless the same keys would take back what is typed. */
function undoActions(): Action[] {
  // Read from the store at the time of the call, since this function is registered once and sees
  // no render.
  const last = newestToUndo(toasts.get());
  const field = document.activeElement;
  // Holds the field's text, so an empty field does not count as writing and the keys still undo
  // the toast.
  const isWriting =
    (field instanceof HTMLTextAreaElement || field instanceof HTMLInputElement) && field.value;
  if (!last || isWriting) return [];
  return [{ id: 'toast.undo', label: `Undo: ${last.text}`, keys: UNDO_KEYS, run: () => undoToast(last.id) }];
}

export function Toasts() {
  useEffect(() => addActions(undoActions), []);
  useEffect(() => {
    window.addEventListener('pagehide', closeAllToasts);
    return () => window.removeEventListener('pagehide', closeAllToasts);
  }, []);
  const shown = useValue(toasts);
  // Found the same way as for the keys, so the hint stands on the toast they would undo.
  const newestUndo = newestToUndo(shown);
  return (
    <Toast.Provider duration={SHOWN_FOR_MS} label="What happened">
      {shown.map(({ id, text, undo, wayOut }) => (
        <Toast.Root key={id} className="toast" onOpenChange={(isOpen) => !isOpen && closeToast(id)}>
          <Toast.Description className="grow">{text}</Toast.Description>
          {wayOut && (
            <Toast.Action altText={wayOut.label} className="btn sm" onClick={wayOut.run}>
              {wayOut.label}
            </Toast.Action>
          )}
          {undo && (
            <Toast.Action altText="Undo" className="btn sm" onClick={() => undoToast(id)}>
              Undo {id === newestUndo?.id && <Key of={UNDO_KEYS} />}
            </Toast.Action>
          )}
        </Toast.Root>
      ))}
      <Toast.Viewport className="toasts" />
    </Toast.Provider>
  );
}
