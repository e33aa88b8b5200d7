import { changeSettings } from '../data/changeSettings';
import { requests } from '../data/requests';
import { attempt } from '../overlays/toastMessages';

/** A demonstration has a database of its own, so the program starts anew for it. */
const startAgain = (demoMode: true | undefined) =>
  attempt(async () => {
    await changeSettings(() => ({ demoMode }));
    await requests.app.relaunch();
  });

export const enterDemo = (): void => void startAgain(true);
export const leaveDemo = (): void => void startAgain(undefined);
