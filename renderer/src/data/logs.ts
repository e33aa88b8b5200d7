/**
 * Brings the two logs together: what nobody catches in the page stands in the program's log file, and in a
 * development run the console here also shows what the main process prints.
 */
export function connectLogs(): void {
  const { log, onMainLog } = window.desktopApi.console;
  const report = (thrown: unknown) => {
    const text = thrown instanceof Error ? (thrown.stack ?? thrown.message) : String(thrown);
    void log({ level: 'error', args: [text], source: 'page' });
  };
  window.addEventListener('error', ({ error, message }) => report(error ?? message));
  window.addEventListener('unhandledrejection', ({ reason }) => report(reason));
  // The mark keeps these lines from being written down as the page's own.
  onMainLog((level, message) => console[level]('[Main Process]', message));
}
