import type { ComponentType, ReactNode } from 'react';

/** One thing that the person can set. Pages and the search draw the same record. */
export interface Setting {
  id: string;
  name: string;
  /** What it does, in a sentence. */
  about?: string;
  /** Other words that people look for. */
  words?: string;
  /** Draws the whole row. */
  Entry: ComponentType;
}

export interface SettingsSection {
  title: string;
  settings: readonly Setting[];
  /** At the right of the title. */
  Head?: ComponentType;
  /** Below the title, in place of a sentence with each setting. */
  about?: string;
  /** For what mostly does not exist. */
  useIsShown?: () => boolean;
  /** Stands in the narrow column. */
  isBeside?: boolean;
}

export interface SettingsGroup {
  /** The `tab` of its place. */
  id: string;
  name: string;
  /** Stands in place of the settings while there is nothing that they could be about. */
  useMissing?: () => ReactNode;
  sections: readonly SettingsSection[];
}

/** What a row needs to know of the setting it draws. */
export type SettingText = Pick<Setting, 'id' | 'name' | 'about' | 'words'>;
