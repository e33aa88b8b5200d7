/*
 * Opens the system's file or folder dialog over the main window and answers with a single path, or
 * null when the user picks nothing.
 */
import type { LoggerLike } from '../../../shared/types/seams';
import type { Desktop, Messaging, OpenDialogOptions, ShellWindow } from '../shell';
import { answering, answerRequests, refuse } from './requests';

export interface DialogHandlerDeps {
  getMainWindow: () => ShellWindow | null;
  desktop: Pick<Desktop, 'showOpenDialog'>;
  logger: LoggerLike;
}

export function registerDialogHandlers(
  messaging: Pick<Messaging, 'handle'>,
  { getMainWindow, desktop, logger }: DialogHandlerDeps,
): void {
  const pick = (failure: string, defaults: OpenDialogOptions, options: OpenDialogOptions | undefined) =>
    answering(logger, failure, async () => {
      const window = getMainWindow();
      // The window is asked for on each request, as it may be gone by then.
      if (!window) return refuse('No main window available');
      // The caller's options win over the defaults. A properties list of its own replaces the
      // default list whole, 'openFile' or 'openDirectory' included.
      const { canceled, filePaths } = await desktop.showOpenDialog(window, { ...defaults, ...options });
      // Cancelling is a success with null, not a failure. If several paths are chosen, only the
      // first is returned.
      return { success: true as const, data: canceled ? null : (filePaths[0] ?? null) };
    });

  answerRequests(messaging, {
    'dialog:open-file': (options) =>
      pick('Failed to open file dialog', { properties: ['openFile'] }, options),
    'dialog:open-directory': (options) =>
      pick('Failed to open directory dialog', { properties: ['openDirectory'] }, options),
  });
}
