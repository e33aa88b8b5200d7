import { TUNING_LEVELS, type TuningLevel } from '../../../shared/tuning';

export const LEVEL_NAMES: Record<TuningLevel, string> = {
  efficient: 'Efficient',
  standard: 'Standard',
  thorough: 'Thorough',
  custom: 'Your own',
};

/** From quick to careful, then what the person made of it. */
export const LEVELS = TUNING_LEVELS.map((id) => ({ id, label: LEVEL_NAMES[id] }));

/** "Standard Sprint", "your own Sprint"; without a level, its name alone. */
export const nameAtLevel = (name: string, level: TuningLevel | null): string =>
  level === null ? name : `${level === 'custom' ? 'your own' : LEVEL_NAMES[level]} ${name}`;
