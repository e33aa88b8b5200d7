/**
 * Keeps a project's backlog and its outside issue trackers equal.
 *
 *   store/               the tables; baseline.ts reads what links and connections remember
 *   adapterTypes.ts      what a tracker's client does; capabilities.ts, what each tracker can
 *   trackerHttp.ts       requests of the clients that go over the net
 *   stateMapping, priorityMapping, categoryMapping   our words and the tracker's
 *   fieldComparison.ts   whether a field has changed, for all that ask
 *   issueTexts.ts        footers and marks in texts that travel; clientKeys.ts, the keys in them
 *
 * Backlog changes go through the backlog writer, with the tracker's name as actor.
 */
export {};
