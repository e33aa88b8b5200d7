import { execFile } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { temporaryFolder } from './temporaryFolder';

const run = promisify(execFile);

export interface GitProject {
  path: string;
  /** Runs git in the project (or in `cwd`) and answers what it printed, without the last line break. */
  git(args: string[], cwd?: string): Promise<string>;
  write(file: string, text: string, cwd?: string): void;
  /** Stages everything and commits it; answers the new commit's id. */
  commit(message: string, cwd?: string): Promise<string>;
  branches(): Promise<string[]>;
}

/** A repository on the branch "main" with one commit, and with a bare `origin` when asked for. */
export async function gitProject(options: { origin?: boolean } = {}): Promise<GitProject> {
  const folder = temporaryFolder('halvoran-project-');
  const path = join(folder, 'project');
  mkdirSync(path);

  const project: GitProject = {
    path,
    async git(args, cwd = path) {
      const { stdout } = await run('git', args, { cwd, maxBuffer: 100 << 20 });
      return stdout.replace(/\n$/, '');
    },
    write(file, text, cwd = path) {
      mkdirSync(dirname(join(cwd, file)), { recursive: true });
      writeFileSync(join(cwd, file), text);
    },
    async commit(message, cwd = path) {
      await project.git(['add', '--all'], cwd);
      await project.git(['commit', '--quiet', '--message', message], cwd);
      return project.git(['rev-parse', 'HEAD'], cwd);
    },
    async branches() {
      return (await project.git(['branch', '--no-column', '--format=%(refname:short)'])).split('\n');
    },
  };

  await project.git(['init', '--quiet', '--initial-branch=main']);
  project.write('README.md', '# Sample\n');
  await project.commit('First commit');
  if (options.origin) {
    const origin = join(folder, 'origin.git');
    await project.git(['clone', '--quiet', '--bare', path, origin]);
    await project.git(['remote', 'add', 'origin', origin]);
    await project.git(['fetch', '--quiet', 'origin']);
    await project.git(['branch', '--quiet', '--set-upstream-to=origin/main', 'main']);
  }
  return project;
}
