/*
 * Builds a settings row whose value is picked from a menu. `choice` makes the setting once, and on
 * each render its `Entry` reads the held value, asks for the possibilities with that value in
 * hand, and gives the menu's pick to the `save` that `useEntry` returns. `choicesOf` serves rows
 * whose possibilities are fixed.
 */
import { ChoiceMenu, type MenuChoice } from '../../overlays/ChoiceMenu';
import type { Held, UseHeld } from '../held';
import type { Setting, SettingText } from '../setting';
import { SettingRow, useEntry } from './SettingRow';

interface ChoiceText<Id extends string> extends SettingText {
  useHeld: UseHeld<Id>;
  useChoices: (held: Held<Id>) => readonly MenuChoice<Id>[];
}

/** One of a few possibilities. */
export function choice<Id extends string>({ useHeld, useChoices, ...text }: ChoiceText<Id>): Setting {
  const Entry = () => {
    const held = useHeld();
    const choices = useChoices(held);
    // An id that is missing from the choices is named by the id itself.
    const labelOf = (id: Id) => choices.find((possible) => possible.id === id)?.label ?? id;
    const { save, row } = useEntry(held, labelOf);
    return (
      <SettingRow of={text} {...row}>
        <ChoiceMenu label={text.name} choices={choices} value={held.value} onChange={save} />
      </SettingRow>
    );
  };
  return { ...text, Entry };
}

/** Possibilities that never change, from a table of their names. */
export function choicesOf<Id extends string>(
  names: Record<Id, string | readonly [label: string, about: string]>,
): () => readonly MenuChoice<Id>[] {
  // Built once, when the setting is made, so each render gets the same array.
  const choices = (Object.keys(names) as Id[]).map((id) => {
    const name: string | readonly [string, string] = names[id];
    return typeof name === 'string' ? { id, label: name } : { id, label: name[0], about: name[1] };
  });
  return () => choices;
}
