/**
 * The user's wish that the program starts anew after this quit. The desktop cannot take a relaunch back, so the
 * wish is kept here until the process really ends.
 */
let wanted: { furtherArguments: readonly string[] } | undefined;

/** `furtherArguments` are for the next start alone. */
export function requestRelaunchOnQuit(furtherArguments: readonly string[] = []): void {
  wanted = { furtherArguments };
}

/** The quit was called off; the next one leaves the program closed. */
export function cancelRelaunchOnQuit(): void {
  wanted = undefined;
}

/** Call it right before the process ends. */
export function armRelaunchIfRequested(relaunch: (furtherArguments: readonly string[]) => void): void {
  if (!wanted) return;
  const { furtherArguments } = wanted;
  wanted = undefined;
  relaunch(furtherArguments);
}
