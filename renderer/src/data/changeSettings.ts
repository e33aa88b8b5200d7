import type { AppConfig } from '../../../shared/types/config';
import type { RunTypeDefaultChange } from '../../../shared/types/sessionDefaults';
import { mainProcess, queries } from './mainProcess';
import { queryClient } from './queryClient';

const settingsQuery = queries.config.get.queryOptions();

/**
 * Saves at once. The page shows the new value without waiting; when it is refused, the old one returns and the
 * reason is thrown. Blocks are replaced as a whole, so `change` gets the settings as they are.
 */
export async function changeSettings(change: (now: AppConfig) => Partial<AppConfig>): Promise<void> {
  await queryClient.ensureQueryData(settingsQuery);
  await queryClient.cancelQueries(settingsQuery); // its answer may be older than this change
  const { queryKey } = settingsQuery;
  const now = queryClient.getQueryData(queryKey);
  if (!now) throw new Error('The settings could not be read.');
  const changes = change(now);
  queryClient.setQueryData(queryKey, { ...now, ...changes });
  try {
    await mainProcess.config.update.mutate(changes);
  } finally {
    void queryClient.invalidateQueries(settingsQuery);
  }
}

/** The launch defaults of one kind of run. Null takes a choice back. */
export async function changeLaunchDefaults(
  runTypeKey: string,
  value: Extract<RunTypeDefaultChange, { kind: 'merge' }>['value'],
): Promise<void> {
  const op = { kind: 'merge', value } as const;
  await mainProcess.config.applyRunTypeDefault.mutate({ key: runTypeKey, op });
  await queryClient.invalidateQueries(settingsQuery);
}
