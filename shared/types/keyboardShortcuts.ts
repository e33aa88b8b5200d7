/** The actions whose keys the person may change, in the order in which they are listed. */
export const SHORTCUT_ACTIONS = [
  'newSession',
  'toggleLeftRail',
  'toggleRightRail',
  'toggleChat',
  'toggleReviewQueue',
  'toggleBacklog',
  'openSettings',
  'openShortcuts',
] as const;
export type ShortcutAction = (typeof SHORTCUT_ACTIONS)[number];

export const KEYBOARD_SHORTCUT_DEFAULTS: Record<ShortcutAction, string> = {
  newSession: 'mod+n',
  toggleLeftRail: 'mod+[',
  toggleRightRail: 'mod+]',
  toggleChat: "mod+'",
  toggleReviewQueue: 'mod+r',
  toggleBacklog: 'mod+l',
  openSettings: 'mod+,',
  openShortcuts: 'mod+/',
};

/** Edited by hand in the settings file, so a binding in it may be anything. */
export type KeyboardShortcutOverrides = Partial<Record<ShortcutAction, string>>;

/** "mod" is Command on macOS and Control elsewhere. */
export const MODIFIER_TOKENS = ['mod', 'shift', 'alt'] as const;
type Modifier = (typeof MODIFIER_TOKENS)[number];

export interface Keybinding extends Record<Modifier, boolean> {
  /** As the key event names it, in lower case. */
  key: string;
}

export type KeyboardPlatform = 'mac' | 'other';

/** The part of a key event that decides which shortcut it fires. */
export interface PressedKey {
  key: string;
  /** The physical key, whatever the layout makes of it. */
  code: string;
  metaKey: boolean;
  ctrlKey: boolean;
  shiftKey: boolean;
  altKey: boolean;
}

const isModifier = (token: string): token is Modifier =>
  MODIFIER_TOKENS.some((modifier) => modifier === token);

/** Strict: what a hand-edited settings file gets wrong must count as no binding, never as another one. */
export function parseKeybinding(value: string): Keybinding | null {
  const tokens = value.split('+');
  const key = tokens.pop();
  if (!key || isModifier(key) || value !== value.toLowerCase()) return null;
  const isRepeated = new Set(tokens).size < tokens.length;
  if (isRepeated || !tokens.every(isModifier)) return null;
  return { mod: tokens.includes('mod'), shift: tokens.includes('shift'), alt: tokens.includes('alt'), key };
}

/** Whether it can be read. That a saved one must carry a modifier is checked where it is saved. */
export const isValidKeybinding = (value: unknown): value is string =>
  typeof value === 'string' && parseKeybinding(value) !== null;

export const isShortcutAction = (value: unknown): value is ShortcutAction =>
  SHORTCUT_ACTIONS.some((action) => action === value);

export function resolveShortcut(action: ShortcutAction, overrides: KeyboardShortcutOverrides = {}): string {
  const override = overrides[action];
  return isValidKeybinding(override) ? override : KEYBOARD_SHORTCUT_DEFAULTS[action];
}

export function eventMatchesBinding(event: PressedKey, binding: string, platform: KeyboardPlatform): boolean {
  const wanted = parseKeybinding(binding);
  if (!wanted) return false;
  const [mod, otherMod] =
    platform === 'mac' ? [event.metaKey, event.ctrlKey] : [event.ctrlKey, event.metaKey];
  return (
    !otherMod &&
    mod === wanted.mod &&
    event.shiftKey === wanted.shift &&
    event.altKey === wanted.alt &&
    event.key.toLowerCase() === wanted.key
  );
}

const MODIFIER_NAMES: Record<KeyboardPlatform, Record<Modifier, string>> = {
  mac: { mod: '⌘', shift: '⇧', alt: '⌥' },
  other: { mod: 'Ctrl', shift: 'Shift', alt: 'Alt' },
};

const KEY_NAMES: Partial<Record<string, string>> = {
  escape: 'Esc',
  enter: '⏎',
  arrowup: '↑',
  arrowdown: '↓',
  arrowleft: '←',
  arrowright: '→',
};

/** How people read a binding: "⌘⇧R", "Ctrl+Shift+R". One that cannot be read is shown as it stands. */
export function formatKeybinding(binding: string, platform: KeyboardPlatform): string {
  const parsed = parseKeybinding(binding);
  if (!parsed) return binding;
  const modifiers = MODIFIER_TOKENS.filter((modifier) => parsed[modifier]).map(
    (modifier) => MODIFIER_NAMES[platform][modifier],
  );
  const key = KEY_NAMES[parsed.key] ?? parsed.key.toUpperCase();
  return [...modifiers, key].join(platform === 'mac' ? '' : '+');
}
