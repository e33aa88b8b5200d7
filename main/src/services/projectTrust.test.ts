/*
 * Checks on a migrated database which folders count as trusted: those of a project or its
 * sessions, if the stored answer is 'trusted'.
 */
import { expect, test } from 'vitest';
import { migratedDatabaseService, projectWithSession } from '../../../test/builders';
import { isInTrustedProject } from './projectTrust';

test('the rules in a folder count when the user trusts the project it belongs to', () => {
  const records = migratedDatabaseService();
  const addProject = (path: string, trust: string | null, worktree_path: string) => {
    const { project } = projectWithSession(records.getDb(), { path, session: { worktree_path } });
    records.updateProject(project.id, { permission_trust: trust });
  };
  addProject('/code/trusted', 'trusted', '/elsewhere/of-trusted');
  // This worktree lies inside the trusted project but belongs to a session of the declined one.
  // The session is looked up before any project path, so its project's answer decides.
  addProject('/code/declined', 'declined', '/code/trusted/worktrees/of-declined');
  addProject('/code/unasked', null, '/elsewhere/of-unasked');

  // The project folder itself, a folder inside it, and a session's worktree that lies somewhere
  // else.
  const trusted = ['/code/trusted', '/code/trusted/packages/a', '/elsewhere/of-trusted'];
  const others = [
    '/code/trusted-not', // a neighbour with a similar name
    '/code/trusted/worktrees/of-declined',
    '/code/declined/packages/a',
    '/code/unasked',
    '/code',
  ];
  expect([...trusted, ...others].filter((folder) => isInTrustedProject(records, folder))).toEqual(trusted);
});
