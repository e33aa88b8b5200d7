/**
 * The desktop: one window on an installed Chromium, and what the operating system offers around it.
 *
 * No other folder talks to the browser. Each interface has a module of its own:
 *   app        the running application: ready, quit, one instance per data directory
 *   window     the window's size, state and title
 *   page       what a window shows: its frames, navigation and console, and messages to it
 *   messaging  requests and messages from the page, with their true sender
 *   desktop    dialogs, menus, the clipboard, the user's browser
 *   secrets    texts encrypted with a key from the keychain
 *   net        requests through the system's proxy and certificates
 *   program    facts about the program that need no running shell
 *
 * Imported by the entry and the composition files. Others take the interfaces as types.
 */
export type { AppEvents, BeforeQuitEvent, ChildProcessGone, ProcessMetric, ShellApp } from './app';
export type { Desktop, MenuItem, MessageBoxOptions, OpenDialogAnswer, OpenDialogOptions } from './desktop';
export type { EventSource } from './events';
export type { MessageEvent, MessageGuard, Messaging } from './messaging';
export type { FetchOptions, Net } from './net';
export type { ConsoleMessage, FrameNavigation, ShellFrame, ShellPage } from './page';
export { isPackaged, resourcesPath, runAsScriptEnvironment } from './program';
export type { SecretStore } from './secrets';
export type { Rectangle, ShellWindow, WindowEvents } from './window';
