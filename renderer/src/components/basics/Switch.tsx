/*
 * A controlled on/off button: it keeps no state, and a click reports the opposite of `isOn`.
 */
import { classes } from '../classes';

export interface SwitchProps {
  label: string;
  isOn: boolean;
  onChange: (isOn: boolean) => void;
  /**
   * Its presence blocks the switch. Only `aria-disabled` is set, so the button still takes focus
   * and clicks, and the click handler has to refuse them itself.
   */
  disabledBecause?: string;
}

export function Switch({ label, isOn, onChange, disabledBecause }: SwitchProps) {
  return (
    <button
      type="button"
      role="switch"
      aria-checked={isOn}
      aria-label={label}
      aria-disabled={disabledBecause !== undefined || undefined}
      title={disabledBecause}
      className={classes('switch', isOn && 'on')}
      onClick={() => disabledBecause === undefined && onChange(!isOn)}
    />
  );
}
