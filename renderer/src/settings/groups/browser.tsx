/*
 * Lists the switches for browser tabs and for what agents may do in them. They form a chain: the
 * other switches need the tabs, and clicking needs watching too. The hooks for tabs and watching
 * are shared, so a row and the obstacles that depend on it read the same value.
 */
import { toggle } from '../entries/toggle';
import { memberOf } from '../held';
import type { SettingsGroup } from '../setting';

const useTabs = memberOf('webViewer', 'enabled');
const useWatching = memberOf('webViewer', 'agentObserve');

/**
 * Disables a switch without changing its stored value, so the earlier choice is back when the tabs
 * are.
 */
const useNeedsTabs = () => (useTabs().value ? undefined : 'Browser tabs are switched off.');

export const browser: SettingsGroup = {
  id: 'browser',
  name: 'Browser tabs',
  sections: [
    {
      title: 'Pages beside the chat',
      settings: [
        toggle({ id: 'webViewer.enabled', name: 'Browser tabs', words: 'web viewer', useHeld: useTabs }),
        toggle({
          id: 'webViewer.persistLogin',
          name: 'Stay signed in to pages',
          about: 'Also after Halvoran was closed.',
          words: 'login cookies',
          useHeld: memberOf('webViewer', 'persistLogin'),
          useObstacle: useNeedsTabs,
        }),
      ],
    },
    {
      title: 'What agents may do there',
      about: 'An agent still asks before it touches a tab of yours.',
      isBeside: true,
      settings: [
        toggle({
          id: 'webViewer.agentObserve',
          name: 'Watch pages',
          words: 'observe read',
          useHeld: useWatching,
          useObstacle: useNeedsTabs,
        }),
        toggle({
          id: 'webViewer.agentDrive',
          name: 'Click and type',
          words: 'drive control',
          useHeld: memberOf('webViewer', 'agentDrive'),
          useObstacle: () => {
            // Both hooks run before either answer is used. Called behind the `??` below, the
            // second would be skipped while the tabs are off, and React needs the same hooks in
            // each render.
            const [obstacle, watching] = [useNeedsTabs(), useWatching()];
            return obstacle ?? (watching.value ? undefined : 'It would have to watch the page first.');
          },
        }),
      ],
    },
  ],
};
