import { escapeShellArg } from '../../utils/shellEscape';

/** What a user types to land a branch by hand. Lines that begin with "#" explain the next one. */
export function generateMergeCommands(mainBranch: string, branchName: string): string[] {
  return [...replaying(mainBranch), ...merging(mainBranch, branchName)];
}

export function generateSquashCommands(mainBranch: string, branchName: string): string[] {
  return [
    ...replaying(mainBranch),
    '# In worktree: Squash all commits into one',
    `git reset --soft $(git merge-base ${asWord(mainBranch)} HEAD)`,
    'git commit -m "Your commit message"',
    ...merging(mainBranch, branchName),
  ];
}

const replaying = (mainBranch: string) => [
  `# In worktree: Rebase onto ${mainBranch} to get latest changes`,
  `git rebase ${asWord(mainBranch)}`,
];

const merging = (mainBranch: string, branchName: string) => [
  `# In main repo: Switch to ${mainBranch}`,
  `git checkout ${asWord(mainBranch)}`,
  '# In main repo: Merge the worktree branch',
  `git merge --ff-only ${asWord(branchName)}`,
];

/** Branch names come with a clone, and git allows nearly everything in them: `main;rm`, or `--exec=rm`. */
function asWord(branch: string): string {
  const name = branch.startsWith('-') ? `refs/heads/${branch}` : branch;
  return /^[\w./@+=-]+$/.test(name) ? name : escapeShellArg(name);
}
