import { Dialog as Primitive } from 'radix-ui';
import { type ReactNode, useContext, useRef } from 'react';
import type { Action } from '../actions/action';
import { KEY_LAYERS, KeyLayerContext, useActions } from '../actions/keyboard';
import { focusOf, keepsEscape } from '../actions/keyReach';
import { classes } from '../components/classes';
import { isFocusFree } from '../components/focus';

interface DialogProps {
  /** Read out when it opens; a heading inside may say the same. */
  label: string;
  isOpen: boolean;
  onClose: () => void;
  /** What keys do while it is open. Those of the page below rest. */
  actions?: readonly Action[];
  /** A click beside it does not close it. */
  staysOpen?: boolean;
  className?: string;
  children: ReactNode;
}

/** The system's own questions and what has just happened lie above every dialog. */
const liesAbove = (target: EventTarget | null): boolean =>
  target instanceof Element && target.closest('dialog, .toasts') !== null;

/** Lies on the page until it is done. It holds the focus, and gives it back. */
export function Dialog(props: DialogProps) {
  const { label, isOpen, onClose, actions = [], staysOpen = false, className, children } = props;
  const focusedBefore = useRef<Element>(null);
  const giveFocusBack = (event: Event) => {
    event.preventDefault(); // it would go to the button that opened it, and keys have none
    // What was chosen in it may have taken the focus already.
    if (isFocusFree() && focusedBefore.current instanceof HTMLElement) focusedBefore.current.focus();
  };
  const layer = Math.max(useContext(KeyLayerContext) + 1, KEY_LAYERS.firstDialog);
  return (
    <Primitive.Root open={isOpen} onOpenChange={(isStillOpen) => !isStillOpen && onClose()}>
      <Primitive.Portal>
        <Primitive.Overlay className="veil">
          <Primitive.Content
            className={classes('dialog', className)}
            aria-describedby={undefined}
            onOpenAutoFocus={() => {
              focusedBefore.current = document.activeElement;
            }}
            onCloseAutoFocus={giveFocusBack}
            onInteractOutside={(event) =>
              (staysOpen || liesAbove(event.detail.originalEvent.target)) && event.preventDefault()
            }
            onEscapeKeyDown={(event) =>
              (liesAbove(event.target) ||
                keepsEscape(event.target) ||
                focusOf(event.target) === 'terminal') &&
              event.preventDefault()
            }
          >
            <Primitive.Title className="unseen">{label}</Primitive.Title>
            <KeyLayerContext value={layer}>
              <DialogKeys actions={actions} />
              {children}
            </KeyLayerContext>
          </Primitive.Content>
        </Primitive.Overlay>
      </Primitive.Portal>
    </Primitive.Root>
  );
}

/** Mounted only while the dialog is open, so that its layer takes the keys just then. */
function DialogKeys({ actions }: { actions: readonly Action[] }) {
  useActions(actions);
  return null;
}
