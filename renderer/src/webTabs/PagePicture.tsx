/*
 * Shows a tab of the unseen browser as a stream of JPEG pictures and hands back what the person
 * does in it. Pictures arrive on a bridge channel that carries the tab's id, and each one is
 * acknowledged; input takes the opposite way, from the text field through listenToInput. The field
 * is also what gets measured, so the tab hears of the size at which it is shown. Whether the view
 * is in front decides what the main process is told about visibility and which tab events may
 * navigate.
 */
import { type RefObject, useContext, useEffect, useRef } from 'react';
import type { WebTabPicture, WebTabSnapshot } from '../../../shared/types/webViewer';
import { performShortcut } from '../actions/keyboard';
import { mainProcess } from '../data/mainProcess';
import { sendToTab } from '../data/requests';
import { PaceContext } from '../data/store';
import { goTo } from '../frame/journey';
import { showToast } from '../overlays/toastMessages';
import { listenToInput } from './pageInput';
import { type PageWidth, pixelsOf } from './pageWidths';

/**
 * A web page as its pictures show it. The text field above them is what has the keyboard, so that every way of typing
 * works. Only the person gives it the focus: whatever happens in it counts as theirs.
 */
export function PagePicture({ tab, width }: { tab: WebTabSnapshot; width: PageWidth }) {
  const { tabId, sessionId } = tab;
  const picture = useRef<HTMLImageElement>(null);
  const keys = useRef<HTMLTextAreaElement>(null);
  const isVisible = useContext(PaceContext) === 'frame';
  usePictures(tabId, picture, keys);
  useSize(tabId, keys);

  useEffect(() => {
    if (!isVisible) return;
    const { webViewer } = mainProcess;
    const show = (visible: boolean) =>
      // It may be closed, and where it cannot be shown the tab itself says why.
      void webViewer.setVisible.mutate({ tabId, visible }).catch(() => {});
    // When tabId changes, React runs the old cleanup first: the tab left behind gets false under
    // its own id, then the new one gets true.
    show(true);
    return () => show(false);
  }, [isVisible, tabId]);

  useEffect(() => {
    const news = mainProcess.webViewer.onTabEvent.subscribe(
      { sessionId },
      {
        onData(event) {
          // Tested before the visibility check, so the toast appears even while this view is
          // hidden.
          if (event.kind === 'saved' && event.tabId === tabId) {
            return showToast({ text: `Saved as ${event.path}.` });
          }
          if (!isVisible) return;
          // Here event.tabId is the new tab and byTabId the one that opened it. The check below
          // would drop the event as another tab's, so this case has to come first.
          if (event.kind === 'opened' && event.byTabId === tabId) {
            return goTo({ view: 'session', item: sessionId, tab: event.tabId });
          }
          if (event.kind === 'state' || event.tabId !== tabId) return;
          if (event.kind === 'chord') performShortcut(event.action);
          if (event.kind === 'closed' && event.returnToTabId) {
            goTo({ view: 'session', item: sessionId, tab: event.returnToTabId });
          }
        },
      },
    );
    return () => news.unsubscribe();
  }, [isVisible, sessionId, tabId]);

  // The stop function becomes the effect's cleanup, so the field never feeds two tabs at once.
  useEffect(() => (keys.current ? listenToInput(keys.current, tabId) : undefined), [tabId]);

  return (
    <div className="page-picture" style={{ maxWidth: pixelsOf(width) }}>
      <img ref={picture} alt="" draggable={false} />
      <textarea
        ref={keys}
        aria-label="The page"
        data-keyboard="web"
        autoComplete="off"
        autoCorrect="off"
        autoCapitalize="off"
        spellCheck={false}
      />
    </div>
  );
}

function usePictures(
  tabId: string,
  picture: RefObject<HTMLImageElement | null>,
  keys: RefObject<HTMLTextAreaElement | null>,
): void {
  useEffect(() => {
    const take = (look: WebTabPicture) => {
      // The cursor is set on the field, because that is what lies under the pointer. A shape is no
      // picture and is not acknowledged.
      if (look.kind === 'pointerShape') {
        if (keys.current) keys.current.style.cursor = look.shape;
        return;
      }
      sendToTab(tabId, { kind: 'arrived' });
      if (picture.current) picture.current.src = `data:image/jpeg;base64,${look.data}`;
    };
    return window.desktopBridge.on(`halvoran:web-tab:${tabId}`, take);
  }, [tabId, picture, keys]);
}

/** The page is drawn as large as it is shown. */
function useSize(tabId: string, place: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const element = place.current;
    if (!element) return;
    const tell = () => {
      const { x, y, width, height } = element.getBoundingClientRect();
      if (width === 0) return; // hidden
      const bounds = { x, y, width, height };
      void mainProcess.webViewer.setBounds.mutate({ tabId, bounds }).catch(() => {}); // it may be closed
    };
    // Bounds are sent once at the start and again on each resize, for instance when the chosen
    // width changes maxWidth from 820 to 390.
    tell();
    const resizing = new ResizeObserver(tell);
    resizing.observe(element);
    return () => resizing.disconnect();
  }, [tabId, place]);
}
