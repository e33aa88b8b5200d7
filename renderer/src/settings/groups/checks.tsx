/*
 * Lists the settings for checking and grading what agents have built. Nearly all of them are
 * members of `visualVerify`; the grading of code is a setting of its own at the top level. Typed
 * rows pair a held value with a converter spread into them, which turns the value into text and
 * reads the text back, or objects to it. Times pass through `asMinutes`, since they are stored in
 * milliseconds but typed in minutes.
 */
import { MOBILE_DRIVE_ENGINES } from '../../../../shared/types/config';
import { VERIFICATION_TYPES } from '../../../../shared/types/visualVerification';
import { choice, choicesOf } from '../entries/choice';
import { toggle } from '../entries/toggle';
import { asNumber, asPorts, asText, type Reading, written } from '../entries/written';
import { member, memberOf } from '../held';
import type { SettingsGroup } from '../setting';

const MINUTE_MS = 60_000;
/**
 * The longest time that can be typed: 24 × 60 = 1,440 minutes, one day.
 */
const DAY_MINUTES = 24 * 60;
/**
 * Does the checking for `asMinutes`, in minutes, so that an objection names the unit that was
 * typed. It takes 1 and 1,440 themselves, while 1.5 or 1441 is answered with "Enter a whole number
 * from 1 to 1,440."
 */
const minutes = asNumber(1, DAY_MINUTES);

/** Kept in milliseconds, written in minutes. */
const asMinutes = {
  // Rounds to whole minutes, because `fromText` takes no fractions: 90,000 ms is shown as 2.
  // Showing it changes nothing; the stored value stays at 90,000 until someone types in the field.
  toText: (milliseconds: number) => String(Math.round(milliseconds / MINUTE_MS)),
  // Checks first and converts after, so "10" is read as 10 and becomes 600,000 ms, while "0" is
  // refused before any conversion.
  fromText: (text: string): Reading<number> => {
    const reading = minutes.fromText(text);
    // Objections and an emptied field go through as they are. An empty field reads as undefined,
    // which has to reach `save` in that form; multiplied, it would become NaN.
    if ('objection' in reading || reading.value === undefined) return reading;
    return { value: reading.value * MINUTE_MS };
  },
};

/**
 * Rows with a `width` get a field of that many characters, enough for a short number; those
 * without one, such as ports and device, take all the room. The ports are split at commas and
 * spaces and lose their duplicates, so "3000, 5173 3000" is saved as 3000 and 5173. An emptied
 * text, number or list of ports is saved as undefined, not as an empty value or zero.
 */
export const checks: SettingsGroup = {
  id: 'checks',
  name: 'Checks and graders',
  sections: [
    {
      title: 'Looking at what was built',
      about: 'An agent opens the result of a run as a person would, and says whether it does what was asked.',
      settings: [
        toggle({
          id: 'visualVerify.enabled',
          name: 'Look at the results of runs',
          words: 'visual verification browser',
          useHeld: memberOf('visualVerify', 'enabled'),
        }),
        choice({
          id: 'visualVerify.defaultType',
          name: 'What it looks at',
          words: 'verification type',
          useHeld: memberOf('visualVerify', 'defaultType', VERIFICATION_TYPES),
          useChoices: choicesOf({
            'static-render-snapshot': ['A page as it appears', 'Nothing is clicked.'],
            'interactive-web-behavior': ['A page in use', 'It clicks and types.'],
            'responsive-multi-viewport': ['A page at several widths', 'From telephone to wide screen.'],
            'native-desktop': 'A desktop program',
            'mobile-flow': 'A telephone app',
          }),
        }),
        written({
          id: 'visualVerify.devServerPorts',
          name: 'Ports for development servers',
          about: 'Each needs the port after it as well.',
          useHeld: memberOf('visualVerify', 'devServerPorts'),
          ...asPorts,
        }),
        written({
          id: 'visualVerify.agentSlots',
          name: 'Agents that look at once',
          width: 9,
          useHeld: memberOf('visualVerify', 'agentSlots'),
          ...asNumber(1, 16),
        }),
        written({
          id: 'visualVerify.queuedAgeCeilingMs',
          name: 'Give up a check that waits for longer than this many minutes',
          width: 9,
          useHeld: memberOf('visualVerify', 'queuedAgeCeilingMs'),
          ...asMinutes,
        }),
        written({
          id: 'visualVerify.exploreDeadlineFloorMs',
          name: 'Least time for a check that finds its own way, in minutes',
          width: 9,
          useHeld: memberOf('visualVerify', 'exploreDeadlineFloorMs'),
          ...asMinutes,
        }),
      ],
    },
    {
      title: 'Reading what was written',
      isBeside: true,
      settings: [
        toggle({
          id: 'codeReviewEvalEnabled',
          name: 'Grade the code of finished runs',
          words: 'review evaluation jury',
          useHeld: member('codeReviewEvalEnabled', true),
        }),
      ],
    },
    {
      title: 'How a project is started',
      isBeside: true,
      settings: [
        toggle({
          id: 'visualVerify.autoBootstrapRunbook',
          name: 'Find out by itself',
          about: 'An agent writes down how the project is built and served.',
          words: 'runbook bootstrap',
          useHeld: memberOf('visualVerify', 'autoBootstrapRunbook'),
        }),
        toggle({
          id: 'visualVerify.requireProvenRunbook',
          name: 'Only look once that is proven',
          words: 'runbook',
          useHeld: memberOf('visualVerify', 'requireProvenRunbook'),
        }),
      ],
    },
    {
      title: 'Telephone apps',
      isBeside: true,
      settings: [
        written({
          id: 'visualVerify.mobileSimSlots',
          name: 'Simulators at once',
          width: 9,
          useHeld: memberOf('visualVerify', 'mobileSimSlots'),
          ...asNumber(1, 4),
        }),
        written({
          id: 'visualVerify.mobileSimDeviceType',
          name: 'Device',
          about: 'Such as iPhone 16 Pro. Empty leaves it to the simulator.',
          useHeld: memberOf('visualVerify', 'mobileSimDeviceType'),
          ...asText,
        }),
        written({
          id: 'visualVerify.mobileSimRuntime',
          name: 'System',
          about: 'Such as iOS 26.0. Empty leaves it to the simulator.',
          useHeld: memberOf('visualVerify', 'mobileSimRuntime'),
          ...asText,
        }),
        choice({
          id: 'visualVerify.mobileDriveEngine',
          name: 'Driven by',
          useHeld: memberOf('visualVerify', 'mobileDriveEngine', MOBILE_DRIVE_ENGINES),
          useChoices: choicesOf({
            auto: 'What is there',
            xcode: 'Xcode',
            maestro: 'Maestro',
            none: 'Nothing',
          }),
        }),
        written({
          id: 'visualVerify.mobileDeadlineFloorMs',
          name: 'Least time for a check, in minutes',
          width: 9,
          useHeld: memberOf('visualVerify', 'mobileDeadlineFloorMs'),
          ...asMinutes,
        }),
      ],
    },
  ],
};
