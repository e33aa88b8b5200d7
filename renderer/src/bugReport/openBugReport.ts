import { Value } from '../data/store';
import { journey } from '../frame/journey';

/** The session or run that the open report is about; null for none, undefined while there is no report. */
export const reportedPlace = new Value<string | null | undefined>(undefined);

export const openBugReport = (): void => reportedPlace.set(journey.get().current?.item ?? null);
