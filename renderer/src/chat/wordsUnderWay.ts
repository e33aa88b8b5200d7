import { z } from 'zod';
import { remembered } from '../data/remembered';
import { putMessageBack } from './useAttachments';

const schema = z.array(z.object({ id: z.string(), draftKey: z.string(), words: z.string() }));
const underWay = remembered('wordsUnderWay', schema, []);

// The last page has ended before they were sent.
for (const { draftKey, words } of underWay.get()) putMessageBack(draftKey, words);
underWay.set([]);

/**
 * For words that can only be sent after something else has been done. If the page ends before `work` calls `onSend`,
 * they are back in their draft.
 */
export async function keepUntilSent<Result>(
  draftKey: string,
  words: string,
  work: (onSend: () => void) => Promise<Result>,
): Promise<Result> {
  const id = crypto.randomUUID();
  const letGo = () => underWay.update((all) => all.filter((one) => one.id !== id));
  underWay.update((all) => [...all, { id, draftKey, words }]);
  try {
    return await work(letGo);
  } finally {
    letGo();
  }
}
