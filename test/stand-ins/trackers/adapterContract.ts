/*
 * Holds any tracker adapter to the same behaviour, whatever service is behind it. Each entry of
 * the contract becomes one test with its key as the title, and connect is called afresh for each.
 * The checks act through the adapter, and through the colleague where a change has to come from
 * somebody else. The adapter's capabilities decide which of two behaviours is expected, or whether
 * a check applies at all.
 */
import { randomUUID } from 'node:crypto';
import { describe, expect, test } from 'vitest';
import type { TrackerAdapter, TrackerIssue } from '../../../main/src/services/trackerSync/adapterTypes';
import {
  TrackerApiError,
  TrackerAuthError,
  TrackerRevisionMismatchError,
} from '../../../main/src/services/trackerSync/errors';
import { normalizeDescription } from '../../../main/src/services/trackerSync/issueTexts';
import type { TrackerSelection } from '../../../shared/types/trackerSync';

/** A client with an empty source in its tracker, and somebody who works in that tracker. */
export interface AdapterUnderTest {
  adapter: TrackerAdapter;
  /**
   * Has to be empty at the start, because several checks compare the complete listing with what
   * they filed themselves.
   */
  selection: TrackerSelection;
  colleague: {
    /** Answers the external id. */
    file(title: string): Promise<string>;
    rename(externalId: string, title: string): Promise<void>;
    delete(externalId: string): Promise<void>;
  };
  /** What becomes of a text in a tracker that writes Markdown in a way of its own. */
  storedAs?: (text: string) => string;
  /** The same client with a key that is not accepted; none where there are no keys. */
  strangersAdapter?: TrackerAdapter;
}

/**
 * Mixes a line break inside a paragraph, a list, emphasis, a heading and a code block. What comes
 * back is normalized before the comparison, but this text is not, so it has to be in normalized
 * form already.
 */
const TEXT = 'First paragraph,\nin two lines.\n\n- one\n- *two*\n\n# A heading\n\n```\ncode\n```\n\nThe end.';

/** What the sync relies on, whatever the tracker. */
export function adapterContract(name: string, connect: () => Promise<AdapterUnderTest>): void {
  const contract: Record<string, (given: AdapterUnderTest) => Promise<void>> = {
    async 'names its workspace, its sources and their states'({ adapter, selection }) {
      const identity = await adapter.validateCredentials();
      expect(Object.values(identity).every(Boolean)).toBe(true);
      // Asking twice has to give the same identity.
      expect(await adapter.validateCredentials()).toEqual(identity);

      const groups = (await adapter.listGroups()).sections.flatMap((section) => section.groups);
      expect(new Set(groups.map(({ id }) => id)).size).toBe(groups.length);
      // The listed selection may carry more fields than the one under test, but has to agree in
      // all that the latter has.
      expect(groups.map((group) => group.selection)).toContainEqual(expect.objectContaining(selection));
      expect((await adapter.listNarrows(selection.containerId))[0]).toMatchObject({ id: 'all', kind: 'all' });
      const states = (await adapter.listStates(selection)).map(({ group }) => group);
      // Further groups are allowed. The completed one is needed again below, where an issue is
      // moved to it.
      expect(states).toEqual(expect.arrayContaining(['started', 'completed']));
      const { categories } = await adapter.listFieldOptions();
      // Categories have to be null exactly when the adapter cannot write them; an empty list would
      // claim that it can.
      expect(categories !== null).toBe(adapter.capabilities.contentWrite.category);
    },

    async 'files an issue that can be found again by its key'({ adapter, selection, storedAs = String }) {
      const key = randomUUID();
      const { priorities } = await adapter.listFieldOptions();
      const draft = { title: 'Ship it', description: TEXT, priority: priorities[1] };
      const created = await adapter.createIssue(selection, draft, key);
      expect(created).toMatchObject({ title: 'Ship it', priority: priorities[1], parentExternalId: null });
      expect(normalizeDescription(created.description)).toBe(storedAs(TEXT));
      expect(await adapter.listIssues(selection)).toEqual([withoutToken(created)]);

      // With idempotent creation the key itself works as the id of the issue. Otherwise the issue
      // has an id of its own and is searched for by the key, which then has to come back as
      // recoveryClientKey.
      const found = adapter.capabilities.idempotentCreate
        ? await adapter.getIssue(key)
        : await adapter.findIssueByClientKey?.(everywhere(selection), key);
      expect(found?.externalId).toBe(created.externalId);
      expect(found?.recoveryClientKey).toBe(adapter.capabilities.idempotentCreate ? null : key);
      // A key that was never used has to give null, not some other issue.
      if (adapter.findIssueByClientKey)
        expect(await adapter.findIssueByClientKey(everywhere(selection), randomUUID())).toBeNull();
    },

    async 'files a sub-issue below its parent, or not at all'({ adapter, selection, colleague }) {
      const parent = await colleague.file('Parent');
      const draft = { title: 'Child', description: null };
      const child = await adapter.createSubIssue(parent, draft, randomUUID());
      expect(child).toMatchObject({ title: 'Child', description: null, parentExternalId: parent });
      await colleague.delete(parent);
      // Not awaited here, so that the next line can check the rejection.
      const orphan = adapter.createSubIssue(parent, draft, randomUUID());
      await expect(orphan).rejects.toBeInstanceOf(TrackerApiError);
      // The refused sub-issue has left nothing behind, and the first child has outlived its
      // parent.
      expect(await adapter.listIssueIds(selection)).toEqual([child.externalId]);
    },

    async 'changes what it is given, and nothing else'({ adapter, selection }) {
      const draft = { title: 'Old', description: 'Kept' };
      const { externalId } = await adapter.createIssue(selection, draft, randomUUID());
      // Read again before each update, since the update before it may have made the earlier token
      // stale.
      const token = async () => (await adapter.getIssue(externalId))?.concurrencyToken;
      const renamed = await adapter.updateIssueContent(externalId, { title: 'New' }, await token());
      // An adapter may answer an update with nothing; then the read at the end is the only check.
      if (renamed) expect(renamed).toMatchObject({ title: 'New', description: 'Kept' });
      // Null empties the description, whereas leaving it out, as in the update before, has to keep
      // it.
      await adapter.updateIssueContent(externalId, { description: null }, await token());
      const finished = (await adapter.listStates(selection)).find(({ group }) => group === 'completed')!;
      await adapter.updateIssueState(externalId, finished.id, await token());
      expect(await adapter.getIssue(externalId)).toMatchObject({
        title: 'New',
        description: null,
        stateId: finished.id,
      });
    },

    async 'lists what has changed since a moment, that moment included'({ adapter, selection, colleague }) {
      const [first, second] = [await colleague.file('First'), await colleague.file('Second')];
      await colleague.rename(first, 'First again');
      const { updatedAt } = (await adapter.getIssue(first))!;
      // Asks from the exact moment of the last change, so an adapter that looks only for later
      // ones misses the issue. "Second" may share that moment, which is why the check does not
      // demand a list of one.
      const changed = await adapter.listIssues(selection, new Date(updatedAt).toISOString());
      expect(changed.map(({ title }) => title)).toContain('First again');
      // Sorted on both sides, as the order of the ids is not part of the contract.
      expect((await adapter.listIssueIds(selection)).sort()).toEqual([first, second].sort());
    },

    async 'tells a deleted issue from a failure'({ adapter, colleague }) {
      const id = await colleague.file('Short-lived');
      await colleague.delete(id);
      expect(await adapter.getIssue(id)).toBeNull();
      // An adapter that cannot archive has to say so with an error. For the others, archiving an
      // issue that is already gone has to succeed.
      if (adapter.capabilities.archive === 'none')
        await expect(adapter.archiveIssue(id)).rejects.toBeInstanceOf(TrackerApiError);
      else await adapter.archiveIssue(id);
    },

    async 'keeps what a colleague wrote meanwhile'({ adapter, colleague }) {
      if (!adapter.capabilities.guardedUpdates) return;
      const id = await colleague.file('Read by us');
      // This token is from before the colleague's change, so the update that uses it has to be
      // refused and the colleague's title has to stay.
      const { concurrencyToken } = (await adapter.getIssue(id))!;
      await colleague.rename(id, 'Renamed by them');
      const overwriting = adapter.updateIssueContent(id, { title: 'Ours' }, concurrencyToken);
      await expect(overwriting).rejects.toBeInstanceOf(TrackerRevisionMismatchError);
      expect((await adapter.getIssue(id))?.title).toBe('Renamed by them');
    },

    async 'says when it is the key that is wrong'({ strangersAdapter }) {
      if (!strangersAdapter) return;
      await expect(strangersAdapter.validateCredentials()).rejects.toBeInstanceOf(TrackerAuthError);
    },
  };

  describe(`the client of ${name}`, () => {
    // connect runs inside the test, so a failure to connect counts against that test alone.
    test.each(Object.keys(contract))('%s', async (title) => contract[title]!(await connect()));
  });
}

/** Listings carry no token: it is only good right after a read. */
function withoutToken({ concurrencyToken, ...issue }: TrackerIssue) {
  // The token is taken out before the comparison; with it, a listing that has none could not
  // match.
  return expect.objectContaining(issue);
}

function everywhere({ containerId, narrowKind }: TrackerSelection) {
  return { containerId, narrowKind, parentExternalId: null };
}
