/*
 * Defines the switch for remote sync, bound to the 'enabled' member of 'remoteSync'.
 */
import { toggle } from '../entries/toggle';
import { memberOf } from '../held';

export const syncSwitch = toggle({
  id: 'remoteSync.enabled',
  name: 'Backlog on several computers',
  words: 'remote sync',
  useHeld: memberOf('remoteSync', 'enabled'),
});
