/*
 * Shows the running version and leads through an update: look for one, download it, restart with
 * it. Two sources are combined, the answer to a check made here and the news that the updater
 * publishes by itself. From them follow the one button that is offered and the sentence beside it,
 * which updateInWords chooses.
 */
import { useQuery } from '@tanstack/react-query';
import { useState } from 'react';
import type { UpdateCheck } from '../../../../shared/types/updater';
import { Button } from '../../components/basics/Button';
import { Placeholder } from '../../components/states/Placeholder';
import { requests } from '../../data/requests';
import { useValue } from '../../data/store';
import { attempt } from '../../overlays/toastMessages';
import { updateNews } from '../../updates/updateNews';
import { versionQuery } from '../../updates/versionQuery';
import type { Setting, SettingsGroup } from '../setting';
import { backups } from './backups';

const version: Setting = {
  id: 'updates',
  name: 'Updates',
  words: 'version new release download install',
  Entry: () => {
    const running = useQuery(versionQuery);
    const news = useValue(updateNews);
    const [found, setFound] = useState<UpdateCheck>();
    const [isAsking, setAsking] = useState(false);
    if (!running.data) return <Placeholder what="The version" query={running} />;
    const { updates } = requests;
    const check = async () => {
      setAsking(true);
      // If the check fails, setFound is not reached, so the answer of an earlier check stays in
      // place.
      await attempt(async () => setFound(await updates.check()));
      setAsking(false);
    };
    // News of a finished download comes first; otherwise a check may report a version that was
    // downloaded before. Either one is enough to offer the restart.
    const ready = news?.kind === 'downloaded' ? news.version : found?.downloadedVersion;
    // A downloaded version is no longer offered for download. This keeps the three buttons
    // exclusive: restart, then download, then look.
    const isOffered = found?.updateAvailable && !ready;
    return (
      <div className="setting">
        <div className="grow">
          Halvoran {running.data.version}
          {running.data.hostSession && `, from the session “${running.data.hostSession}”`}
          <p role="status">{updateInWords(found, news, ready, isAsking)}</p>
        </div>
        {ready ? (
          <Button look="main" onClick={() => attempt(() => updates.install())}>
            Restart with {ready}
          </Button>
        ) : isOffered ? (
          <Button
            disabledBecause={news?.kind === 'download-progress' ? 'It is being downloaded.' : undefined}
            onClick={() => attempt(() => updates.download())}
          >
            Download {found?.latestVersion}
          </Button>
        ) : (
          <Button disabledBecause={isAsking ? 'It is looking.' : undefined} onClick={() => check()}>
            Look for a new version
          </Button>
        )}
      </div>
    );
  },
};

/**
 * The order of the tests is the order of importance, and the first that holds gives the sentence.
 * A version that is ready therefore hides progress, errors and a running check.
 */
function updateInWords(
  found: UpdateCheck | undefined,
  news: ReturnType<typeof updateNews.get>,
  ready: string | undefined,
  isAsking: boolean,
): string {
  if (ready) return `${ready} is here. Your sessions go on where they were.`;
  if (isAsking) return 'Looking for a new version.';
  // The percentage is rounded for display, so 41.6 reads as 42%.
  if (news?.kind === 'download-progress') return `${Math.round(news.percent)}% of the new version are here.`;
  if (news?.kind === 'error') return news.message;
  if (!found) return '';
  // This must come before the last line, which would otherwise call a copy that cannot update
  // itself the newest version.
  if (!found.supported) return 'This copy cannot update itself. Get new versions where you got this one.';
  return found.updateAvailable ? `${found.latestVersion} can be downloaded.` : 'This is the newest version.';
}

export const updates: SettingsGroup = {
  id: 'updates',
  name: 'Updates and backups',
  sections: [
    { title: 'Updates', settings: [version] },
    { title: 'Backups', settings: [backups] },
  ],
};
