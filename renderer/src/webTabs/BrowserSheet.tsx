/*
 * Puts together the sheet of one web tab: address bar on top, the page with any obstacle in the
 * middle, then the console, and at the foot the marked lines and a waiting question. It holds what
 * these parts share, namely the width of the page and the text marked in the console. Until the
 * tab has an address only the bar and a hidden heading are there.
 */
import { SquareTerminal } from 'lucide-react';
import { useState } from 'react';
import { z } from 'zod';
import type { Session } from '../../../shared/types/session';
import type { WebTabSnapshot } from '../../../shared/types/webViewer';
import { AskFoot } from '../asks/AskFoot';
import { useAsks } from '../asks/useAsks';
import { Button } from '../components/basics/Button';
import { remembered } from '../data/remembered';
import { useValue } from '../data/store';
import { Sheet } from '../frame/Sheet';
import { SelectedLines } from '../terminals/SelectedLines';
import { AddressBar } from './AddressBar';
import { nameOf } from './address';
import { Obstacle } from './Obstacle';
import { PageConsole } from './PageConsole';
import { PagePicture } from './PagePicture';
import type { PageWidth } from './pageWidths';

/**
 * One value for all sheets, so closing the console in one tab closes it in the others too. It is
 * open unless the person has closed it.
 */
const consoleIsOpen = remembered('pageConsole', z.boolean(), true);

interface BrowserSheetProps {
  session: Session;
  tabId: string;
  /** Undefined until it has an address. */
  tab: WebTabSnapshot | undefined;
}

/** A web page, and above it where it comes from. */
export function BrowserSheet({ session, tabId, tab }: BrowserSheetProps) {
  const [width, setWidth] = useState<PageWidth>('full');
  // Set by the console and read by the foot, which are siblings, so it has to live here.
  const [selected, setSelected] = useState('');
  const isConsoleOpen = useValue(consoleIsOpen);
  // Only a question about the screen of this very tab belongs at its foot. If several wait, the
  // first is shown.
  const ask = useAsks().waiting.find((one) => one.isOfScreen && one.tab === tabId);
  return (
    <Sheet
      head={
        <AddressBar sessionId={session.id} tabId={tabId} tab={tab} width={width} onWidth={setWidth}>
          {tab && !isConsoleOpen && (
            <Button
              look="bare"
              isSmall
              icon={SquareTerminal}
              aria-label="Open the console"
              title="Open the console"
              onClick={() => consoleIsOpen.set(true)}
            />
          )}
        </AddressBar>
      }
      foot={
        <>
          <SelectedLines session={session} text={selected} />
          {ask && <AskFoot ask={ask} />}
        </>
      }
    >
      <h1 className="unseen">{tab ? nameOf(tab) : 'New tab'}</h1>
      <div className="page-place">
        {tab && <PagePicture tab={tab} width={width} />}
        {tab && <Obstacle tab={tab} />}
      </div>
      {tab && isConsoleOpen && (
        <PageConsole tabId={tabId} onSelect={setSelected} onClose={() => consoleIsOpen.set(false)} />
      )}
    </Sheet>
  );
}
