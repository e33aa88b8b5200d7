/*
 * Turns one piece of keyboard, pointer or composition input into one command of the DevTools
 * protocol's Input domain and returns the promise of its answer. Key strokes and pointer events
 * share the packing of modifier keys into one number, and a key going down also picks the editing
 * command it needs on macOS. Pasted content cannot be sent this way; for that the shortcut is
 * played, which inserts whatever the browser's clipboard holds at that moment. Nothing is
 * remembered between calls.
 */
import type { KeyStroke, PointerModifiers, WebTabInput } from '../../../shared/types/webViewer';
import type { DevToolsSession } from './devToolsPipe';

export type PageInput = Exclude<WebTabInput, { kind: 'arrived' }>;
/** What the browser itself can hand to a page. */
type DirectInput = Exclude<PageInput, { kind: 'paste' | 'pasteFiles' }>;

/** Hands a page what a person did in it, so that it cannot tell the difference. */
export function sendInput(session: DevToolsSession, input: DirectInput): Promise<unknown> {
  switch (input.kind) {
    case 'keyDown':
      // A key that yields text goes as `keyDown`, any other as `rawKeyDown`. Empty text becomes
      // undefined, which leaves the field out of the message.
      return session.send('Input.dispatchKeyEvent', {
        ...keyEvent(input),
        type: input.text ? 'keyDown' : 'rawKeyDown',
        text: input.text || undefined,
        autoRepeat: input.isRepeat,
        commands: commandsOf(input),
      });
    case 'keyUp':
      return session.send('Input.dispatchKeyEvent', { ...keyEvent(input), type: 'keyUp' });
    case 'press':
    case 'release':
    case 'move':
      // A move names the button being held and counts no clicks; a press or release names the
      // button that changed.
      return session.send('Input.dispatchMouseEvent', {
        type: ({ press: 'mousePressed', release: 'mouseReleased', move: 'mouseMoved' } as const)[input.kind],
        x: input.x,
        y: input.y,
        modifiers: modifiersOf(input),
        button: input.kind === 'move' ? heldButton(input.buttons) : input.button,
        buttons: input.buttons,
        clickCount: input.kind === 'move' ? 0 : input.clicks,
      });
    case 'wheel':
      return session.send('Input.dispatchMouseEvent', {
        type: 'mouseWheel',
        x: input.x,
        y: input.y,
        modifiers: modifiersOf(input),
        deltaX: input.deltaX,
        deltaY: input.deltaY,
      });
    case 'compose': {
      // Puts the caret behind the composed text: "ni" gives 2 for both ends.
      const { length } = input.text;
      return session.send('Input.imeSetComposition', {
        text: input.text,
        selectionStart: length,
        selectionEnd: length,
      });
    }
    case 'type':
      return session.send('Input.insertText', { text: input.text });
  }
}

/** Pastes what the browser's own clipboard holds. */
export async function pressPaste(session: DevToolsSession): Promise<void> {
  const isMac = process.platform === 'darwin';
  // Cmd on macOS gives 4, Ctrl elsewhere gives 2.
  const modifiers = modifiersOf({ altKey: false, ctrlKey: !isMac, metaKey: isMac, shiftKey: false });
  const key = { key: 'v', code: 'KeyV', windowsVirtualKeyCode: 86, modifiers };
  await session.send('Input.dispatchKeyEvent', { ...key, type: 'rawKeyDown', commands: ['paste'] });
  await session.send('Input.dispatchKeyEvent', { ...key, type: 'keyUp' });
}

const keyEvent = ({ key, code, keyCode, location, ...modifiers }: KeyStroke) => ({
  key,
  code,
  location,
  windowsVirtualKeyCode: keyCode,
  modifiers: modifiersOf(modifiers),
  isKeypad: location === KeyboardLocation.numpad,
});

const KeyboardLocation = { numpad: 3 } as const;

/**
 * The protocol's bit mask: Ctrl with Shift is 2 | 8 = 10.
 */
const modifiersOf = ({ altKey, ctrlKey, metaKey, shiftKey }: PointerModifiers): number =>
  (altKey ? 1 : 0) | (ctrlKey ? 2 : 0) | (metaKey ? 4 : 0) | (shiftKey ? 8 : 0);

/**
 * Where several are held, left wins over right and right over middle: 3 gives 'left', 6 gives
 * 'right'.
 */
const heldButton = (buttons: number) =>
  buttons & 1 ? 'left' : buttons & 2 ? 'right' : buttons & 4 ? 'middle' : 'none';

/** On macOS the menu of an application turns these keys into commands, and no menu belongs to this page. */
const MAC_COMMANDS: Record<string, string> = {
  a: 'selectAll',
  c: 'copy',
  x: 'cut',
  z: 'undo',
  Z: 'redo',
  ArrowLeft: 'moveToBeginningOfLine',
  ArrowRight: 'moveToEndOfLine',
  ArrowUp: 'moveToBeginningOfDocument',
  ArrowDown: 'moveToEndOfDocument',
};

function commandsOf({ key, metaKey }: KeyStroke): string[] | undefined {
  // The lookup minds the case, which is how Cmd+Z and Cmd+Shift+Z come to differ.
  const command = process.platform === 'darwin' && metaKey ? MAC_COMMANDS[key] : undefined;
  return command ? [command] : undefined;
}
