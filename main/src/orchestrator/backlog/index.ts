/**
 * The ideas, epics and tasks of a project, and what may be done with them.
 *
 * Start with writeChange.ts: a change becomes a created or an updated entity, or a dependency.
 *   changes.ts           what can be asked; entityTable.ts and stages.ts are the tables behind it
 *   lineage.ts, dependencies.ts, planGate.ts, experimentSandbox.ts, remoteApply.ts   what is refused, and why
 *   deletion.ts, experimentSweep.ts   how entities leave
 *   drafts.ts            what a person's decision about a plan does to it
 *   followUps.ts, stageDeriver.ts     what a change brings about once it is stored
 *   items.ts             an entity as everybody sees it, with inFlow.ts, memberships.ts and dependencyOverlay.ts
 *   agentTools.ts        what agents are offered; taskTools.ts does it
 *
 * Only `TaskChangeRouter` beside this folder writes through it, and `backlogReadModel` reads. Modules of the
 * orchestration core import single files; the composition imports this one.
 */
export { registerBacklogTools } from './agentTools';
export type { TaskToolsDeps } from './taskTools';
