import { Value } from '../data/store';
import { goTo } from '../frame/journey';

/** The setting that the person has looked up, until it stands before them. */
export const soughtSetting = new Value<string | undefined>(undefined);

export function openSettings(groupId: string, settingId?: string): void {
  soughtSetting.set(settingId);
  goTo({ view: 'settings', tab: groupId });
}
