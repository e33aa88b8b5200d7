/*
 * Shows the address of a web tab with its buttons for back, forward and reload, and loads what the
 * person types. A tab may still be blank, with an id but no snapshot; then the first address opens
 * it, and later ones steer it. The typed text lives in AddressField and gives way to the tab's own
 * address only once `onLoad` has resolved. So whether `load` resolves or rejects decides if the
 * typing is kept.
 */
import { ArrowLeft, ArrowRight, RefreshCw } from 'lucide-react';
import { type FormEvent, type ReactNode, useContext, useEffect, useRef, useState } from 'react';
import type { WebTabAnswer } from '../../../main/src/orchestrator/rpc/contracts/webViewer';
import type { WebTabSnapshot } from '../../../shared/types/webViewer';
import { Button } from '../components/basics/Button';
import { Segments } from '../components/basics/Segments';
import { refusalOf } from '../data/answers';
import { mainProcess } from '../data/mainProcess';
import { PaceContext } from '../data/store';
import { attempt } from '../overlays/toastMessages';
import { completeAddress, partsOf } from './address';
import { removeBlankTab } from './blankTabs';
import { PAGE_WIDTHS, type PageWidth } from './pageWidths';

interface AddressBarProps {
  sessionId: string;
  tabId: string;
  tab: WebTabSnapshot | undefined;
  width: PageWidth;
  onWidth: (width: PageWidth) => void;
  children?: ReactNode;
}

export function AddressBar({ sessionId, tabId, tab, width, onWidth, children }: AddressBarProps) {
  const { webViewer } = mainProcess;
  // Takes the name of the call and returns the click handler; the three names are methods of
  // `webViewer` that need nothing but the tab.
  const step = (go: 'back' | 'forward' | 'reload') => () =>
    void attempt(() => webViewer[go].mutate({ tabId }));
  // A blank tab is opened first and taken off the blank ones after that. If opening is refused,
  // the throw skips the removal, so the blank tab and what was typed in it remain.
  const load = async (url: string) => {
    if (tab) return webViewer.navigate.mutate({ tabId, url }).catch(leaveToTheTab);
    await webViewer.open.mutate({ sessionId, tabId, url });
    removeBlankTab(tabId);
  };
  return (
    <div className="urlbar">
      <Button
        look="bare"
        isSmall
        icon={ArrowLeft}
        aria-label="Back"
        disabledBecause={tab?.canGoBack ? undefined : 'Nothing was open before.'}
        onClick={step('back')}
      />
      <Button
        look="bare"
        isSmall
        icon={ArrowRight}
        aria-label="Forward"
        disabledBecause={tab?.canGoForward ? undefined : 'Nothing was open after this.'}
        onClick={step('forward')}
      />
      <Button
        look="bare"
        isSmall
        icon={RefreshCw}
        aria-label="Load again"
        disabledBecause={tab ? undefined : 'It has no address yet.'}
        onClick={step('reload')}
      />
      <AddressField address={tab?.currentUrl ?? ''} onLoad={load} />
      <Segments
        label="Width of the page"
        className="wide-only"
        options={PAGE_WIDTHS}
        value={width}
        onChange={onWidth}
      />
      {children}
    </div>
  );
}

/** Where the page would be, it says why it is not there. */
function leaveToTheTab(error: unknown): void {
  // A page that could not be reached still counts as loaded here, since the tab has taken the
  // address and shows the reason itself. Every other refusal is thrown on, which keeps the typed
  // text in the field for another try.
  if (refusalOf<WebTabAnswer>(error)?.error !== 'navigation_failed') throw error;
}

interface AddressFieldProps {
  address: string;
  /** Rejects when the address is refused; it then stays. */
  onLoad: (address: string) => Promise<unknown>;
}

function AddressField({ address, onLoad }: AddressFieldProps) {
  /** What the person types, until it is loaded or left. */
  const [typed, setTyped] = useState<string>();
  const field = useRef<HTMLInputElement>(null);
  const isVisible = useContext(PaceContext) === 'frame';
  const isBlank = address === '';
  // A blank tab gets the cursor at once, but only while it is in view, so a hidden one does not
  // take the focus away. It happens anew when a blank tab comes back into view.
  useEffect(() => {
    if (isVisible && isBlank) field.current?.focus();
  }, [isVisible, isBlank]);

  const submit = (event: FormEvent) => {
    event.preventDefault();
    // Nothing typed, or only spaces, loads nothing.
    if (!typed?.trim()) return;
    field.current?.blur();
    void attempt(async () => {
      await onLoad(completeAddress(typed));
      // Reached only when `onLoad` did not throw. Clearing it earlier would lose a refused
      // address.
      setTyped(undefined);
    });
  };
  // Undefined means that nobody is typing, which is not the same as an emptied field: '' stays
  // empty and does not bring the old address back. The coloured parts show only in the first case,
  // because they repeat the tab's address and not the typed one.
  const parts = typed === undefined ? partsOf(address) : null;
  return (
    <form className="field address grow" onSubmit={submit}>
      {parts && (
        <span className="cut" aria-hidden>
          <span className="dim">{parts.scheme}</span>
          {parts.host}
          <span className="dim">{parts.rest}</span>
        </span>
      )}
      <input
        type="text"
        inputMode="url"
        aria-label="Address"
        placeholder="localhost:5173, or any other address"
        autoComplete="off"
        spellCheck={false}
        ref={field}
        value={typed ?? address}
        onChange={({ target }) => setTyped(target.value)}
        onFocus={({ target }) => target.select()}
        onKeyDown={(event) => {
          if (event.key !== 'Escape' || typed === undefined) return;
          // This Escape only takes back the typing and must not reach whatever listens further up.
          // With nothing typed, the check above lets the key through.
          event.stopPropagation();
          setTyped(undefined);
        }}
      />
    </form>
  );
}
