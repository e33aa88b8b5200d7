/*
 * Shows the kept backups by day and lets a person go back to one of them. The list and the data
 * folder come from two separate queries, so either part can appear before the other. Going back
 * takes two steps: a button marks the day as chosen, which opens a question under it, and the
 * answer either clears the choice or also asks the main process to restore that day.
 */
import { useQuery } from '@tanstack/react-query';
import { useState } from 'react';
import { type Backup, contentsInWords, dayInWords } from '../../../../shared/types/backup';
import { Confirmation } from '../../components/asks/Confirmation';
import { Button } from '../../components/basics/Button';
import { CopyLine } from '../../components/basics/CopyLine';
import { Placeholder } from '../../components/states/Placeholder';
import { mainProcess, queries } from '../../data/mainProcess';
import { attempt } from '../../overlays/toastMessages';
import { versionQuery } from '../../updates/versionQuery';
import type { Setting } from '../setting';

export const backups: Setting = {
  id: 'backups',
  name: 'Backups',
  words: 'restore go back database copy data directory',
  Entry: () => {
    // Undefined until the version query has answered; the line with the path is left out until
    // then.
    const folder = useQuery(versionQuery).data?.dataDirectory;
    // Days that were once loaded stay on screen even if a later fetch fails, as the query keeps
    // its last data.
    const kept = useQuery(queries.backups.list.queryOptions());
    return (
      <div className="setting tall">
        <div className="grow">
          Once a day, the last seven are kept
          <p>
            Sessions, backlog and everything else that Halvoran knows. Your repositories are in git's care.
          </p>
        </div>
        {folder && <CopyLine text={`${folder}/backups`} label="Copy the folder's path" />}
        {kept.data ? <BackupDays backups={kept.data} /> : <Placeholder what="The backups" query={kept} />}
      </div>
    );
  },
};

function BackupDays({ backups }: { backups: readonly Backup[] }) {
  // One day for the whole list, so at most one question is open, and choosing another day moves it
  // there. A day without `holds` gets no button and cannot be chosen.
  const [chosenDay, choose] = useState<string>();
  return (
    <ul aria-label="Backups">
      {backups.map(({ day, holds }) => (
        <li key={day}>
          <div className="row-x">
            <span className="grow">
              {dayInWords(day)}
              <p>{holds ? contentsInWords(holds) : 'This file cannot be read.'}</p>
            </span>
            {holds && day !== chosenDay && (
              <Button isSmall aria-label={`Go back to it: ${dayInWords(day)}`} onClick={() => choose(day)}>
                Go back to it
              </Button>
            )}
          </div>
          {day === chosenDay && (
            <Confirmation
              question={`Go back to ${dayInWords(day)}?`}
              confirm="Restart with it"
              keep="Stay here"
              onConfirm={() => {
                // Closes the question before the restore starts, so it cannot be confirmed twice.
                // The `day` sent below belongs to the list item, so clearing the choice does not
                // lose it.
                choose(undefined);
                void attempt(() => mainProcess.backups.restore.mutate({ day }));
              }}
              onKeep={() => choose(undefined)}
            >
              What happened since then is no longer shown. It stays in a file of its own in the data folder,
              and branches and worktrees stay as they are.
            </Confirmation>
          )}
        </li>
      ))}
    </ul>
  );
}
