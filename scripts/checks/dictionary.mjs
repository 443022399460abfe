/*
 * Gathers what is wrong with the translated texts and the user guide as a list of messages, which
 * stays empty if all is well. Guide chapters, doubled texts and language packs are looked at
 * first. Then the source files are searched for texts passed to tx, each of which is looked up in
 * the English dictionary. Last, every dictionary entry is compared with its English for
 * placeholders and style.
 */
import { readdirSync } from 'node:fs';
import { packFaults } from '../languages/faults.ts';
import { englishByFeature, packLanguages, readPack } from '../languages/packs.ts';
import { englishFaults } from './english.mjs';

/** Texts that two dictionary files translate: one would silently win. */
async function doubledTexts() {
  const folder = new URL('../../packages/core/src/i18n/en/', import.meta.url);
  const owners = new Map();
  const faults = [];
  for (const file of readdirSync(folder).filter((name) => !['all.ts', 'index.ts'].includes(name))) {
    const { default: texts } = await import(new URL(file, folder).href);
    for (const key of Object.keys(texts)) {
      if (owners.has(key)) faults.push(`dictionary: "${key}" stands in ${owners.get(key)} and in ${file}`);
      // The later file takes over as owner, so a text in three files gives two faults, each naming
      // the file before it.
      owners.set(key, file);
    }
  }
  return faults;
}

/** Chapters of the user guide that one language lacks, and files that are none. */
function guideFaults() {
  const names = readdirSync(new URL('../../packages/core/guide/', import.meta.url));
  return names.flatMap((name) => {
    if (name.startsWith('all.')) return [];
    // For 010-first-steps.en.md this gives the chapter 010-first-steps and the language en, so the
    // file looked for below is 010-first-steps.zh.md. A name that doesn't match leaves both
    // undefined.
    const [, chapter, lang] = /^(\d{3}-[\w-]+)\.(en|zh)\.md$/.exec(name) ?? [];
    if (!chapter) return `packages/core/guide/${name} is no chapter: name it like 010-first-steps.en.md`;
    const other = `${chapter}.${lang === 'en' ? 'zh' : 'en'}.md`;
    return names.includes(other) ? [] : `packages/core/guide/${other} is missing`;
  });
}

/** What stands in the way of a language's texts; those that it lacks come in English. */
async function languageFaults() {
  const english = await englishByFeature();
  const faults = packLanguages().flatMap((lang) => {
    try {
      return packFaults(lang, english, readPack(lang));
    } catch (error) {
      // A pack that can't be read becomes a fault of its own, so the other languages are still
      // checked.
      return error.message;
    }
  });
  return faults.length > 0 ? [...faults, 'Where texts were moved or removed, "npm run texts -- tidy" mends this.'] : [];
}

/** Texts without their English, translations that name other placeholders, and English that isn't ours. */
export async function dictionaryFaults(sources) {
  const { english } = await import(new URL('../../packages/core/src/i18n/en/index.ts', import.meta.url).href);
  const faults = [...guideFaults(), ...(await doubledTexts()), ...(await languageFaults())];
  // One group for each kind of quote. A template with a bare $ doesn't match, as its text is known
  // only at run time.
  const used = /\btx\(\s*(?:'((?:[^'\\\n]|\\.)*)'|"((?:[^"\\\n]|\\.)*)"|`((?:[^`\\$]|\\.)*)`)/g;
  for (const [file, text] of sources) {
    if (/\.test\.tsx?$/.test(file)) continue;
    for (const match of text.matchAll(used)) {
      const raw = match[1] ?? match[2] ?? match[3];
      const key = raw.replace(/\\(u\{[0-9a-fA-F]+\}|u[0-9a-fA-F]{4}|.|\n)/g, (_, what) => {
        if (what[0] === 'u' && what.length > 1)
          return String.fromCodePoint(Number.parseInt(what.replace(/[u{}]/g, ''), 16));
        return { n: '\n', t: '\t', r: '\r', '\n': '' }[what] ?? what;
      });
      // Only keys with a Chinese character are held to need English; others pass without a look.
      if (/[\u3400-\u9fff]/.test(key) && !Object.hasOwn(english, key)) faults.push(`${file}: no English for "${key}"`);
    }
  }
  const names = (text) =>
    [...text.matchAll(/\{(\w+)\}/g)]
      .map(([, name]) => name)
      .sort()
      .join();
  for (const [key, value] of Object.entries(english)) {
    // Order and repetition don't count: "{v1} {v0} {v1}" and "{v0} {v1}" both come to "v0,v1".
    const [wanted, given] = [key, value].map((text) => [...new Set(names(text).split(','))].join());
    if (wanted !== given) faults.push(`dictionary: "${key}" and its English name other placeholders`);
    faults.push(...englishFaults(value).map((fault) => `dictionary: in "${value}", ${fault}`));
  }
  return faults;
}
