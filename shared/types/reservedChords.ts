import {
  eventMatchesBinding,
  type KeyboardPlatform,
  type KeyboardShortcutOverrides,
  type PressedKey,
  parseKeybinding,
  resolveShortcut,
  SHORTCUT_ACTIONS,
  type ShortcutAction,
} from './keyboardShortcuts';

/** Actions with keys of their own that nobody can change. */
export const FIXED_CHORD_ACTIONS = [
  'addClaudePanel',
  'addTerminal',
  'addQuickSession',
  'editWorkflow',
  'dismissOverlay',
] as const;
export type FixedChordAction = (typeof FIXED_CHORD_ACTIONS)[number];

interface Chord {
  binding: string;
  /** Matched instead of the produced key, where Shift makes another character of it. */
  code?: string;
}

export const FIXED_CHORD_BINDINGS: Record<FixedChordAction, Chord> = {
  addClaudePanel: { binding: 'mod+shift+c' },
  addTerminal: { binding: 'mod+shift+`', code: 'Backquote' },
  addQuickSession: { binding: 'mod+shift+s' },
  editWorkflow: { binding: 'mod+e' },
  dismissOverlay: { binding: 'escape' },
};

export type ReservedChordAction = ShortcutAction | FixedChordAction;

/** A key that belongs to the application even while an embedded web page has the focus. */
export interface ReservedChord extends Chord {
  action: ReservedChordAction;
}

export interface ReservedChordMatch {
  action: ReservedChordAction;
  /** Whether the embedded page must not get the key as well. */
  suppress: boolean;
}

/** The changeable actions come first, so one that is moved onto a fixed chord takes it. */
export function resolveReservedChords(overrides?: KeyboardShortcutOverrides): ReservedChord[] {
  return [
    ...SHORTCUT_ACTIONS.map((action) => ({ action, binding: resolveShortcut(action, overrides) })),
    ...FIXED_CHORD_ACTIONS.map((action) => ({ action, ...FIXED_CHORD_BINDINGS[action] })),
  ];
}

/** Command and Control count alike on every platform: an embedded page must keep neither from us. */
export function chordMatches(event: PressedKey, chord: ReservedChord, platform: KeyboardPlatform): boolean {
  const wanted = parseKeybinding(chord.binding);
  if (!wanted) return false;
  const hasMod = event.metaKey || event.ctrlKey;
  const isMac = platform === 'mac';
  const asOneMod = { ...event, metaKey: hasMod && isMac, ctrlKey: hasMod && !isMac };
  const key = chord.code === undefined ? event.key : chord.code === event.code ? wanted.key : '';
  return eventMatchesBinding({ ...asOneMod, key }, chord.binding, platform);
}

export function isDismissChord({ key, metaKey, ctrlKey, shiftKey, altKey }: PressedKey): boolean {
  return key === 'Escape' && !metaKey && !ctrlKey && !shiftKey && !altKey;
}

/** Escape is the one key that both act on: the page clears its search field, we close what lies on top. */
export function matchReservedChord(
  event: PressedKey,
  chords: readonly ReservedChord[],
  platform: KeyboardPlatform,
): ReservedChordMatch | null {
  if (isDismissChord(event)) return { action: 'dismissOverlay', suppress: false };
  const chord = chords.find((candidate) => chordMatches(event, candidate, platform));
  return chord ? { action: chord.action, suppress: true } : null;
}
