/** The name by which the script below reaches us. Only its own world knows it. */
export const TELL_FUNCTION = '__halvoranTell';

export type FromForeignPage =
  | { kind: 'title'; title: string }
  | { kind: 'pointerShape'; shape: string }
  /** The page left the menu to the browser. Both texts may be empty. */
  | { kind: 'contextMenu'; link: string; selection: string };

/** For every document of a foreign page, in a world apart from the page's own scripts. */
export const foreignPageScript = `(${followForeignPage})(${JSON.stringify(TELL_FUNCTION)})`;

/** Sent to the page as text, so it uses nothing from outside itself. */
function followForeignPage(tellFunction: string): void {
  const post = (globalThis as unknown as Record<string, (text: string) => void>)[tellFunction];
  if (!post) return;
  const tell = (message: FromForeignPage) => post(JSON.stringify(message));

  // The browser's own drop-down lists are windows of the system. These are part of the page, and of its pictures; the
  // closed ones look as their page wants them to.
  const lists = new CSSStyleSheet();
  lists.replaceSync(
    'select:not([multiple], [size]):is(:active, :open, :focus-visible), ::picker(select)' +
      '{ appearance: base-select !important }' +
      ':where(select:active, select:open, select:focus-visible) { width: fit-content }' +
      'select::picker-icon { display: none }' +
      '::picker(select) { max-height: 20rem }',
  );
  document.adoptedStyleSheets.push(lists);

  if (window.top === window) {
    let lastTitle = '';
    const look = () => {
      if (document.title !== lastTitle) tell({ kind: 'title', title: (lastTitle = document.title) });
    };
    const titles = new MutationObserver(look);
    addEventListener('DOMContentLoaded', () => {
      look();
      if (document.head)
        titles.observe(document.head, { childList: true, characterData: true, subtree: true });
    });
  }

  const selectionIn = (target: EventTarget | null): string => {
    if (!(target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement)) {
      return String(getSelection() ?? '');
    }
    const isSecret = target.type === 'password';
    return isSecret ? '' : target.value.slice(target.selectionStart ?? 0, target.selectionEnd ?? 0);
  };
  addEventListener('contextmenu', (event) => {
    if (!event.isTrusted || event.defaultPrevented) return;
    event.preventDefault();
    const [target = null] = event.composedPath();
    const link = target instanceof Element ? target.closest<HTMLAnchorElement>('a[href]')?.href : '';
    tell({ kind: 'contextMenu', link: String(link ?? ''), selection: selectionIn(target) });
  });

  const isOnText = ({ clientX, clientY }: MouseEvent): boolean => {
    const place = document.caretPositionFromPoint(clientX, clientY);
    if (place?.offsetNode.nodeType !== Node.TEXT_NODE) return false;
    const range = document.createRange();
    range.selectNodeContents(place.offsetNode);
    return [...range.getClientRects()].some(
      ({ left, right, top, bottom }) =>
        left <= clientX && clientX <= right && top <= clientY && clientY <= bottom,
    );
  };
  let lastShape = '';
  addEventListener(
    'mousemove',
    (event) => {
      const [target] = event.composedPath();
      const wanted = target instanceof Element ? getComputedStyle(target).cursor : 'auto';
      const shape = wanted !== 'auto' ? wanted : isOnText(event) ? 'text' : 'default';
      if (shape !== lastShape) tell({ kind: 'pointerShape', shape: (lastShape = shape) });
    },
    { capture: true, passive: true },
  );
}
