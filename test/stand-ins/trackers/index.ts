/**
 * The services of issue trackers, played on this computer. Each speaks its own protocol over the same issues, and
 * takes nothing that the real service would refuse.
 *
 *   model.ts    the issues, and what a colleague does to them
 *   server.ts   listens, counts, and lets things go wrong on request
 *   linear.ts   one file for each tracker
 *   start.ts    for a person who wants to try the program against them
 */
import { onTestFinished } from 'vitest';
import { ScriptedTrackers } from './server';

export type { Container, Issue, TrackerModel } from './model';
export type { ScriptedTrackers } from './server';

/** Gone with the test. */
export async function scriptedTrackers(): Promise<ScriptedTrackers> {
  const trackers = new ScriptedTrackers();
  await trackers.listen();
  onTestFinished(() => trackers.close());
  return trackers;
}
