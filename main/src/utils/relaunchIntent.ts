/**
 * The user's wish that the program starts anew after this quit. The desktop cannot take a relaunch back, so the
 * wish is kept here until the process really ends.
 */
let isWanted = false;

export function requestRelaunchOnQuit(): void {
  isWanted = true;
}

/** The quit was called off; the next one leaves the program closed. */
export function cancelRelaunchOnQuit(): void {
  isWanted = false;
}

/** Call it right before the process ends. */
export function armRelaunchIfRequested(relaunch: () => void): void {
  if (!isWanted) return;
  isWanted = false;
  relaunch();
}
