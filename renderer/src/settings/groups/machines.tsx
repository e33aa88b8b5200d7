/*
 * Provides the section for watched ports, with a button that leads to the view of running
 * machines. Typed text passes through the shared parser, and only a list that is valid and short
 * enough becomes a value.
 */
import { ArrowRight } from 'lucide-react';
import {
  DEFAULT_SYSTEM_WATCHED_PORTS,
  MAX_SYSTEM_WATCHED_PORTS,
  parseSystemWatchedPortsText,
} from '../../../../shared/types/systemWatchedPorts';
import { Button } from '../../components/basics/Button';
import { goTo } from '../../frame/journey';
import { asPorts, type Reading, written } from '../entries/written';
import { member } from '../held';
import type { SettingsSection } from '../setting';

/**
 * The default ports are spread into a new array, so the shared constant itself is not handed out
 * as the usual value.
 */
export const machines: SettingsSection = {
  title: 'Machines and processes',
  Head: () => (
    <Button look="bare" isSmall icon={ArrowRight} onClick={() => goTo({ view: 'machines' })}>
      See what runs
    </Button>
  ),
  settings: [
    written({
      id: 'systemWatchedPorts',
      name: 'Watched ports',
      about: 'Shown as in use or free. Leave it empty to watch none.',
      words: 'tcp localhost processes system',
      useHeld: member('systemWatchedPorts', [...DEFAULT_SYSTEM_WATCHED_PORTS]),
      toText: asPorts.toText,
      fromText: (text): Reading<number[]> => {
        const { ports, invalid } = parseSystemWatchedPortsText(text);
        // One bad entry refuses the whole text, so the valid ports beside it are not saved on
        // their own. The objection names each entry that failed.
        if (invalid.length > 0) {
          return { objection: `No ports: ${invalid.join(', ')}. Ports are numbers from 1 to 65,535.` };
        }
        // The limit itself is still allowed; one port more is refused, not cut off.
        return ports.length <= MAX_SYSTEM_WATCHED_PORTS
          ? { value: ports }
          : { objection: `Enter ${MAX_SYSTEM_WATCHED_PORTS} ports at most.` };
      },
    }),
  ],
};
