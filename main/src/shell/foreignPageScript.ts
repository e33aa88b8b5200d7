import type { PastedFile, PastedText } from '../../../shared/types/webViewer';

/** The name by which the script below reaches us. Only its own world knows it. */
export const TELL_FUNCTION = '__halvoranTell';

export type FromForeignPage =
  | { kind: 'title'; title: string }
  | { kind: 'pointerShape'; shape: string }
  | { kind: 'copied'; text: string }
  /** The page left the menu to the browser. Both texts may be empty. */
  | { kind: 'contextMenu'; link: string; selection: string };

/** What a page hands to this event instead of the real clipboard is told like any other copy. */
const COPY_EVENT = 'halvoran-copy';

/** For every document of a foreign page, in a world apart from the page's own scripts. */
export const foreignPageScript = `(${followForeignPage})(${JSON.stringify(TELL_FUNCTION)}, ${JSON.stringify(COPY_EVENT)})`;

/** In the page's own world, where its "Copy" buttons call the browser by a way that causes no event. */
export const copyButtonScript = `(${followCopyButtons})(${JSON.stringify(COPY_EVENT)})`;

/** The browser's clipboard is not the one of the system. This puts a text into it, and needs the person's gesture. */
export const fillClipboardScript = (pasted: PastedText): string =>
  `(${fillClipboard})(${JSON.stringify(pasted)})`;

/** No clipboard takes files from a page, so the page only hears of them, as it does when they are pasted. */
export const pasteFilesScript = (files: readonly PastedFile[]): string =>
  `(${pasteFiles})(${JSON.stringify(files)})`;

function followCopyButtons(copyEvent: string): void {
  if (!('Clipboard' in globalThis)) return; // the address is not secure
  const { writeText } = Clipboard.prototype;
  Clipboard.prototype.writeText = function (text) {
    document.dispatchEvent(new CustomEvent(copyEvent, { detail: String(text) }));
    return writeText.call(this, text);
  };
}

function pasteFiles(files: readonly PastedFile[]): void {
  const clipboardData = new DataTransfer();
  for (const { name, type, data } of files) {
    const bytes = Uint8Array.from(atob(data), (character) => character.charCodeAt(0));
    clipboardData.items.add(new File([bytes], name, { type }));
  }
  let target = document.activeElement ?? document.body;
  while (target.shadowRoot?.activeElement) target = target.shadowRoot.activeElement;
  const event = { clipboardData, bubbles: true, cancelable: true, composed: true };
  target.dispatchEvent(new ClipboardEvent('paste', event));
}

function fillClipboard({ text, html }: PastedText): boolean {
  const filling = new AbortController();
  const options = { capture: true, signal: filling.signal };
  addEventListener('beforecopy', (event) => event.preventDefault(), options);
  addEventListener(
    'copy',
    (event) => {
      event.clipboardData?.setData('text/plain', text);
      if (html) event.clipboardData?.setData('text/html', html);
      event.preventDefault();
      event.stopImmediatePropagation();
    },
    options,
  );
  const isFilled = document.execCommand('copy');
  filling.abort();
  return isFilled;
}

/** Sent to the page as text, so it uses nothing from outside itself. */
function followForeignPage(tellFunction: string, copyEvent: string): void {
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
  const tellCopy = (event: ClipboardEvent) => {
    const [target = null] = event.composedPath();
    const own = event.defaultPrevented && event.clipboardData?.getData('text/plain');
    const text = own || selectionIn(target);
    if (event.isTrusted && text) tell({ kind: 'copied', text });
  };
  addEventListener('contextmenu', (event) => {
    if (!event.isTrusted || event.defaultPrevented) return;
    event.preventDefault();
    const [target = null] = event.composedPath();
    const link = target instanceof Element ? target.closest<HTMLAnchorElement>('a[href]')?.href : '';
    tell({ kind: 'contextMenu', link: String(link ?? ''), selection: selectionIn(target) });
  });

  addEventListener('copy', tellCopy);
  addEventListener('cut', tellCopy);
  document.addEventListener(copyEvent, (event) => {
    const { detail: text } = event as CustomEvent<unknown>;
    // Without a click or a key of the person, no page may change what they have copied.
    if (typeof text === 'string' && navigator.userActivation.isActive) tell({ kind: 'copied', text });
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
