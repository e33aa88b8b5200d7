/** What the page hears while the program looks for a newer version of itself. */
export type UpdaterEvent =
  | { kind: 'checking' }
  | { kind: 'available'; version: string; releaseDate: string; releaseNotes?: string }
  | { kind: 'not-available'; version: string }
  | { kind: 'download-progress'; percent: number; transferred: number; total: number; bytesPerSecond: number }
  | { kind: 'downloaded'; version: string }
  | { kind: 'error'; message: string };

export interface UpdateCheck {
  /** False where programs cannot update themselves, which says nothing about newer versions. */
  supported: boolean;
  currentVersion: string;
  updateAvailable: boolean;
  latestVersion?: string;
  /** Once it waits to be installed. */
  downloadedVersion?: string;
}
