import { useState } from 'react';
import type { Session } from '../../../shared/types/session';
import type { WebTabSnapshot } from '../../../shared/types/webViewer';
import { Sheet } from '../frame/Sheet';
import { AddressBar } from './AddressBar';
import { Obstacle } from './Obstacle';
import { PagePicture } from './PagePicture';
import type { PageWidth } from './pageWidths';

interface BrowserSheetProps {
  session: Session;
  tabId: string;
  /** Undefined until it has an address. */
  tab: WebTabSnapshot | undefined;
}

/** A web page, and above it where it comes from. */
export function BrowserSheet({ session, tabId, tab }: BrowserSheetProps) {
  const [width, setWidth] = useState<PageWidth>('full');
  return (
    <Sheet
      head={<AddressBar sessionId={session.id} tabId={tabId} tab={tab} width={width} onWidth={setWidth} />}
    >
      <div className="page-place">
        {tab && <PagePicture tab={tab} width={width} />}
        {tab && <Obstacle tab={tab} />}
      </div>
    </Sheet>
  );
}
