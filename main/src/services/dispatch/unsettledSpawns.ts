import type { CliSpawnOptions } from '../panels/cli/AbstractCliManager';
import type { LaneManager } from './laneTable';

export interface UnsettledSpawn {
  spawnKey: string;
  panelId: string;
  runId: string;
  manager: LaneManager;
}

/**
 * The spawns whose promise is still open. The lanes of a run share its panel id and may run on different managers,
 * so only this tells which manager has to stop which of them.
 */
export class UnsettledSpawns {
  private readonly spawns = new Set<UnsettledSpawn>();

  /** Returns the function that takes the spawn out again. */
  add({ panelId, spawnKey = panelId, runId = panelId }: CliSpawnOptions, manager: LaneManager): () => void {
    const spawn = { spawnKey, panelId, runId, manager };
    this.spawns.add(spawn);
    return () => this.spawns.delete(spawn);
  }

  ofKey(spawnKey: string): UnsettledSpawn | undefined {
    return [...this.spawns].findLast((spawn) => spawn.spawnKey === spawnKey);
  }

  ofRun(runId: string): UnsettledSpawn[] {
    return [...this.spawns].filter((spawn) => spawn.runId === runId);
  }

  clear(): void {
    this.spawns.clear();
  }
}
