/**
 * What `AppUpdater` needs for a new version of the program.
 *
 * Start with updateFeed.ts: what is offered, and how it is fetched.
 *   shellHttpExecutor.ts   fetches on the desktop's network; `ProcessHttpExecutor` beside this folder on our own
 *   updateInstaller.ts     puts the new version in the place of the running one
 */
export { ShellHttpExecutor } from './shellHttpExecutor';
export {
  downloadUpdate,
  hasUpdateFeed,
  type OfferedUpdate,
  readOffer,
} from './updateFeed';
export { type InstallCommand, installCommand } from './updateInstaller';
