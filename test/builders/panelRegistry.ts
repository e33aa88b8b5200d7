/*
 * Joins a panel manager to a fresh migrated database, an event bus and a list that records pushes
 * in the order sent.
 */
import type { PushToPage } from '../../main/src/pushToPage';
import { PanelEventBus } from '../../main/src/services/panelEventBus';
import { PanelManager } from '../../main/src/services/panelManager';
import { migratedDatabaseService } from './migratedDatabase';
import { recordingLogger } from './recordingLogger';

/** The panels of a database of its own, and all that the page was sent. */
export function panelRegistry() {
  const db = migratedDatabaseService();
  const logger = recordingLogger();
  const bus = new PanelEventBus(logger);
  const pushes: [channel: string, value: unknown][] = [];
  // Keeps only the first value after the channel; further ones are dropped.
  const pushToPage: PushToPage = (channel, ...values) => void pushes.push([channel, values[0]]);
  // A new manager over the same database and bus, so only what was stored outlives the old one.
  const restart = () => new PanelManager({ db, bus, pushToPage, logger });
  return { db, logger, bus, pushes, pushToPage, panelManager: restart(), restart };
}
