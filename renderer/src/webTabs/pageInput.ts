/*
 * Translates DOM events of one text field into messages for a browser tab. Mouse, wheel and plain
 * key events are cancelled and sent on as they are. Composed text and pastes are left to the field
 * first, because their content comes only with later events. The field is emptied after text has
 * landed in it, so it holds no more than what is being composed.
 */
import type { KeyStroke, PointerButton, WebTabInput } from '../../../shared/types/webViewer';
import { platform } from '../actions/shortcuts';
import { readAsDataUrl } from '../data/readAsDataUrl';
import { sendToTab } from '../data/requests';
import { attempt } from '../overlays/toastMessages';

/**
 * The order is that of MouseEvent.button, 0 to 4, which buttonOf uses as the index.
 */
const BUTTONS: readonly PointerButton[] = ['left', 'middle', 'right', 'back', 'forward'];

/** Hands a tab everything that happens in the field above its picture. Answers the way to stop. */
export function listenToInput(field: HTMLTextAreaElement, tabId: string): () => void {
  // One signal removes all listeners at once. They are registered as not passive, since
  // preventDefault would have no effect on a passive wheel listener.
  const listening = new AbortController();
  const on = <Name extends keyof HTMLElementEventMap>(
    name: Name,
    listener: (event: HTMLElementEventMap[Name]) => void,
  ) => field.addEventListener(name, listener, { signal: listening.signal, passive: false });
  const send = (input: WebTabInput) => sendToTab(tabId, input);
  const empty = () => {
    field.value = '';
  };

  on('mousedown', (event) => {
    // Cancelling the press also cancels the browser's own focusing, hence the explicit focus call.
    event.preventDefault();
    field.focus({ preventScroll: true });
    send({ kind: 'press', ...buttonOf(event), ...placeOf(event) });
  });
  on('mouseup', (event) => {
    event.preventDefault();
    send({ kind: 'release', ...buttonOf(event), ...placeOf(event) });
  });
  // A drag goes on outside the picture, and ends there.
  on('pointerdown', ({ pointerId }) => field.setPointerCapture(pointerId));
  on('mousemove', (event) => send({ kind: 'move', ...placeOf(event) }));
  on('contextmenu', (event) => event.preventDefault());
  on('wheel', (event) => {
    event.preventDefault();
    // deltaMode 0 counts pixels, 1 lines and 2 pages. Three lines become 3 * 16 = 48 pixels; a
    // page is the height of the field.
    const unit = [1, 16, field.clientHeight][event.deltaMode] ?? 1;
    const distance = { deltaX: event.deltaX * unit, deltaY: event.deltaY * unit };
    send({ kind: 'wheel', ...distance, ...placeOf(event) });
  });

  on('keydown', (event) => {
    event.stopPropagation();
    // These two keep their default action, without which no composition or paste event would
    // follow.
    if (isBeingComposed(event) || isPaste(event)) return; // what comes of it is told below
    event.preventDefault();
    send({ kind: 'keyDown', isRepeat: event.repeat, ...strokeOf(event) });
  });
  on('keyup', (event) => {
    event.stopPropagation();
    if (!isBeingComposed(event)) send({ kind: 'keyUp', ...strokeOf(event), text: '' });
  });
  on('compositionupdate', ({ data }) => send({ kind: 'compose', text: data }));
  on('compositionend', ({ data }) => {
    send({ kind: 'type', text: data });
    empty();
  });
  on('paste', (event) => {
    event.preventDefault();
    const { clipboardData } = event;
    if (!clipboardData) return;
    // The clipboard can be read only while the event is being handled, so files and texts are
    // taken out before anything is awaited.
    const files = [...clipboardData.files];
    const [text, html] = ['text/plain', 'text/html'].map((type) => clipboardData.getData(type)) as [
      string,
      string,
    ];
    if (files.length === 0) send({ kind: 'paste', text, html });
    else void attempt(async () => send({ kind: 'pasteFiles', files: await Promise.all(files.map(packed)) }));
  });
  on('input', (event) => {
    const { isComposing, data } = event as InputEvent;
    // Composed text is sent by the composition listeners and would otherwise be typed twice.
    // Ordinary keys never get here, as their keydown was cancelled.
    if (isComposing) return;
    if (data) send({ kind: 'type', text: data }); // from a list of symbols, or spoken
    empty();
  });
  return () => listening.abort();
}

const packed = async (file: File) => ({
  ...{ name: file.name, type: file.type },
  data: (await readAsDataUrl(file)).replace(/^.*,/, ''),
});

const isBeingComposed = ({ isComposing, key }: KeyboardEvent): boolean =>
  isComposing || ['Process', 'Dead', 'Unidentified'].includes(key);

const isPaste = ({ key, ctrlKey, metaKey, altKey }: KeyboardEvent): boolean =>
  key.toLowerCase() === 'v' && (platform === 'mac' ? metaKey : ctrlKey) && !altKey;

/**
 * Works out which text a key types, if any. Shift+A gives "A", Ctrl+A gives none, Enter gives a
 * carriage return. Where AltGr is reported as Ctrl+Alt, both are cleared for a character such as
 * "@", so it is typed and not taken for a shortcut. On a Mac, Alt alone also picks characters and
 * so does not suppress the text.
 */
function strokeOf(event: KeyboardEvent): KeyStroke {
  const { key, code, keyCode, location, metaKey, shiftKey } = event;
  // Two modifiers at once on some keyboards, which only pick another character.
  const isThirdLevel = event.getModifierState('AltGraph') && key.length === 1;
  const ctrlKey = event.ctrlKey && !isThirdLevel;
  const altKey = event.altKey && !isThirdLevel;
  const types = key.length === 1 && !ctrlKey && !metaKey && (!altKey || platform === 'mac');
  const text = types ? key : key === 'Enter' ? '\r' : '';
  return { key, code, keyCode, location, ctrlKey, altKey, metaKey, shiftKey, text };
}

const buttonOf = ({ button, detail }: MouseEvent) => ({
  button: BUTTONS[button] ?? ('none' as const),
  clicks: Math.max(detail, 1),
});

function placeOf({ offsetX, offsetY, buttons, altKey, ctrlKey, metaKey, shiftKey }: MouseEvent) {
  return { x: offsetX, y: offsetY, buttons, altKey, ctrlKey, metaKey, shiftKey };
}
