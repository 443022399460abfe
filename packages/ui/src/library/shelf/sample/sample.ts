import { getLang, type Lang } from '@lumivane/core/i18n';
import { cardWords } from './words.ts';

/** A card of the sample's map with what hangs under it. */
export interface SampleCard {
  title?: string;
  /** Stands in the source with these words. */
  excerpt?: string;
  /** Not a quotation. */
  formula?: string;
  note?: string;
  color?: string;
  picture?: true;
  below?: SampleCard[];
}

export interface Sample {
  name: string;
  fileName: string;
  text: string;
  cards: SampleCard[];
}

/** Stands in every language's text. */
const FORMULA = '$$I \\propto \\frac{1}{\\lambda^4}$$';

const texts = import.meta.glob<string>('./sky.*.md', { query: '?raw', import: 'default' });

/** The sample in a language; cards take their titles from the headings of its text. */
export async function sampleIn(lang: Lang): Promise<Sample> {
  const text = (await texts[`./sky.${lang}.md`]?.()) ?? '';
  const [title = ''] = /(?<=^# ).+/.exec(text) ?? [];
  const [, evening] = text.match(/(?<=^## ).+/gm) ?? [];
  const [tryIt] = /(?<=^> \[!TIP\] ).+/m.exec(text) ?? [];
  const words = cardWords[lang];
  const cards: SampleCard[] = [
    {
      title,
      below: [
        { ...words.scattered, color: 'blue' },
        { ...words.power, formula: FORMULA, color: 'yellow' },
      ],
    },
    { title: evening, below: [{ ...words.evening, color: 'orange', picture: true }] },
    { title: tryIt, color: 'green', below: words.tries.map((one) => ({ title: one })) },
  ];
  return { name: words.name, fileName: `${title}.md`, text, cards };
}

export const sampleNow = (): Promise<Sample> => sampleIn(getLang());
