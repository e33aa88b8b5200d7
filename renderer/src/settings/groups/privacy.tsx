/*
 * Holds the two consents for what the app may send about itself, and a way to report a problem.
 * Both toggles get their hook from consent, which reads one field of the stored telemetry settings
 * and writes it back together with the others. The report entry stores nothing and only opens its
 * dialog.
 */
import type { TelemetrySettings } from '../../../../shared/types/config';
import { openBugReport } from '../../bugReport/openBugReport';
import { Button } from '../../components/basics/Button';
import { changeSettings } from '../../data/changeSettings';
import { useSettings } from '../../data/useSettings';
import { toggle } from '../entries/toggle';
import type { UseHeld } from '../held';
import type { SettingsGroup } from '../setting';

/** What counts while nothing is stored depends on the build, so none is shown as the usual one. */
const consent =
  (name: Exclude<keyof TelemetrySettings, 'installId'>): UseHeld<boolean> =>
  () => {
    // Only a stored true counts as consent. While settings are not loaded, or telemetry or this
    // field is missing, the toggle shows off.
    const value = useSettings()?.telemetry?.[name] === true;
    // Since usual repeats the current value, the two never differ, whichever way the toggle
    // stands. Saving without a value stores false, so consent is given only by an explicit true.
    // The new object is built from the settings that changeSettings passes in, not from those last
    // rendered, so switching one consent keeps the other as it is stored then.
    return {
      value,
      usual: value,
      // Replaced as a whole: without its id, the installation would get a new one.
      save: (isOn = false) => changeSettings((now) => ({ telemetry: { ...now.telemetry, [name]: isOn } })),
    };
  };

export const privacy: SettingsGroup = {
  id: 'privacy',
  name: 'Privacy and reports',
  sections: [
    {
      title: 'What Halvoran may send about itself',
      about:
        'It is about the program, not about your code or your conversations. A change counts from the next start.',
      settings: [
        toggle({
          id: 'telemetry.errorReportingEnabled',
          name: 'Errors',
          about:
            'What went wrong inside Halvoran and where, its version and your system. Secrets and the name of your home folder are taken out before.',
          words: 'telemetry crash sentry consent',
          useHeld: consent('errorReportingEnabled'),
        }),
        toggle({
          id: 'telemetry.usageMetricsEnabled',
          name: 'Counts of use',
          about:
            'How often something is done, such as landing a change, with version, system and language. Nothing says who you are.',
          words: 'telemetry analytics statistics consent',
          useHeld: consent('usageMetricsEnabled'),
        }),
      ],
    },
    {
      title: 'Something went wrong?',
      isBeside: true,
      settings: [
        {
          id: 'bugReport',
          name: 'Report a problem',
          words: 'bug feedback help',
          // There is no value to hold here, so the entry draws its own row in place of using
          // toggle or written.
          Entry: () => (
            <div className="setting">
              <p className="grow">You see everything that travels with your words before it is sent.</p>
              <Button onClick={openBugReport}>Report a problem</Button>
            </div>
          ),
        },
      ],
    },
  ],
};
