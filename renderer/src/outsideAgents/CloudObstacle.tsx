import type { ConnectorAvailability } from '../../../shared/types/persistentAgents';
import { Button } from '../components/basics/Button';
import { Mark } from '../components/basics/Mark';
import { mainProcess } from '../data/mainProcess';
import { attempt } from '../overlays/toastMessages';

const WAYS_ON: Partial<
  Record<ConnectorAvailability['state'], { label: string; take: () => Promise<unknown> }>
> = {
  signed_out: { label: 'Sign in', take: () => mainProcess.cloud.signIn.mutate() },
  device_revoked: { label: 'Sign in again', take: () => mainProcess.cloud.signIn.mutate() },
  locked: { label: 'Unlock', take: () => mainProcess.cloud.unlock.mutate({ explicitRetry: true }) },
};

/** Why agents cannot be reached, and what the person can do about it. */
export function CloudObstacle({ availability }: { availability: ConnectorAvailability | undefined }) {
  const way = availability && WAYS_ON[availability.state];
  return (
    <p className="way-on" role="status">
      <Mark kind="pause" label="Waiting" />
      <span className="grow">
        {availability?.message ?? 'Outside agents cannot be reached in this build.'}
      </span>
      {way && (
        <Button isSmall onClick={() => void attempt(way.take)}>
          {way.label}
        </Button>
      )}
    </p>
  );
}
