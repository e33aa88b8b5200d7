/*
 * Describes when and how the app notifies. One main switch governs the rest: the other toggles
 * keep their own stored values, but share an obstacle that appears while the main switch is off.
 */
import { toggle } from '../entries/toggle';
import { memberOf } from '../held';
import type { SettingsGroup } from '../setting';

const useAll = memberOf('notifications', 'enabled');
/**
 * This is a hook, since it reads the main switch through useAll, and so it follows each change of
 * that switch. Undefined means that nothing stands in the way.
 */
const useObstacle = () => (useAll().value ? undefined : 'Notifications are switched off.');

/**
 * The main switch is the one toggle without useObstacle. With it, being off would be named as the
 * obstacle to turning it on.
 */
export const notifications: SettingsGroup = {
  id: 'notifications',
  name: 'Notifications',
  sections: [
    {
      title: 'Tell me when',
      about: 'Only while Halvoran is not in front.',
      settings: [
        toggle({
          id: 'notifications.notifyOnWaiting',
          name: 'Somebody needs me',
          words: 'ask approval question',
          useHeld: memberOf('notifications', 'notifyOnWaiting'),
          useObstacle,
        }),
        toggle({
          id: 'notifications.notifyOnComplete',
          name: 'Work is finished',
          useHeld: memberOf('notifications', 'notifyOnComplete'),
          useObstacle,
        }),
        toggle({
          id: 'notifications.notifyOnStatusChange',
          name: 'An agent has stopped early',
          words: 'failed error status',
          useHeld: memberOf('notifications', 'notifyOnStatusChange'),
          useObstacle,
        }),
      ],
    },
    {
      title: 'How',
      isBeside: true,
      settings: [
        toggle({
          id: 'notifications.enabled',
          name: 'Show notifications',
          words: 'desktop',
          useHeld: useAll,
        }),
        toggle({
          id: 'notifications.playSound',
          name: 'With a sound',
          useHeld: memberOf('notifications', 'playSound'),
          useObstacle,
        }),
      ],
    },
  ],
};
