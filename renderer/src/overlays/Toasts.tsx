import { Toast } from 'radix-ui';
import { useEffect } from 'react';
import { useValue } from '../data/store';
import { closeAllToasts, closeToast, toasts, undoToast } from './toastMessages';

const SHOWN_FOR_MS = 8000;

export function Toasts() {
  useEffect(() => {
    window.addEventListener('pagehide', closeAllToasts);
    return () => window.removeEventListener('pagehide', closeAllToasts);
  }, []);
  return (
    <Toast.Provider duration={SHOWN_FOR_MS} label="What happened">
      {useValue(toasts).map(({ id, text, undo }) => (
        <Toast.Root key={id} className="toast" onOpenChange={(isOpen) => !isOpen && closeToast(id)}>
          <Toast.Description className="grow">{text}</Toast.Description>
          {undo && (
            <Toast.Action altText="Undo" className="btn sm" onClick={() => undoToast(id)}>
              Undo
            </Toast.Action>
          )}
        </Toast.Root>
      ))}
      <Toast.Viewport className="toasts" />
    </Toast.Provider>
  );
}
