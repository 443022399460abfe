/*
 * Builds the downloadable sample collections in memory and returns them as a map from path to
 * content; writing them out is left to the caller. For each collection it finds the languages
 * whose texts are complete and makes one zip for each of them. What the languages have in common,
 * the drawings and the sound, goes into a common.zip beside them, and .common.json in each
 * language's zip says where those entries belong. An index.json lists the collections with their
 * languages.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { setMetaToJson } from '@lumivane/core/formats';
import { parse } from 'yaml';
import { type CardText, mapFiles, type PracticeText, practiceFile } from './cards.ts';
import { collections, type SourceEntry, textFile } from './collections.ts';
import { drawing, drawingsIn } from './drawings.ts';
import { type MusicBookWords, musicBook } from './ink/music-book.ts';
import { type SouthernChartWords, type StarChartWords, southernChart, starChart } from './ink/star-chart.ts';
import type { Source } from './quotes.ts';
import { tune } from './tune.ts';
import { zip } from './writers/archive.ts';
import { epub } from './writers/epub.ts';
import { notebook } from './writers/notebook.ts';
import { markdown, page } from './writers/page.ts';
import { pdf } from './writers/pdf.ts';
import { sheet } from './writers/sheet.ts';
import { slides } from './writers/slides.ts';
import { word } from './writers/word.ts';

const folder = new URL('../../samples/', import.meta.url);
const inTexts = (lang: string, set: string, file: string): URL => new URL(`texts/${lang}/${set}/${file}`, folder);

/** What `set.yaml` says. */
interface SetTexts {
  name: string;
  /** Of the map. */
  map: string;
  /** The names of the sources without their endings, by key. */
  sources: Record<string, string>;
  /** What stands on a whiteboard or in a notebook. */
  written?: Record<string, string | string[]>;
  cards: CardText[];
  practice: PracticeText[];
}

/**
 * For kinds whose writer gives bytes alone; the empty map keeps the result in the same shape as
 * the others.
 */
const unquoted = (bytes: Source['bytes']): Source => ({ bytes, quotes: new Map() });

/**
 * The kind, which is also the file's ending, chooses the writer. Documents are made from `text`,
 * the ink kinds from `written`, and the sound from neither.
 */
async function makeSource(
  { kind }: SourceEntry,
  text: string,
  title: string,
  lang: string,
  written: object,
): Promise<Source> {
  switch (kind) {
    case 'epub':
      return epub(text, { title, lang });
    case 'pdf':
      return pdf(text, { title, lang });
    case 'html':
      return page(text, { title, lang });
    case 'docx':
      return word(text);
    case 'pptx':
      return slides(text);
    case 'xlsx':
      return sheet(text);
    case 'md':
      return markdown(text);
    case 'ipynb':
      return notebook(text);
    // Two charts share this kind, and the words tell them apart: those with a "cross" key make the
    // southern one.
    case 'inkcanvas':
      return unquoted(
        'cross' in written ? southernChart(written as SouthernChartWords) : starChart(written as StarChartWords),
      );
    case 'inkbook':
      return unquoted(musicBook(written as MusicBookWords));
    case 'wav':
      return unquoted(tune());
    default:
      return unquoted(text);
  }
}

/**
 * Goes down through the nested cards, a card's own picture before those below it. Repeated names
 * stay in; the caller's set drops them.
 */
const picturesOf = (cards: readonly CardText[]): string[] =>
  cards.flatMap(({ picture, below = [] }) => [...(picture ? [picture] : []), ...picturesOf(below)]);

/** The archive of a collection in one language, and what it takes from the archive that all languages share. */
async function archive(
  set: string,
  lang: string,
): Promise<{ own: Uint8Array; shared: Map<string, Uint8Array | string> }> {
  // Line endings are made the same, so a checkout with CRLF gives the same text to the writers.
  const read = (file: string) => readFileSync(inTexts(lang, set, file), 'utf8').replaceAll('\r\n', '\n');
  const texts = parse(read('set.yaml')) as SetTexts;
  const entries = collections[set]!;
  // In the order of the entries, since `names[at]` below and sourceOrder both rely on it. A source
  // called "Song" of kind wav becomes "Song.wav".
  const names = entries.map(({ key, kind }) => `${texts.sources[key]}.${kind}`);
  const shared = new Map<string, Uint8Array | string>();
  const common: Record<string, string> = {};
  // Notes a shared file twice: its content under a name that is the same in all languages, and the
  // path it takes in this one. A sound with the key "song" is shared as song.wav, while its path
  // has the translated name.
  const share = (entry: string, content: Uint8Array | string, path: string) => {
    shared.set(entry, content);
    common[entry] = path;
  };

  // A set, since a picture may stand both on a card and in a Markdown source, and is to be shared
  // once.
  const drawings = new Set(picturesOf(texts.cards));
  const files: [string, Uint8Array | string][] = [];
  const sources = await Promise.all(
    entries.map(async (entry, at) => {
      const file = textFile(entry);
      const text = file ? read(file) : '';
      const source = await makeSource(entry, text, texts.sources[entry.key]!, lang, texts.written ?? {});
      const path = `sources/${names[at]}`;
      // Adds to the drawings while the sources are made, so they may be shared only after
      // Promise.all has settled.
      if (entry.kind === 'md') for (const name of drawingsIn(text)) drawings.add(name);
      if (entry.kind === 'wav') share(`${entry.key}.wav`, source.bytes, path);
      else files.push([path, source.bytes]);
      return { path, quotes: source.quotes };
    }),
  );
  for (const name of drawings) share(`${name}.svg`, drawing(name), `assets/${name}.svg`);

  // Shelves begin with what is newest.
  const created = `2026-01-01T00:00:0${Object.keys(collections).indexOf(set)}.000Z`;
  const place = { set: texts.name, created };
  // Stays undefined in a collection without a sound.
  const sound = sources.find(({ path }) => path.endsWith('.wav'))?.path;
  // Has to come before the practice file, which needs the branches that the map gives.
  const map = mapFiles(place, texts.cards, texts.map, sources, sound);
  const own = zip([
    ['.set.json', setMetaToJson({ name: texts.name, created, sourceOrder: names, cardWidth: 220 })],
    ['.common.json', JSON.stringify(common)],
    ...files,
    ...map.files,
    practiceFile(place, texts.practice, map.branches),
  ]);
  return { own, shared };
}

/** The languages in which every text of a collection is there. */
function languagesOf(set: string): string[] {
  // Sources that are made without a text file give undefined, which the empty list drops, so they
  // never make a language incomplete.
  const files = ['set.yaml', ...collections[set]!.flatMap((entry) => textFile(entry) ?? [])];
  const isComplete = (lang: string) => files.every((file) => existsSync(inTexts(lang, set, file)));
  return readdirSync(new URL('texts/', folder)).filter(isComplete).sort();
}

/** The files that the application downloads its sample collections from, by their path. */
export async function buildSamples(): Promise<Map<string, Uint8Array | string>> {
  const files = new Map<string, Uint8Array | string>();
  const sets: { key: string; langs: string[] }[] = [];
  // A collection without any complete language is still listed, with no languages and a common.zip
  // of no entries.
  for (const key of Object.keys(collections)) {
    const langs = languagesOf(key);
    sets.push({ key, langs });
    const shared = new Map<string, Uint8Array | string>();
    for (const lang of langs) {
      const made = await archive(key, lang);
      files.set(`${key}/${lang}.zip`, made.own);
      // Languages bring the same entry names, so a drawing used in three of them is stored once,
      // with the content from the last.
      for (const [entry, content] of made.shared) shared.set(entry, content);
    }
    files.set(`${key}/common.zip`, zip(shared));
  }
  return files.set('index.json', JSON.stringify({ sets }));
}
