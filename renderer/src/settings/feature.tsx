/**
 * Everything that the person can set.
 *
 * Each setting is one record (setting.ts) that draws its own row; groups/ lists them by subject, and catalogue.ts
 * has all groups. Most are made by the functions in entries/ from a value that held.ts knows how to read and save.
 */
import { Settings2 } from 'lucide-react';
import type { Feature } from '../features';
import { later } from '../frame/later';
import { CloudNews } from './cloud/CloudNews';
import { LastingLooks } from './groups/Looks';
import { openSettings } from './sought';
import './settings.css';

export const feature: Feature = {
  views: [
    {
      id: 'settings',
      Stage: later(() => import('./SettingsStage'), 'SettingsStage'),
      door: { name: 'Settings', order: 9, keys: 'openSettings', icon: Settings2 },
    },
  ],
  finds: [
    {
      heading: 'Settings',
      stands: 'last',
      find: async (words) => {
        if (words.length < 2) return [];
        const { findSettings, settingsGroups } = await import('./catalogue');
        return findSettings(settingsGroups(false), words).map(({ group, section, setting }) => ({
          id: `setting.${setting.id}`,
          icon: Settings2,
          title: setting.name,
          about: `${group.name}: ${section.title}`,
          open: () => openSettings(group.id, setting.id),
        }));
      },
    },
  ],
  Background: () => (
    <>
      <LastingLooks />
      <CloudNews />
    </>
  ),
};
