/**
 * What a session changed, what the person says to it, and how it reaches the main branch.
 *
 *   diff/      the Diff tab: which files differ, the lines of one of them, what was read, notes for the agent
 *   landing/   what stands before the main branch, the ways there, and what stops them
 *   files/     the Files tab: everything in the session's worktree
 *   text/      files as coloured lines, read beside the page and drawn as far as one sees them
 */
import type { Feature } from '../features';
import { later } from '../frame/later';
import { ChangeCounts } from './diff/ChangeCounts';
import { useForgetfulReviews } from './diff/reviews';
import { findFiles } from './files/findFiles';
import { GitCommandsDialog } from './landing/GitCommandsDialog';
import { StoppedLandings } from './landing/StoppedLandings';
import './review.css';

const LandingAside = later(() => import('./landing/LandingAside'), 'LandingAside');
const FilesStage = later(() => import('./files/FilesStage'), 'FilesStage');
const DiffStage = later(() => import('./diff/DiffStage'), 'DiffStage');

export const feature: Feature = {
  useSessionTabs: (session) => [
    {
      id: 'diff',
      name: 'Diff',
      note: <ChangeCounts session={session} />,
      sheet: <DiffStage session={session} />,
      aside: <LandingAside session={session} />,
    },
    { id: 'files', name: 'Files', sheet: <FilesStage session={session} /> },
  ],
  finds: [{ heading: 'Files in this session', sign: '@', find: findFiles }],
  Background: () => {
    useForgetfulReviews();
    return (
      <>
        <StoppedLandings />
        <GitCommandsDialog />
      </>
    );
  },
};
