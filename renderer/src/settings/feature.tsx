/**
 * Everything that the person can set.
 *
 * Each setting is one record (setting.ts) that draws its own row; groups/ lists them by subject, and catalogue.ts
 * has all groups. Most are made by the functions in entries/ from a value that held.ts knows how to read and save.
 */
import { Settings2 } from 'lucide-react';
import type { Feature } from '../features';
import { findSettings, settingsGroups } from './catalogue';
import { CloudNews } from './cloud/CloudNews';
import { LastingLooks } from './groups/Looks';
import { SettingsStage } from './SettingsStage';
import { openSettings } from './sought';
import './settings.css';

export const feature: Feature = {
  views: [
    {
      id: 'settings',
      Stage: SettingsStage,
      door: { name: 'Settings', order: 9, keys: 'openSettings', icon: Settings2 },
    },
  ],
  finds: [
    {
      heading: 'Settings',
      stands: 'last',
      find: (words) =>
        words.length < 2
          ? []
          : findSettings(settingsGroups(false), words).map(({ group, section, setting }) => ({
              id: `setting.${setting.id}`,
              icon: Settings2,
              title: setting.name,
              about: `${group.name}: ${section.title}`,
              open: () => openSettings(group.id, setting.id),
            })),
    },
  ],
  Background: () => (
    <>
      <LastingLooks />
      <CloudNews />
    </>
  ),
};
