import { useEffect, useState } from 'react';
import { askedSources, type Finding, type FindSource } from './findings';

interface FoundGroup {
  heading: string;
  findings: readonly Finding[];
}

/** What all sources find. Slow ones come in later, each in its own place. */
export function useFindings(text: string, sources: readonly FindSource[]): readonly FoundGroup[] {
  const [found, setFound] = useState<ReadonlyMap<FindSource, readonly Finding[]>>(new Map());
  useEffect(() => {
    const search = new AbortController();
    const asked = askedSources(text, sources);
    for (const source of asked.sources) {
      void findIn(source, asked.words, search.signal).then((findings) => {
        if (search.signal.aborted) return;
        setFound((before) => new Map(before).set(source, findings.slice(0, asked.limit)));
      });
    }
    return () => search.abort();
  }, [text, sources]);

  // What a source found before stays until it answers again.
  return askedSources(text, sources)
    .sources.map((source) => ({ heading: source.heading, findings: found.get(source) ?? [] }))
    .filter(({ findings }) => findings.length > 0);
}

async function findIn(source: FindSource, words: string, signal: AbortSignal): Promise<readonly Finding[]> {
  try {
    return await source.find(words, signal);
  } catch {
    return []; // one source that fails leaves the others their findings
  }
}
