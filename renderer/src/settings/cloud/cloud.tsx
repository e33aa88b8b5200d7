/*
 * Lays out the cloud group of the settings: its sections, their order and the component that fills
 * each. Conflicts and the news appear just when their useIsShown hook says so. The components get
 * no data from here; they read it through the hooks of cloudData.
 */
import type { Setting, SettingsGroup } from '../setting';
import { Computers, ManageComputers } from './Computers';
import { Conflicts, useHasConflicts } from './Conflicts';
import { SignIn, SignOut } from './SignIn';
import { SyncedProjects } from './SyncedProjects';
import { SyncNews, useHasSynced } from './SyncNews';
import { syncSwitch } from './syncSwitch';
import './cloud.css';

/**
 * Makes the settings of a section that one component fills: the id 'news' becomes 'cloud.news'. It
 * returns an array, so that it can stand alone or be spread beside another setting. Without words
 * the key is left out, not set to undefined.
 */
const whole = (id: string, name: string, Entry: Setting['Entry'], words?: string): Setting[] => [
  { id: `cloud.${id}`, name, Entry, ...(words && { words }) },
];

/** The sign-in of this computer, and what it is used for. */
export const cloud: SettingsGroup = {
  id: 'cloud',
  name: 'Cloud account',
  sections: [
    {
      title: 'Changed on two computers',
      about: 'One text stands, the other is kept until you choose.',
      useIsShown: useHasConflicts,
      settings: whole('conflicts', 'Changed on two computers', Conflicts),
    },
    {
      title: 'Projects',
      about: 'Ideas, epics and tasks. Code stays in git.',
      settings: [...whole('projects', 'Projects on all computers', SyncedProjects, 'sync'), syncSwitch],
    },
    {
      title: 'What happened',
      useIsShown: useHasSynced,
      settings: whole('news', 'What the sync did', SyncNews),
    },
    {
      title: 'This computer',
      isBeside: true,
      Head: SignOut,
      settings: whole('signIn', 'Sign in', SignIn, 'account login'),
    },
    {
      title: 'Your computers',
      isBeside: true,
      Head: ManageComputers,
      settings: whole('computers', 'Your computers', Computers, 'devices'),
    },
  ],
};
