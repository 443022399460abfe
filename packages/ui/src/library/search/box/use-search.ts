import type { SearchAnswer, SearchOptions } from '@lumivane/core/channels';
import type { SearchMode } from '@lumivane/core/semantic';
import { useEffect, useState } from 'react';
import { cleanErrorText, useAppStore } from '../../../frame/app/index.ts';
import { searchLibrary } from '../search-library.ts';
import { translateQuery } from '../translate-query.ts';

export interface Found {
  /** What it is the answer to. */
  query: string;
  answer?: SearchAnswer;
  error?: string;
  /** A better answer is on its way. */
  more?: boolean;
  /** There are more hits than are shown. */
  isCut?: boolean;
}

export const HITS = 40;
/** Milliseconds without typing before the model, and then a translation, are asked for. */
const PAUSE = { meaning: 180, translation: 600, reading: 400 };

const sleep = (ms: number) => new Promise((done) => setTimeout(done, ms));

/** Ever better answers: by keywords at once, then by meaning, then with the query's translations. */
async function* answers(query: string, mode: SearchMode, set: string | undefined, isWanted: () => boolean) {
  const ask = (more: SearchOptions) => searchLibrary(query, { mode, set, k: HITS + 1, quick: true, ...more });
  if (mode !== 'keyword') {
    yield { answer: await ask({ mode: 'keyword' }), more: true };
    await sleep(PAUSE.meaning);
    if (!isWanted()) return;
  }
  for (let alt: string[] = []; isWanted(); ) {
    const answer = await ask({ alt });
    yield { answer };
    const translates = alt.length === 0 && answer.cross.length > 0;
    if (!translates && !answer.partial) return;
    await sleep(translates ? PAUSE.translation : PAUSE.reading);
    if (translates && isWanted()) {
      const translations = await Promise.all(answer.cross.map((lang) => translateQuery(query, lang)));
      alt = translations.filter((text) => text !== null);
      if (alt.length === 0 && !answer.partial) return;
    }
  }
}

export function useSearch(query: string, mode: SearchMode, set: string | undefined): Found {
  const rev = useAppStore((app) => app.rev);
  const [found, setFound] = useState<Found>({ query: '' });
  // biome-ignore lint/correctness/useExhaustiveDependencies: it searches again when the library changes
  useEffect(() => {
    let wanted = true;
    async function search(): Promise<void> {
      // The first answer may wait for the library to be read; what has the words in its name is known at once.
      setFound((former) => (former.answer ? former : { query, more: true }));
      for await (const step of answers(query, mode, set, () => wanted)) {
        if (!wanted) return;
        const { hits } = step.answer;
        const answer = { ...step.answer, hits: hits.slice(0, HITS) };
        setFound({ query, ...step, answer, isCut: hits.length > HITS });
      }
    }
    if (query) search().catch((error) => wanted && setFound({ query, error: cleanErrorText(error) }));
    else setFound({ query });
    return () => {
      wanted = false;
    };
  }, [query, mode, set, rev]);
  return found;
}
