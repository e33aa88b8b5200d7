/**
 * The desktop: one window on an installed Chromium, and what the operating system offers around it.
 *
 * No other folder talks to the browser. Start with shell.ts, which puts the parts together:
 *   app        the running application: one instance per data directory, quit, relaunch
 *   window     the window's size, state and title
 *   page       what a window shows: its frames, navigation and console, and messages to it
 *   webPage    somebody else's page, which runs in a browser of its own and shows itself in pictures
 *   messaging  requests and messages from the page, with their true sender
 *   desktop    dialogs, menus, the clipboard, the user's browser
 *   secrets    texts encrypted with a key from the keychain
 *   net        requests through the system's proxy and certificates
 *   program    facts about the program that need no running shell
 *
 * The page's end of the messaging is bridgePort.ts; the bridge script imports it directly.
 * Imported by the entry and the composition files. Others take the interfaces as types.
 */
export type { AppEvents, BeforeQuitEvent, ChildProcessGone, ShellApp } from './app';
export type { Desktop, MenuItem, MessageBoxOptions, OpenDialogAnswer, OpenDialogOptions } from './desktop';
export type { Download } from './downloads';
export type { EventSource } from './events';
export type { MessageEvent, MessageGuard, MessageListener, Messaging } from './messaging';
export type { FetchOptions, Net } from './net';
export type { ConsoleMessage, FrameNavigation, ShellDocument, ShellFrame, ShellPage } from './page';
export type { ProcessMetric } from './processMetrics';
export { isPackaged, resourcesPath, runAsScriptEnvironment } from './program';
export type { SecretStore } from './secrets';
export { createShell, type Shell, type ShellOptions } from './shell';
export type { RequestStep, WebPage, WebPageEvents } from './webPage';
export type { Rectangle, ShellWindow, WindowEvents } from './window';
