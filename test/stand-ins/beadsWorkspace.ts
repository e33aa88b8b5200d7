import { execFileSync } from 'node:child_process';
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type BdExec, defaultBdExec } from '../../main/src/services/trackerSync/beadsTool';
import { temporaryFolder } from '../builders';

/** The folder that makes the scripted `bd` the one on a PATH. */
export const STAND_INS = import.meta.dirname;
/** The scripted one, unless somebody names a real one. */
export const BD = process.env.HALVORAN_TEST_BD ?? join(STAND_INS, 'bd');

/** For clients whose PATH isn't ours to choose. */
export const bdExec: BdExec = (tool, ...call) => defaultBdExec(tool === 'bd' ? BD : tool, ...call);

export interface Switches {
  version?: string;
  schemaVersion?: number;
  slowMs?: number;
  isEndless?: boolean;
}

/** A folder with a beads workspace, and somebody who works in it. */
export class BeadsWorkspace {
  constructor(
    readonly path = temporaryFolder(),
    readonly prefix = 'fer',
  ) {
    if (!existsSync(join(path, '.beads'))) this.init();
  }

  /** Another database in the same folder. */
  replace(): void {
    rmSync(join(this.path, '.beads'), { recursive: true });
    this.init();
  }

  /** Answers the new issue's id. */
  file(title: string, ...options: string[]): string {
    return this.run('create', ...options, '--json', '--', title).id;
  }

  edit(id: string, ...options: string[]): void {
    this.run('update', id, ...options, '--json');
  }

  delete(id: string): void {
    this.run('delete', id, '--force', '--json');
  }

  /** As `bd` shows it. */
  issue(id: string): Record<string, unknown> {
    return this.run('show', id, '--json')[0];
  }

  /** Every issue gets another id. Only for the scripted `bd`. */
  rename(prefix: string): void {
    const file = join(this.path, '.beads/workspace.json');
    writeFileSync(file, readFileSync(file, 'utf8').replaceAll(`"${this.prefix}`, `"${prefix}`));
  }

  /** Only the scripted `bd` has them. */
  become(switches: Switches): void {
    const file = join(this.path, '.beads/workspace.json');
    writeFileSync(file, JSON.stringify({ ...JSON.parse(readFileSync(file, 'utf8')), switches }));
  }

  private init(): void {
    execFileSync(BD, ['init', '--stealth', '--prefix', this.prefix], { cwd: this.path });
  }

  private run(...args: string[]) {
    const env = { ...process.env, BD_JSON_ENVELOPE: '1' };
    const said = execFileSync(BD, ['-C', this.path, '--dolt-auto-commit', 'on', ...args], { env });
    return JSON.parse(said.toString()).data;
  }
}
