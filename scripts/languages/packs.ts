/*
 * Reads translations from JSON packs, one folder for each language and one file for each feature,
 * and gathers the English texts that they answer to. Both sides are maps keyed by feature name, so
 * they can be compared feature by feature. Besides the modules under `en`, the English side has
 * two features drawn from the music engine.
 */
import { globSync, readFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { musicNames } from './music-names.ts';
import { musicRefusals } from './music-refusals.ts';

/** Chinese source text to translation. */
export type Texts = Record<string, string>;

const i18n = fileURLToPath(new URL('../../packages/core/src/i18n', import.meta.url));

export const packFile = (lang: string, feature: string): string => join(i18n, 'packs', lang, `${feature}.json`);

/** What each feature's file of a language holds; throws when one is no record of texts. */
export function readPack(lang: string): Map<string, Texts> {
  const files = globSync('*.json', { cwd: join(i18n, 'packs', lang) }).sort();
  return new Map(files.map((file) => [basename(file, '.json'), readTexts(lang, basename(file, '.json'))]));
}

function readTexts(lang: string, feature: string): Texts {
  const name = `${lang}/${feature}.json`;
  let texts: unknown;
  // Reading and parsing share one `try`, so a missing file and broken JSON both name the pack
  // concerned.
  try {
    texts = JSON.parse(readFileSync(packFile(lang, feature), 'utf8'));
  } catch (error) {
    throw new Error(`${name} can't be read: ${(error as Error).message}`);
  }
  // `typeof` gives `object` for null and arrays too, so both are ruled out here. An empty record
  // passes.
  const isRecord = typeof texts === 'object' && texts !== null && !Array.isArray(texts);
  if (!isRecord || !Object.values(texts as object).every((text) => typeof text === 'string'))
    throw new Error(`${name} must hold source texts with their translations`);
  return texts as Texts;
}

/** The languages that have texts. */
export const packLanguages = (): string[] =>
  [...new Set(globSync('*/*.json', { cwd: join(i18n, 'packs') }).map((file) => dirname(file)))].sort();

/** The texts that a language needs: the English ones, by feature. */
export async function englishByFeature(): Promise<Map<string, Texts>> {
  // `all.ts` joins the other modules, and as a feature of its own would repeat their texts.
  const names = globSync('*.ts', { cwd: join(i18n, 'en') }).filter((name) => !['all.ts', 'index.ts'].includes(name));
  const features = names.sort().map(async (name): Promise<[string, Texts]> => {
    const { default: texts } = await import(new URL(`../../packages/core/src/i18n/en/${name}`, import.meta.url).href);
    return [basename(name, '.ts'), texts];
  });
  const engine: [string, Texts][] = [
    ['music-names', musicNames()],
    ['music-refusals', musicRefusals()],
  ];
  // `Promise.all` keeps the sorted order, whichever import ends first. The engine's entries come
  // last and would replace a module of the same name.
  return new Map([...(await Promise.all(features)), ...engine]);
}
