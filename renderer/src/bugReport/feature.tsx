/** What a person writes when something went wrong, with everything that travels along before their eyes. */
import { Bug } from 'lucide-react';
import type { Feature } from '../features';
import { BugReportDialog } from './BugReportDialog';
import { openBugReport } from './openBugReport';
import './bugReport.css';

export const feature: Feature = {
  actions: [{ id: 'bugReport.open', label: 'Report a problem', icon: Bug, run: openBugReport }],
  Background: BugReportDialog,
};
