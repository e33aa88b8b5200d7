import { expect, test } from 'vitest';
import { type BacklogEntityType, TaskChangeError } from '../../../../shared/types/backlog';
import { type SyncingComputer, syncingComputer } from '../../../../test/builders/syncingComputer';
import { loopbackCloud } from '../../../../test/stand-ins/cloud';
import { listTombstones, listWaiting } from './store';

const TABLES: Record<BacklogEntityType, string> = { idea: 'ideas', epic: 'epics', task: 'tasks' };
const STEPS = 60;

/** The same numbers for the same seed, so that a play can be repeated. */
function dice(seed: number): () => number {
  let state = seed * 7919;
  return () => {
    // The state stays between 0 and 2147483647, so the result is at least 0 and below 1, and
    // `pick` cannot run past the end of its list.
    state = (state * 1_103_515_245 + 12_345) % 2_147_483_648;
    return state / 2_147_483_648;
  };
}

test.each([1, 2, 3, 4, 5, 6, 7, 8])(
  'three computers that change, delete and lose answers at random end equal, with every title (play %i)',
  async (seed) => {
    const roll = dice(seed);
    // Undefined for an empty list, which is why the actions check `any` and `task` before they use
    // them.
    const pick = <Item>(items: readonly Item[]) => items[Math.floor(roll() * items.length)];
    let time = Date.now();
    const now = () => ++time;
    const cloud = await loopbackCloud({ now });
    const devices = ['ONE', 'TWO', 'TRI'].map((code) => cloud.accounts.add(code));
    const remoteId = cloud.sync.createProject(devices[0]!, 'Shop', 'host/shop').id;
    const computers = devices.map((device) => syncingComputer({ cloud, remoteId, device, now }));
    const idsOn = ({ db }: SyncingComputer, type: BacklogEntityType) =>
      db.prepare(`SELECT id FROM ${TABLES[type]}`).pluck().all() as string[];

    /** What somebody has typed, and nobody who saw it has replaced or deleted. */
    const standing = new Set<string>();
    const act = async (computer: SyncingComputer, step: number) => {
      const [ideas, epics, tasks] = (['idea', 'epic', 'task'] as const).map((type) => idsOn(computer, type));
      const all = [...ideas!, ...epics!, ...tasks!];
      const any = pick(all);
      const task = pick(tasks!);
      const title = `title ${step}`;
      const actions: Record<string, () => Promise<unknown>> = {
        async add() {
          const type = pick(['idea', 'epic', 'task', 'task'] as const)!;
          await computer.add(type, { title, ...(type === 'task' && { parentEpicId: pick(epics!) }) });
          standing.add(title);
        },
        async edit() {
          if (!any) return;
          const seen = String(computer.value(any, 'title'));
          await computer.edit(any, { fields: { title } });
          standing.delete(seen);
          standing.add(title);
        },
        async remove() {
          // Titles are read beforehand, because a removed row has none. Each id is looked up again
          // afterwards, in case the removal took others along.
          const seen = all.map((id) => [id, String(computer.value(id, 'title'))] as const);
          if (any) await computer.remove(any);
          for (const [id, old] of seen) if (!computer.value(id, 'id')) standing.delete(old);
        },
        depend: async () => task && computer.edit(task, { dependsOn: [pick(tasks!)!] }),
        move: async () =>
          task && computer.edit(task, { stageId: `stage-board-1-default-${pick([1, 6, 9])}` }),
        pass: () => computer.pass(),
        async refused() {
          cloud.fault = () => ({ status: 503 });
          await computer.pass();
        },
        async unanswered() {
          cloud.fault = ({ path }) => (path.endsWith('/push') ? 'drop-answer' : undefined);
          await computer.pass();
        },
      };
      // Eight actions and five repeats make 13 entries: edit and pass come up 3 times in 13, add
      // twice, the others once.
      const name = pick([...Object.keys(actions), 'edit', 'edit', 'add', 'pass', 'pass'])!;
      await actions[name]!().catch((error) => {
        if (!(error instanceof TaskChangeError)) throw error; // a person is refused, too
      });
      cloud.fault = null;
    };

    for (let step = 0; step < STEPS; step++) await act(pick(computers)!, step);
    // Six quiet passes in a row are two full rounds of the three computers. One push sets the
    // count back to 0, as the others have yet to see it.
    for (let quiet = 0, round = 0; quiet < 6; round++) {
      const outcome = await computers[round % 3]!.pass();
      expect(round).toBeLessThan(60);
      quiet = outcome.status === 'ok' && outcome.pushed === 0 ? quiet + 1 : 0;
    }

    for (const { db, engine } of computers) {
      expect(await engine.checksum(1)).toBe('match');
      expect([listWaiting(db, 1), listTombstones(db, 1)]).toEqual([[], []]);
    }
    const known = JSON.stringify([await computers[0]!.engine.syncedState(1), computers[0]!.conflicts()]);
    // The quotes keep `title 1` from being found inside `title 10`.
    expect([...standing].filter((title) => !known.includes(`"${title}"`))).toEqual([]);
  },
);
