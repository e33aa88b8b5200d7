/**
 * The supervisor of a run that we lead: it answers people, gives advice at gates, and acts once a person agrees.
 *
 * Start with monitorSession.ts, its conversation with people and with the run.
 *   triageConsults.ts       what it is asked about a failed step; laneConsults.ts: about a failed lane
 *   gateConsults.ts         the same where a person decides; reviewLoopConsults.ts: about a design and its review
 *   chatActions.ts          what it can do, and how that is agreed on; chatPrompts.ts asks it
 *   historyDigests.ts       what it is told of the run; historyReader.ts reads it
 *   monitorQueries.ts       how it thinks
 *   monitorRegistry.ts      finds it; monitorRehydration.ts makes it anew after a restart
 *
 * Imported by the composition, each module by its own path.
 */
export {};
