/**
 * The real program for tests: the built main process on a data directory of its own, with the browser's page,
 * the RPC tree and its output at hand.
 *
 *   startApp()    a program for one test, gone with it
 *   sharedApp()   one program for all tests of a file
 *
 * When a test fails, a picture of the window, the log and the page's console stay in dist/failures/.
 */
export { sharedApp, startApp } from './lifetimes';
export type { AppOptions, RunningApp } from './runningApp';
