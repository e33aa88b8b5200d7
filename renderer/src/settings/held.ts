import {
  type AppConfig,
  IDLE_SESSION_REVIEW_DEFAULTS,
  NOTIFICATION_DEFAULTS,
  VISUAL_VERIFY_DEFAULTS,
  WEB_VIEWER_DEFAULTS,
} from '../../../shared/types/config';
import { resolveSprintMaxTasks } from '../../../shared/types/sprintBatch';
import { isRecord } from '../../../shared/utils/isRecord';
import { changeSettings } from '../data/changeSettings';
import { useSettings } from '../data/useSettings';

/** The value of a setting, wherever it is kept, and the way to change it. */
export interface Held<Value> {
  value: Value;
  /** What counts while the person has chosen nothing. */
  usual: Value;
  /** Without a value, the usual one counts again. Rejects with a sentence when it is refused. */
  save: (value: Value | undefined) => Promise<unknown>;
}

export type UseHeld<Value> = () => Held<Value>;

type Filled<Key extends keyof AppConfig> = NonNullable<AppConfig[Key]>;

/** A member of the settings file. `allowed` names its possible values, where they are few. */
export function member<Key extends keyof AppConfig>(
  key: Key,
  usual: Filled<Key>,
  allowed?: readonly Filled<Key>[],
): UseHeld<Filled<Key>> {
  return () => ({
    value: usable(useSettings()?.[key], usual, allowed),
    usual,
    save: (value) => changeSettings(() => ({ [key]: value })),
  });
}

const BLOCKS = {
  notifications: NOTIFICATION_DEFAULTS,
  idleSessionReview: IDLE_SESSION_REVIEW_DEFAULTS,
  webViewer: WEB_VIEWER_DEFAULTS,
  visualVerify: VISUAL_VERIFY_DEFAULTS,
  sprintMaxTasks: {
    sdk: resolveSprintMaxTasks({}, 'sdk'),
    interactive: resolveSprintMaxTasks({}, 'interactive'),
  },
  agents: { enabled: false },
  remoteSync: { enabled: false },
  cloud: { origin: '' },
};
type Blocks = typeof BLOCKS;

/** A member of one of the file's blocks. */
export function memberOf<Key extends keyof Blocks, Name extends keyof Blocks[Key]>(
  key: Key,
  name: Name,
  allowed?: readonly Blocks[Key][Name][],
): UseHeld<Blocks[Key][Name]> {
  const usual = BLOCKS[key][name];
  return () => {
    const block: unknown = useSettings()?.[key];
    return {
      value: usable(isRecord(block) ? block[String(name)] : undefined, usual, allowed),
      usual,
      save: (value) => changeSettings((now) => ({ [key]: { ...now[key], [name]: value } })),
    };
  };
}

/** People edit the file by hand, so it may hold anything; what makes no sense counts as not set. */
function usable<Value>(stored: unknown, usual: Value, allowed?: readonly Value[]): Value {
  const isUsable = allowed
    ? allowed.some((value) => value === stored)
    : typeof stored === typeof usual && Array.isArray(stored) === Array.isArray(usual);
  return isUsable ? (stored as Value) : usual;
}
