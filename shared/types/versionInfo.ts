export interface VersionInfo {
  version: string;
  platform: string;
  arch: string;
  /** Only while the program runs from its sources. */
  buildVariant?: 'dev';
}
