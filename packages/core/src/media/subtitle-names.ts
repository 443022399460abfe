import { extOf, sourceKindOf } from '../library/index.ts';

export interface SubtitleName {
  /** The name of the film or sound, without its extension. */
  base: string;
  lang?: string;
  /** In lower case. */
  ext: string;
}

const TAGGED = /^(.+)\.([a-z]{2,3}(?:[-_&][a-z\d]{1,8})*)$/i;

export const stemOf = (name: string): string => name.replace(/(?<=.)\.[^.]*$/, '');

/** The parts of a name such as lecture.en.srt; null when it names no subtitles. */
export function parseSubtitleName(name: string): SubtitleName | null {
  if (sourceKindOf(name) !== 'subtitle') return null;
  const [, base = stemOf(name), lang] = TAGGED.exec(stemOf(name)) ?? [];
  return { base, ...(lang && { lang }), ext: extOf(name) };
}

const rank = (lang: string | undefined): number => (lang === undefined ? 0 : /^zh/i.test(lang) ? 1 : 2);

/** The files that hold subtitles for a film or sound: those without a language, then Chinese, then the others. */
export function subtitlesOf<File extends { name: string }>(
  media: string,
  files: readonly File[],
): (File & { lang?: string })[] {
  const base = stemOf(media);
  return files
    .flatMap((file): (File & { lang?: string })[] => {
      const parsed = parseSubtitleName(file.name);
      // The end of a film's own name, as in my.cat.mp4, may look like a language.
      if (parsed && stemOf(file.name) === base) return [file];
      return parsed?.base === base ? [{ ...file, lang: parsed.lang }] : [];
    })
    .sort((a, b) => rank(a.lang) - rank(b.lang) || a.name.localeCompare(b.name));
}

/** A free name under which subtitles belong to a film or sound. A second file of one language is counted in its tag. */
export function nameForMedia(media: string, { base, lang, ext }: SubtitleName, taken: readonly string[]): string {
  const stem = stemOf(media);
  const tag = `${base}.${lang}` === stem ? undefined : lang;
  const used = new Set(taken.map((name) => name.toLowerCase()));
  let name = tag ? `${stem}.${tag}.${ext}` : `${stem}.${ext}`;
  for (let count = 2; used.has(name.toLowerCase()); count++) name = `${stem}.${tag ?? 'und'}-${count}.${ext}`;
  return name;
}
