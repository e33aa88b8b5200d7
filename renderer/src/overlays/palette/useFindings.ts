import { useEffect, useState } from 'react';
import { askedSources, type Finding, type FindSource, matching } from './findings';

interface FoundGroup {
  heading: string;
  findings: readonly Finding[];
  /** Those that Enter may take. */
  fitting: readonly Finding[];
}

interface Answer {
  text: string;
  findings: readonly Finding[];
}

/** What all sources find. Slow ones come in later, each in its own place. */
export function useFindings(text: string, sources: readonly FindSource[]): readonly FoundGroup[] {
  const [found, setFound] = useState<ReadonlyMap<FindSource, Answer>>(new Map());
  useEffect(() => {
    const search = new AbortController();
    const asked = askedSources(text, sources);
    for (const source of asked.sources) {
      void findIn(source, asked.words, search.signal).then((findings) => {
        if (search.signal.aborted) return;
        setFound((before) => new Map(before).set(source, { text, findings: findings.slice(0, asked.limit) }));
      });
    }
    return () => search.abort();
  }, [text, sources]);

  // What a source found before stays until it answers again, but may have nothing to do with what is typed now.
  const asked = askedSources(text, sources);
  return asked.sources.flatMap((source) => {
    const answer = found.get(source);
    if (!answer || answer.findings.length === 0) return [];
    const { findings } = answer;
    const fitting = answer.text === text ? findings : matching(findings, asked.words, ({ title }) => title);
    return [{ heading: source.heading, findings, fitting }];
  });
}

async function findIn(source: FindSource, words: string, signal: AbortSignal): Promise<readonly Finding[]> {
  try {
    return await source.find(words, signal);
  } catch {
    return []; // one source that fails leaves the others their findings
  }
}
