/**
 * The workflows of every project, their variants, and every definition that ever ran.
 *
 * Start with workflows.ts, the rows themselves.
 *   builtIns.ts          brings the rows of the built-in workflows in line with what ships
 *   definitions.ts       definitions of the user's own, and the two dials of the built-in ones
 *   variants.ts          other ways to run a workflow, drawn at random or picked
 *   baselineRotation.ts  how often the workflow itself is drawn among them
 *   rotationStore.ts     what this folder tells the experiments that compare them
 *   workflowRuns.ts      runs as they are created and read
 *
 * Only `WorkflowRegistry` writes through it. RPC routers tell its refusals apart by words in their messages.
 */
export * from './baselineRotation';
export * from './builtIns';
export * from './definitions';
export * from './rotationStore';
export * from './variants';
export * from './workflowRuns';
export * from './workflows';
