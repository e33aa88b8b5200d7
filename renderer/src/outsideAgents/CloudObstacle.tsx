import type { ConnectorAvailability } from '../../../shared/types/persistentAgents';
import { Button } from '../components/basics/Button';
import { Mark } from '../components/basics/Mark';
import { openSettings } from '../settings/sought';

/** What ends the wait, where it is the person's to do. */
const WAYS_ON: Partial<Record<ConnectorAvailability['state'], string>> = {
  signed_out: 'Sign in',
  device_revoked: 'Sign in again',
  locked: 'Unlock',
};

/** Why agents cannot be reached, and the way to what the person can do about it. */
export function CloudObstacle({ availability }: { availability: ConnectorAvailability | undefined }) {
  const way = availability && WAYS_ON[availability.state];
  return (
    <p className="way-on" role="status">
      <Mark kind="pause" label="Waiting" />
      <span className="grow">
        {availability?.message ?? 'Outside agents cannot be reached in this build.'}
      </span>
      {way && (
        <Button isSmall onClick={() => openSettings('cloud', 'cloud.signIn')}>
          {way}
        </Button>
      )}
    </p>
  );
}
