/*
 * Builds one settings row for each shortcut action, with a button that listens for new keys. A
 * click puts a listener into the shared `keyListener`; the press goes through `bindingOf`, and an
 * accepted binding is saved by way of `withShortcut` into `keyboardShortcuts`. The row shows an
 * objection to the last press first, then a refused save, then a conflict with another use of the
 * same keys.
 */
import { useEffect, useState } from 'react';
import {
  KEYBOARD_SHORTCUT_DEFAULTS,
  type KeyboardShortcutOverrides,
  resolveShortcut,
  SHORTCUT_ACTIONS,
  type ShortcutAction,
} from '../../../../shared/types/keyboardShortcuts';
import { resolveReservedChords } from '../../../../shared/types/reservedChords';
import { isRecord } from '../../../../shared/utils/isRecord';
import { actionsInReach, keyListener } from '../../actions/keyboard';
import { keysInWords, platform } from '../../actions/shortcuts';
import { Button } from '../../components/basics/Button';
import { changeSettings } from '../../data/changeSettings';
import { useSettings } from '../../data/useSettings';
import { SettingRow, useEntry } from '../entries/SettingRow';
import type { Held } from '../held';
import type { Setting, SettingsGroup } from '../setting';
import { bindingOf, isSameBinding, withShortcut } from './pressedKeys';

/**
 * The record type demands a name for each `ShortcutAction`, so a new action does not compile until
 * it is named here.
 */
const NAMES: Record<ShortcutAction, string> = {
  newSession: 'Start something new',
  toggleLeftRail: 'Show or hide the sessions',
  toggleRightRail: 'Show or hide the column at the right',
  toggleChat: 'Show or hide the chat',
  toggleReviewQueue: 'Review',
  toggleBacklog: 'Backlog',
  openSettings: 'Settings',
  openShortcuts: 'All keys',
};

/**
 * Names for reserved chords whose actions have no row on this page; `otherUse` needs them to say
 * what a key already does.
 */
const FIXED_NAMES: Partial<Record<string, string>> = {
  addClaudePanel: 'Add an agent tab',
  addTerminal: 'Add a terminal',
  addQuickSession: 'Start a quick session',
  editWorkflow: 'Edit the workflow',
};

function useOverrides(): KeyboardShortcutOverrides {
  const stored = useSettings()?.keyboardShortcuts;
  // The file may hold anything under this key; what is no record counts as no keys of one's own.
  return isRecord(stored) ? stored : {};
}

function useShortcut(action: ShortcutAction): Held<string> {
  const overrides = useOverrides();
  const usual = KEYBOARD_SHORTCUT_DEFAULTS[action];
  return {
    value: resolveShortcut(action, overrides),
    usual,
    // Saving without a binding removes the person's own entry, so the usual keys count again.
    save: (binding) =>
      changeSettings(() => ({ keyboardShortcuts: withShortcut(overrides, action, binding) })),
  };
}

/** What else the same keys do, of all that can be done from here. */
function otherUse(action: ShortcutAction, binding: string, overrides: KeyboardShortcutOverrides) {
  // The person's overrides are passed in, so the search goes by the keys as they are now. The
  // action itself is left out, or it would conflict with its own binding.
  const reserved = resolveReservedChords(overrides).find(
    (chord) => chord.action !== action && isSameBinding(chord.binding, binding),
  );
  if (reserved) return NAMES[reserved.action as ShortcutAction] ?? FIXED_NAMES[reserved.action];
  return actionsInReach().find(({ keys }) => keys && isSameBinding(keys, binding))?.label;
}

/**
 * Runs once for each action when the module loads. Were `Entry` created during a render, React
 * would see a new component each time and lose the listening state.
 */
function shortcut(action: ShortcutAction): Setting {
  const text = { id: `shortcut.${action}`, name: NAMES[action], words: 'keyboard shortcut keys binding' };
  const Entry = () => {
    const held = useShortcut(action);
    const overrides = useOverrides();
    const { save, row } = useEntry(held, (binding) => keysInWords(binding, {}));
    const [isListening, setListening] = useState(false);
    const [objection, setObjection] = useState<string>();

    // There is no dependency list on purpose: the listener is replaced after each render, so it
    // compares with the current `held.value` and calls the current `save`. The cleanup takes it
    // away when listening ends or the row goes.
    useEffect(() => {
      if (!isListening) return;
      keyListener.current = (event) => {
        // Escape stands for the keys already held, so it clears an objection and ends listening
        // without a save.
        const pressed = event.key === 'Escape' ? { binding: held.value } : bindingOf(event, platform);
        if (!pressed) return;
        const isRefused = 'objection' in pressed;
        setObjection(isRefused ? pressed.objection : undefined);
        // After a refusal the button goes on listening, and the next press is another try.
        if (isRefused) return;
        setListening(false);
        if (pressed.binding !== held.value) void save(pressed.binding);
      };
      return () => {
        keyListener.current = undefined;
      };
    });

    // Checked for the held keys on each render, so a conflict shows even if nothing was changed
    // here.
    const use = otherUse(action, held.value, overrides);
    const conflict = use && `"${use}" has the same keys. Only one of them works.`;
    const keys = keysInWords(held.value, {});
    return (
      <SettingRow of={text} {...row} refusal={objection ?? row.refusal ?? conflict}>
        <Button
          isSmall
          aria-label={
            isListening ? 'Press the new keys, or Escape' : `${text.name}: ${keys}. Choose other keys`
          }
          className={isListening ? 'listening' : undefined}
          onClick={() => setListening(!isListening)}
          onBlur={() => setListening(false)}
        >
          {isListening ? 'Press the new keys' : keys}
        </Button>
      </SettingRow>
    );
  };
  return { ...text, Entry };
}

export const shortcuts: SettingsGroup = {
  id: 'shortcuts',
  name: 'Shortcuts',
  sections: [{ title: 'Keys you can change', settings: SHORTCUT_ACTIONS.map(shortcut) }],
};
