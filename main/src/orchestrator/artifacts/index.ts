/**
 * What workflow runs leave for people to read, look at and keep. `ArtifactRouter`, beside this folder, is the only
 * writer; `artifactSnapshots` keeps copies in the project, and `autoMintArtifacts` makes the documents that follow
 * from a run's ideas.
 *
 *   artifactChanges.ts     what can be asked for, and what a report changes
 *   artifactTable.ts       the table behind it
 *   currentPrototype.ts    which prototype counts where several could
 *   screenshotsPayload.ts  how the pictures of several verifications come together
 *   ideaDocuments.ts       each document that shows the ideas of a run
 *   agentTools.ts          how agents report what they have made
 *
 * Modules of the orchestration core import single files; the composition imports this one.
 */
export { registerArtifactTool } from './agentTools';
