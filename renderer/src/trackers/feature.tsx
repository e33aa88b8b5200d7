/**
 * Connections between a project's backlog and an outside issue tracker.
 *
 *   connect/             the dialog that makes one, a step at a time
 *   ConnectionStage.tsx  one connection: what differs, what the last sync did, what goes across
 *   crossings.tsx        the switches of what goes across, for both of them; columns.tsx has the states
 *   trackerAsks.ts       what a connection asks of the person
 *   SyncedWith.tsx, IssueLinks.tsx, linkedIssues.ts   what the board and its cards show and say of them
 *   trackerSettings.tsx  where the person finds all connections of a project
 */
import { RefreshCw } from 'lucide-react';
import type { Feature } from '../features';
import { later } from '../frame/later';
import { openSettings } from '../settings/sought';
import { TrackerBackground } from './TrackerBackground';
import './trackers.css';

export const feature: Feature = {
  views: [{ id: 'tracker', Stage: later(() => import('./ConnectionStage'), 'ConnectionStage') }],
  actions: [
    {
      id: 'trackers.open',
      label: 'See issue trackers',
      icon: RefreshCw,
      run: () => openSettings('integrations', 'trackers'),
    },
  ],
  Background: TrackerBackground,
};
