import type { Texts } from './requests.ts';

interface Remark {
  message: Texts;
  fixHint: Texts;
}

const WRONG_ACCENT: Remark = {
  message: {
    zh: '这个音节不重读，却比这个词的重音落在更强的拍上',
    en: 'This syllable has no stress, but stands on a stronger beat than the stressed one of its word',
  },
  fixHint: {
    zh: '把重读的音节挪到强拍上，或者拉长它',
    en: 'Move the stressed syllable to the strong beat, or make it longer',
  },
};

/** What is said of a sung note in the same words each time, by the remark's code. */
export const LYRIC_REMARKS = {
  'lyrics.out_of_range': {
    message: { zh: '这个音超出了歌手唱得好的音域', en: 'This note lies outside of what the singer sings well' },
    fixHint: { zh: '移调，或者换一位歌手', en: 'Move it, or choose another singer' },
  },
  'lyrics.no_words': {
    message: { zh: '这个音没有歌词，会唱成 la', en: 'This note has no words and is sung as la' },
    fixHint: {
      zh: '双击音符填歌词；要接着唱前一个字，就填 -',
      en: 'Double-click it to write some; - holds the word before',
    },
  },
  'lyrics.stress.downbeat.strong': WRONG_ACCENT,
  'lyrics.stress.beat.strong': WRONG_ACCENT,
} satisfies Record<string, Remark>;

/** A remark in both languages, where it is always the same. */
export const lyricRemark = (code: string): Remark | undefined =>
  Object.hasOwn(LYRIC_REMARKS, code) ? LYRIC_REMARKS[code as keyof typeof LYRIC_REMARKS] : undefined;
