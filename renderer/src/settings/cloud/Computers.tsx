/*
 * Lists the computers of the account and offers a button to manage them. The list waits for a
 * signed-in account, because its query needs that account's device code. From then on it draws
 * nothing without data, a retry when the cloud's answer is not ok, and otherwise one row for each
 * device. Nothing is changed from here: managing is left to the devices page, which the main
 * process opens.
 */
import { ExternalLink, Monitor } from 'lucide-react';
import type { CloudDeviceSummary } from '../../../../shared/types/cloudAccount';
import { Ago } from '../../components/basics/Ago';
import { Button } from '../../components/basics/Button';
import { classes } from '../../components/classes';
import { mainProcess } from '../../data/mainProcess';
import { attempt } from '../../overlays/toastMessages';
import { useAccount, useComputers } from './cloudData';

/** All computers of the account. */
export function Computers() {
  const account = useAccount();
  if (account?.display !== 'signed_in' || !account.account) {
    return <p className="dim">Shown once you are signed in.</p>;
  }
  return <List deviceCode={account.account.deviceCode} />;
}

function List({ deviceCode }: { deviceCode: string }) {
  const { data, refetch } = useComputers(deviceCode);
  // Data is undefined until a first answer is there. An answer with ok false is a different case
  // and gets the retry below.
  if (!data) return null;
  if (!data.ok) {
    return (
      <p className="dim">
        The cloud could not be asked.{' '}
        <Button look="bare" isSmall onClick={() => refetch()}>
          Ask again
        </Button>
      </p>
    );
  }
  return (
    <>
      {data.devices.map((device) => (
        <Computer key={device.code} {...device} />
      ))}
      <p className="dim">Compare the letters when a computer appears that you do not know.</p>
    </>
  );
}

/**
 * The states are tried in order, so a device with both revokedAt and lastSeenAt reads as signed
 * out, not as seen.
 */
function Computer({ name, code, current, revokedAt, lastSeenAt }: CloudDeviceSummary) {
  return (
    <div className={classes('computer', revokedAt !== null && 'off')}>
      <Monitor aria-hidden />
      <div className="grow">
        <b>{name}</b>
        <p className="dim">
          {current ? (
            'this one'
          ) : revokedAt ? (
            'signed out'
          ) : lastSeenAt ? (
            <>
              seen <Ago then={Date.parse(lastSeenAt)} />
            </>
          ) : (
            'not seen yet'
          )}
          , {code}
        </p>
      </div>
    </div>
  );
}

/**
 * In any other state, or without an account status, this is false, which React draws as nothing.
 */
export const ManageComputers = () =>
  useAccount()?.display === 'signed_in' && (
    <Button
      look="bare"
      isSmall
      icon={ExternalLink}
      onClick={() => attempt(() => mainProcess.cloud.openDevicesPage.mutate())}
    >
      Manage
    </Button>
  );
