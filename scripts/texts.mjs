// The interface's texts in further languages: what is missing, and a quick way to fill it in.
import { createHash } from 'node:crypto';
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { filesLike } from './files-like.mjs';
import { isLong, packFaults, placeholderFault } from './languages/faults.ts';
import { linesWith, textsLike } from './languages/find.ts';
import { englishByFeature, packFile, packLanguages, readPack } from './languages/packs.ts';

const HELP = `npm run texts -- find WORDS             which lines of the code say what stands on the screen, in any language
npm run texts                          how far each language is
npm run texts -- de                    what one lacks, its mistakes, and texts that may be too long
npm run texts -- de shelf              the missing texts of a feature: mark, Chinese, English
npm run texts -- de shelf all          all of its texts, with the present translation
npm run texts -- de shelf fill FILE    takes lines with a mark and a translation into the feature's file
npm run texts -- tidy                  after texts were moved, renamed or removed: brings all languages in line`;

const [lang, feature, task, file] = process.argv.slice(2);
/**
 * For each feature, an object from source text to English text. The source text is the key in
 * every language's files too.
 */
const english = await englishByFeature();

/** One line for a text, with its line breaks and outer blanks as signs. */
const shown = (text) => text.replaceAll('\n', '⏎').replace(/^ +| +$/g, (blanks) => '␣'.repeat(blanks.length));
/**
 * Trims before it turns the signs back, so blanks written as signs survive: '␣und ' becomes '
 * und'.
 */
const unshown = (text) => text.trim().replaceAll('⏎', '\n').replaceAll('␣', ' ');

/** Short marks for the source texts, the same ones every time. */
function marksOf(texts) {
  // From mark to source text, the direction in which fill looks them up.
  const marks = new Map();
  for (const key of Object.keys(texts)) {
    const hash = BigInt(`0x${createHash('sha1').update(key).digest('hex')}`).toString(36);
    // A mark is the end of the hash in base 36, five digits long. If an earlier text has the same
    // five, the later one gets seven, so showFeature and fill must both pass the feature's whole
    // texts for their marks to agree.
    marks.set(marks.has(hash.slice(-5)) ? hash.slice(-7) : hash.slice(-5), key);
  }
  return marks;
}

/** Writes the translations in the order of the English file. */
function write(language, name, texts) {
  // Takes only keys that the English file has and that are translated. Callers may therefore pass
  // too much, as tidy does with a language's texts from all features.
  const ordered = Object.keys(english.get(name)).filter((key) => Object.hasOwn(texts, key));
  const path = packFile(language, name);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, `${JSON.stringify(Object.fromEntries(ordered.map((key) => [key, texts[key]])), null, 2)}\n`);
}

function showLanguages() {
  const total = [...english.values()].reduce((sum, texts) => sum + Object.keys(texts).length, 0);
  for (const language of packLanguages()) {
    const pack = readPack(language);
    const done = [...pack.values()].reduce((sum, texts) => sum + Object.keys(texts).length, 0);
    console.log(`${language}  ${done} of ${total} texts, ${packFaults(language, english, pack).length} mistakes`);
  }
}

/**
 * Missing texts are only counted here, by feature; showFeature lists them. A feature without a
 * file counts as wholly missing.
 */
function showLanguage() {
  const pack = readPack(lang);
  for (const [name, texts] of english) {
    const own = pack.get(name) ?? {};
    const missing = Object.keys(texts).filter((key) => !Object.hasOwn(own, key)).length;
    if (missing) console.log(`${name}: ${missing} of ${Object.keys(texts).length} missing`);
    for (const [key, text] of Object.entries(own))
      if (Object.hasOwn(texts, key) && isLong(texts[key], text))
        console.log(`${name}: long: ${shown(texts[key])} → ${shown(text)}`);
  }
  for (const fault of packFaults(lang, english, pack)) console.log(`MISTAKE ${fault}`);
}

function showFeature(all) {
  const own = readPack(lang).get(feature) ?? {};
  // Marks are made from all texts before the translated ones are skipped, so a mark stays the same
  // however much is done. An absent translation leaves its column out.
  for (const [mark, key] of marksOf(english.get(feature)))
    if (all || !Object.hasOwn(own, key))
      console.log(
        [mark, key, english.get(feature)[key], own[key]]
          .filter((text) => text !== undefined)
          .map(shown)
          .join('\t'),
      );
}

function fill() {
  // A copy to which the new lines are added; what was translated before stays unless a line names
  // its mark.
  const own = { ...readPack(lang).get(feature) };
  const marks = marksOf(english.get(feature));
  const refused = [];
  let taken = 0;
  // Without a file it reads standard input, which is descriptor 0.
  for (const line of readFileSync(file ?? 0, 'utf8').split(/\r?\n/)) {
    // The first word is the mark, and everything after the blanks is the translation: 'k3x9a
    // Regal' gives k3x9a and Regal. Blanks at the start of a translation must hence come as signs.
    // Empty lines are passed over in silence.
    const [, mark, text] = /^\s*(\w+)\s+(\S.*)$/.exec(line) ?? [];
    if (!mark) {
      if (line.trim()) refused.push(`${line}: no mark with a translation`);
      continue;
    }
    const key = marks.get(mark);
    // The placeholders are checked in the text as it will be stored, with its signs turned back.
    const fault = key === undefined ? 'no such mark' : placeholderFault(lang, key, unshown(text));
    if (fault) {
      refused.push(`${line}: ${fault}`);
      continue;
    }
    own[key] = unshown(text);
    taken++;
  }
  // Good lines are saved even if others are refused, so only the refused ones need to be given
  // again.
  write(lang, feature, own);
  console.log(`${taken} taken, ${Object.keys(own).length} of ${marks.size} texts there`);
  for (const line of refused) console.log(`NOT TAKEN ${line}`);
  // Sets the code without ending the process, so the printed lines still get out.
  if (refused.length > 0) process.exitCode = 1;
}

/** Brings every translation to the feature that has its text now, and drops those of texts that are gone. */
function tidy() {
  for (const language of packLanguages()) {
    const pack = readPack(language);
    // All of a language's texts in one object, whatever feature they lie under. That is how a
    // moved text finds its new file; if two features translate the same key, the later one wins.
    const all = Object.assign({}, ...pack.values());
    // The texts of these files are already in memory, so one that moved elsewhere is written again
    // below.
    for (const name of pack.keys()) if (!english.has(name)) rmSync(packFile(language, name));
    // Features of which nothing is translated get no file.
    for (const [name, texts] of english)
      if (Object.keys(texts).some((key) => Object.hasOwn(all, key))) write(language, name, all);
  }
}

const MOST_FOUND = 12;

function find(words) {
  const packs = packLanguages().flatMap((language) => [...readPack(language).values()]);
  // The words may be in any language, but what comes back are keys, by which the code is then
  // searched.
  const keys = textsLike(words, [...english.values(), ...packs]);
  const files = filesLike('{packages,src,native,tests}/**/*.{ts,tsx}').entries();
  // The text files themselves would contain the key too, and are left out.
  const code = [...files].filter(([name]) => !name.includes('/i18n/'));
  for (const key of keys.slice(0, MOST_FOUND)) {
    const text = [...english.values()].find((texts) => Object.hasOwn(texts, key))[key];
    console.log([`${shown(text)}  ${shown(key)}`, ...linesWith(key, code)].join('\n  '));
  }
  if (keys.length > MOST_FOUND) console.log(`${keys.length - MOST_FOUND} more: give more of the words`);
  if (keys.length === 0) console.log('No text says this. It may be joined from several: try fewer words.');
}

// The order matters: find and tidy come before the check of the feature, since in 'find empty
// shelf' the second word is no feature. Two small letters name a language; any other single word
// prints the help.
if (lang === 'find' || lang === '--find') find(process.argv.slice(3).join(' '));
else if (lang === 'tidy') tidy();
else if (feature && !english.has(feature)) throw new Error(`There is no ${feature}.ts among the English texts`);
else if (task === 'fill') fill();
else if (feature) showFeature(task === 'all');
else if (lang && /^[a-z]{2}$/.test(lang)) showLanguage();
else if (lang) console.log(HELP);
else showLanguages();
