import {
  type RunTypeDefaultChange,
  type RunTypeDefaults,
  runTypeDefault,
} from '../../../../shared/types/sessionDefaults';
import { isRecord } from '../../../../shared/utils/isRecord';
import { withoutAbsent } from '../../../../shared/utils/withoutAbsent';

/**
 * The map after the change, or undefined when nothing is left in it. Works on entries, because a key such as
 * "__proto__" is no ordinary one on an object.
 */
export function changeRunTypeDefault(
  map: RunTypeDefaults | undefined,
  key: string,
  { kind, value }: RunTypeDefaultChange,
): RunTypeDefaults | undefined {
  const changed = new Map(isRecord(map) ? Object.entries(map) : []);
  const start = kind === 'merge' ? runTypeDefault(map, key) : undefined;
  const members = Object.entries({ ...start, ...withoutAbsent(value ?? {}) }).filter(
    ([, chosen]) => chosen !== null,
  );
  if (members.length > 0) changed.set(key, Object.fromEntries(members));
  else changed.delete(key);
  return changed.size > 0 ? Object.fromEntries(changed) : undefined;
}
