/** What a demonstration shows besides the program itself: that it is one, what to try, and the way out. */
import { useQuery } from '@tanstack/react-query';
import { Play } from 'lucide-react';
import { useEffect } from 'react';
import { z } from 'zod';
import { Button } from '../components/basics/Button';
import { remembered } from '../data/remembered';
import type { Feature } from '../features';
import { journey } from '../frame/journey';
import { later } from '../frame/later';
import { versionQuery } from '../updates/versionQuery';
import { leaveDemo } from './enterDemo';
import './demo.css';

const useIsDemo = () => useQuery(versionQuery).data?.isDemo;

/** Whether the page was last open on the sample project, whose places mean nothing elsewhere. */
const wasDemo = remembered('wasDemo', z.boolean(), false);

/** Kept for as long as the window is open, and so for one run of the program. */
const HAS_BEGUN = 'demoHasBegun';

export const feature: Feature = {
  views: [{ id: 'demo', Stage: later(() => import('./DemoGuide'), 'DemoGuide') }],
  Meters: () =>
    useIsDemo() ? (
      <div className="demo-note">
        <Play aria-hidden />
        <span className="grow">This is the demo. Agents are scripted, and nothing is sent.</span>
        <Button isSmall onClick={leaveDemo}>
          Leave
        </Button>
      </div>
    ) : null,
  Background: () => {
    const isDemo = useIsDemo();
    useEffect(() => {
      if (isDemo === undefined) return;
      // Each demonstration begins anew, but a page that only loads again goes on where it was.
      const begins = isDemo ? !sessionStorage.getItem(HAS_BEGUN) : wasDemo.get();
      if (begins) journey.set({ before: [], current: isDemo ? { view: 'demo' } : undefined });
      if (isDemo) sessionStorage.setItem(HAS_BEGUN, 'yes');
      wasDemo.set(isDemo);
    }, [isDemo]);
    return null;
  },
};
