/*
 * Offers the settings for features that are still being built: a switch for outside agents, which
 * is exported as well as listed here, and a text field for the address of the cloud. The field
 * borrows its text conversion from asText, but checks the address first and gives back an
 * objection in place of a value when the address is not accepted.
 */
import { CLOUD_STAGING_ORIGIN, resolveCloudOrigin } from '../../../../shared/types/cloudOrigins';
import { OpenOutsideAgents } from '../../outsideAgents/OpenOutsideAgents';
import { toggle } from '../entries/toggle';
import { asText, type Reading, written } from '../entries/written';
import { memberOf } from '../held';
import type { SettingsGroup } from '../setting';

/** The sign-in to the cloud hangs on it, too. */
export const outsideAgentsSwitch = toggle({
  id: 'agents.enabled',
  name: 'Outside agents and other machines',
  words: 'persistent agents environments hosts',
  useHeld: memberOf('agents', 'enabled'),
});

/** What only builds for developers have. */
export const development: SettingsGroup = {
  id: 'development',
  name: 'In development',
  sections: [
    {
      title: 'Not in releases yet',
      Head: OpenOutsideAgents,
      settings: [
        outsideAgentsSwitch,
        written({
          id: 'cloud.origin',
          name: 'Cloud service',
          about: '"staging", "production" or an address.',
          useHeld: memberOf('cloud', 'origin'),
          toText: asText.toText,
          fromText: (text): Reading<string> => {
            const origin = text.trim();
            const isKnown = ['', 'staging', CLOUD_STAGING_ORIGIN].includes(origin);
            // An address that resolves to staging without being one of the known spellings counts
            // as not understood and gets the objection. Known spellings skip that test, so staging
            // itself can still be entered.
            return isKnown || resolveCloudOrigin(origin, true) !== CLOUD_STAGING_ORIGIN
              ? asText.fromText(text)
              : { objection: 'Enter https:// and a host, or http://127.0.0.1 and a port.' };
          },
        }),
      ],
    },
  ],
};
