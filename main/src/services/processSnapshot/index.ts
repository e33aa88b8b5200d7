/**
 * Every process of this machine that the program answers for, and whose it is.
 *
 * Start with systemSnapshotProvider.ts, which puts it together:
 *   processSnapshotService   the process table, joined with what our managers have started
 *   classify                 the rules by which a process is ours, a leftover, somebody else's or none of these
 *   instanceRecords          which runs of the program on this data directory have crashed
 *   siblingInstances         other instances on this machine, and the worktrees in which they keep work
 *
 * Imported by the composition and by reaping/. Listings and markers are read by utils/processes/.
 */
export { selectSweepSet } from './classify';
export { ProcessSnapshotService } from './processSnapshotService';
export { createSiblingInstances } from './siblingInstances';
export { createSystemSnapshotProvider } from './systemSnapshotProvider';
