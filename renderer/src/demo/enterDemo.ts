import { openEnvelope } from '../data/answers';
import { changeSettings } from '../data/changeSettings';
import { attempt } from '../overlays/toastMessages';

/** A demonstration has a database of its own, so the program starts anew for it. */
const startAgain = (demoMode: true | undefined) =>
  attempt(async () => {
    await changeSettings(() => ({ demoMode }));
    openEnvelope(await window.desktopApi.app.relaunch());
  });

export const enterDemo = (): void => void startAgain(true);
export const leaveDemo = (): void => void startAgain(undefined);
