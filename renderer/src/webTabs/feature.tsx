/**
 * Web pages in tabs of a session. They run in a browser that nobody sees; the page shows their pictures and hands on
 * what the person does in them.
 *
 * Start with BrowserSheet.tsx: the address, the page and its console. PagePicture.tsx is the page itself.
 */
import { Globe } from 'lucide-react';
import type { Feature } from '../features';
import { openBlankTab } from './blankTabs';
import { useBrowserTabs } from './useBrowserTabs';
import { WebConsentAsks } from './WebConsentAsks';
import './webTabs.css';

export const feature: Feature = {
  useSessionTabs: useBrowserTabs,
  Background: WebConsentAsks,
  newSessionTabs: (session) => [
    {
      id: 'browser.newTab',
      label: 'New browser tab',
      icon: Globe,
      run: () => openBlankTab(session.id),
    },
  ],
};
