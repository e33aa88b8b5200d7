/*
 * Holds the settings groups in order and searches them. SettingsStage takes its list from
 * settingsGroups and hands the same list to findSettings, so a search finds only what the list at
 * the side offers.
 */
import { matching } from '../overlays/palette/findings';
import { cloud } from './cloud/cloud';
import { assistant } from './groups/assistant';
import { browser } from './groups/browser';
import { checks } from './groups/checks';
import { development } from './groups/development';
import { general } from './groups/general';
import { integrations } from './groups/integrations';
import { notifications } from './groups/notifications';
import { privacy } from './groups/privacy';
import { project } from './groups/project';
import { updates } from './groups/updates';
import { workflows } from './groups/workflows';
import type { Setting, SettingsGroup, SettingsSection } from './setting';
import { shortcuts } from './shortcuts/shortcuts';

/**
 * This order is the one shown, and the first group is what opens when a place names none.
 */
const GROUPS: readonly SettingsGroup[] = [
  integrations,
  general,
  project,
  workflows,
  checks,
  assistant,
  browser,
  notifications,
  shortcuts,
  privacy,
  updates,
];

/**
 * A dev build gets a new array from each call, though the groups in it stay the same objects.
 */
export const settingsGroups = (isDevBuild: boolean): readonly SettingsGroup[] =>
  isDevBuild ? [...GROUPS, cloud, development] : GROUPS;

interface FoundSetting {
  group: SettingsGroup;
  section: SettingsSection;
  setting: Setting;
}

/** Settings by what they are called, what they do, and where they stand. */
export function findSettings(groups: readonly SettingsGroup[], words: string): FoundSetting[] {
  const all = groups.flatMap((group) =>
    group.sections.flatMap((section) => section.settings.map((setting) => ({ group, section, setting }))),
  );
  // Joining turns an undefined part into an empty string, so a setting without one can still be
  // matched by the rest.
  return matching(all, words, ({ group, section, setting }) =>
    [setting.name, setting.about, setting.words, section.title, group.name].join(' '),
  );
}
