import { isExternallyOpenable } from '../ipc/frameNavigationGuard';
import type { MenuItem } from '../shell';

/** What lies under the pointer in a browser tab. Both are empty where there is nothing. */
interface UnderPointer {
  linkURL: string;
  selectionText: string;
}

interface TabDeeds {
  copy: (text: string) => void;
  openOutside: (url: string) => void;
  reload: () => void;
  openPageOutside: () => void;
}

/** The menu of a page in a browser tab, and what each of its items does. */
export function webTabMenu({ linkURL, selectionText }: UnderPointer, deeds: TabDeeds) {
  const items: (MenuItem & { run: () => void })[] = [];
  if (selectionText) items.push({ id: 'copy', label: 'Copy', run: () => deeds.copy(selectionText) });
  if (linkURL) {
    items.push(
      { id: 'copyLink', label: 'Copy link address', run: () => deeds.copy(linkURL) },
      {
        id: 'openLink',
        label: 'Open link in browser',
        run: () => isExternallyOpenable(linkURL) && deeds.openOutside(linkURL),
      },
    );
  }
  const ofPage = [
    { id: 'reload', label: 'Reload', run: deeds.reload },
    { id: 'openPage', label: 'Open page in browser', run: deeds.openPageOutside },
  ];
  const entries = [...items, ...(items.length > 0 ? (['separator'] as const) : []), ...ofPage];
  const perform = (id: string | null) => [...items, ...ofPage].find((item) => item.id === id)?.run();
  return { entries: entries.map(withoutDeed), perform };
}

const withoutDeed = (entry: MenuItem | 'separator'): MenuItem | 'separator' =>
  entry === 'separator' ? entry : { id: entry.id, label: entry.label };
