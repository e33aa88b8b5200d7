/**
 * All that this computer remembers of the sync between computers. Every statement that writes to one of its tables
 * stands here; triggers of the database add the deletions.
 *
 *   projectRows    the device, and how far each project is
 *   entityRows     what was agreed on per idea, epic and task, deletions to tell, and changes on their way out
 *   conflictRows   what was changed on two computers at once
 *   claimRows      which computer runs a tracker connection
 */
export * from './claimRows';
export * from './conflictRows';
export * from './entityRows';
export * from './projectRows';
