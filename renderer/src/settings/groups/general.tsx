/*
 * Describes the settings that hold for the whole app: looks, the text every agent is told, session
 * summaries and idle review, and how agents are driven. It is mostly data: each entry pairs its
 * wording with a hook that reads and saves one stored value. The exception is the permission
 * toggle, whose hook translates between a stored mode and a yes or no.
 */
import { DEFAULT_PERMISSION_MODE } from '../../../../shared/types/permissionMode';
import { toggle } from '../entries/toggle';
import { asNumber, asText, written } from '../entries/written';
import { type Held, member, memberOf } from '../held';
import type { SettingsGroup } from '../setting';
import { looks } from './Looks';

const useStoredMode = member('defaultPermissionMode', DEFAULT_PERMISSION_MODE);

/**
 * Narrows the stored mode to what a toggle can show: 'ignore' reads as off and every other mode as
 * on. A stored 'approve' therefore shows as on.
 */
function useAsksInNewProjects(): Held<boolean> {
  const { value, save } = useStoredMode();
  return {
    value: value !== 'ignore',
    usual: true,
    // Saving without a value means going back to the usual, so it stores 'approve', just as
    // save(true) does. Only an explicit false stores 'ignore'.
    save: (asks = true) => save(asks ? 'approve' : 'ignore'),
  };
}

/**
 * Spreading asText or asNumber into an entry supplies the conversion between the held value and
 * the typed text. The idle threshold is in minutes and is given the range 1 to 1440, so the upper
 * end is one day, 24 times 60.
 */
export const general: SettingsGroup = {
  id: 'general',
  name: 'General',
  sections: [
    { title: 'Looks', settings: [looks] },
    {
      title: 'What every agent is told',
      settings: [
        written({
          id: 'systemPromptAppend',
          name: 'In all projects',
          about: 'Comes before what a project says.',
          words: 'system prompt instructions',
          isLong: true,
          useHeld: member('systemPromptAppend', ''),
          ...asText,
        }),
      ],
    },
    {
      title: 'Sessions',
      isBeside: true,
      settings: [
        toggle({
          id: 'sessionSummaryEnabled',
          name: 'Sum up what a session did',
          words: 'summary catch up',
          useHeld: member('sessionSummaryEnabled', true),
        }),
        toggle({
          id: 'idleSessionReview.enabled',
          name: 'Point out sessions that wait for nothing',
          words: 'idle review',
          useHeld: memberOf('idleSessionReview', 'enabled'),
        }),
        written({
          id: 'idleSessionReview.thresholdMinutes',
          name: 'After how many minutes',
          words: 'idle threshold',
          width: 9,
          useHeld: memberOf('idleSessionReview', 'thresholdMinutes'),
          ...asNumber(1, 1440),
        }),
      ],
    },
    {
      title: 'How agents are driven',
      isBeside: true,
      settings: [
        toggle({
          id: 'defaultPermissionMode',
          name: 'Agents ask in new projects',
          about: 'Each project can decide for itself afterwards.',
          words: 'permission approve ignore',
          useHeld: useAsksInNewProjects,
        }),
        toggle({
          id: 'interactivePtyOnly',
          name: 'Claude in its terminal only',
          about: 'Chats and workflows that need more than a terminal then do not start.',
          words: 'pty substrate',
          useHeld: member('interactivePtyOnly', false),
        }),
        toggle({
          id: 'veskMode',
          name: "Vesk mode: the agent Pi, and OMP's fleet",
          about: 'Offers Pi as one more agent, and lets you give orders to several OMP agents at once.',
          useHeld: member('veskMode', false),
        }),
        toggle({
          id: 'verbose',
          name: 'Write detailed logs',
          words: 'verbose debug',
          useHeld: member('verbose', false),
        }),
      ],
    },
  ],
};
