/*
 * Makes a settings row with a switch, saved through `useEntry` as soon as it is flipped.
 */
import { Switch } from '../../components/basics/Switch';
import type { UseHeld } from '../held';
import type { Setting, SettingText } from '../setting';
import { SettingRow, useEntry } from './SettingRow';

interface ToggleText extends SettingText {
  useHeld: UseHeld<boolean>;
  /** Why it cannot be switched now. */
  useObstacle?: () => string | undefined;
}

/** Something that is on or off. */
export function toggle({ useHeld, useObstacle = () => undefined, ...text }: ToggleText): Setting {
  // Both `useHeld` and `useObstacle` are hooks, so they run on every render of the row, and an
  // obstacle appears or goes as other settings change.
  const Entry = () => {
    const held = useHeld();
    const { save, row } = useEntry(held, (isOn) => (isOn ? 'on' : 'off'));
    return (
      <SettingRow of={text} {...row}>
        <Switch label={text.name} isOn={held.value} onChange={save} disabledBecause={useObstacle()} />
      </SettingRow>
    );
  };
  return { ...text, Entry };
}
