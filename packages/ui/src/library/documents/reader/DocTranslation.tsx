import { useEffect, useRef, useState } from 'react';
import { translateInPlace } from '../../../text/paragraphs/index.ts';
import {
  HoverRow,
  reportFailure,
  TranslateSplitButton,
  targetLanguage,
  translateItems,
  useTrSettings,
} from '../../../text/translation/index.ts';
import { useDocState, useReading } from './reader.ts';

/** Translates the paragraphs that are read. Translations lie in shadow roots, so the places of cards stay the same. */
export function DocTranslation() {
  const reading = useReading();
  const doc = useDocState((state) => state.doc);
  const [on, setOn] = useState(false);
  const { trHover, trEngine, trOnly: only, trDim: dim } = useTrSettings();
  const [lang, hover] = [targetLanguage(), trHover && !on];
  const running = useRef<ReturnType<typeof translateInPlace>>(undefined);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another engine translates anew
  useEffect(() => {
    const root = reading.text.current;
    if (!root || !doc || !(on || hover)) return;
    const stop = new AbortController();
    let hasWorked = false;
    const following = {
      signal: stop.signal,
      onResult: () => (hasWorked = true),
      onFailure(error: unknown) {
        reportFailure(error);
        if (!hasWorked) setOn(false);
      },
    };
    const translate = (items: Parameters<typeof translateItems>[0]) => translateItems(items, lang, following);
    running.current = translateInPlace(root, { lang, all: on, hover, mode: 'open', translate });
    return () => {
      stop.abort();
      running.current?.end();
    };
  }, [reading, doc, on, hover, lang, trEngine]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a translation that has begun anew needs its look too
  useEffect(() => running.current?.restyle({ only, dim }), [only, dim, doc, on, hover, lang, trEngine]);

  return (
    <TranslateSplitButton on={on} iconSize={17} disabled={!doc} onToggle={() => setOn(!on)}>
      <HoverRow />
    </TranslateSplitButton>
  );
}
