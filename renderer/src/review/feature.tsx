/**
 * What a session changed, what the person says to it, and how it reaches the main branch.
 *
 *   diff/      the Diff tab: which files differ, the lines of one of them, what was read, notes for the agent
 *   landing/   what stands before the main branch, the ways there, and what stops them
 *   files/     the Files tab: everything in the session's worktree
 *   text/      files as coloured lines, read beside the page and drawn as far as one sees them
 */
import type { Feature } from '../features';
import { ChangeCounts } from './diff/ChangeCounts';
import { DiffStage } from './diff/DiffStage';
import { useForgetfulReviews } from './diff/reviews';
import { FilesStage } from './files/FilesStage';
import { findFiles } from './files/findFiles';
import { GitCommandsDialog } from './landing/GitCommandsDialog';
import { LandingAside } from './landing/LandingAside';
import { StoppedLandings } from './landing/StoppedLandings';
import './review.css';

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
