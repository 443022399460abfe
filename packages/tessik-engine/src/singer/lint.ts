/*
 * Tells where a vocal track will sound other than it is written. The score's phrases go to the
 * listener's thread, which answers with issues by position in a phrase, while the range of the
 * bank is measured beside it. Those positions are then led back to the song's notes, and each
 * issue becomes a remark in the language of the interface.
 */
import { type Issue, LYRIC_REMARKS, type Texts } from '@lumivane/core/music';
import type { Song } from '../engine/index.ts';
import { issueOf } from '../engine/index.ts';
import { wrongAccent } from './accents.ts';
import { askListener } from './listener.ts';
import { measureRange } from './measure.ts';
import type { SungNote, SungPhrase } from './phrase.ts';
import { vocalScore } from './tools/score.ts';
import type { SingingIssue } from './voice.ts';

interface Told {
  code: string;
  message: Texts;
  fixHint: Texts;
}

const told = (code: keyof typeof LYRIC_REMARKS): Told => ({ code, ...LYRIC_REMARKS[code] });

/**
 * Any kind not named here ends at the last two remarks, so unstressed has to be dealt with before
 * the call.
 */
function remarkOn({ kind, as = '' }: Pick<SingingIssue, 'kind' | 'as'>, { text }: SungNote): Told {
  if (kind === 'outOfRange') return told('lyrics.out_of_range');
  if (kind === 'silent')
    return {
      code: 'lyrics.no_sound',
      message: {
        zh: `歌手的录音读不出来，“${text}”没有声音`,
        en: `The singer’s recording can’t be read: “${text}” is silent`,
      },
      fixHint: { zh: '重新安装这位歌手，或者换一位', en: 'Install this singer anew, or choose another' },
    };
  if (kind === 'near')
    return {
      code: 'lyrics.near_sound',
      message: {
        zh: `歌手没有“${text}”这个音，用相近的来唱：${as}`,
        en: `The singer doesn’t know the sound of “${text}” and sings what is nearest: ${as}`,
      },
      fixHint: { zh: '换一位会这种语言的歌手会更准', en: 'A singer of this language will be more exact' },
    };
  // Blank text has no words to read; 桜 has, and goes on to unreadable.
  if (text.trim() === '') return told('lyrics.no_words');
  return {
    code: 'lyrics.unreadable',
    message: { zh: `读不出“${text}”，会唱成 la`, en: `Nobody can read “${text}”: it is sung as la` },
    fixHint: {
      zh: '日语的汉字请写成假名；别的字写拼音，或者给它填音素',
      en: 'Write Japanese characters in kana, others in pinyin, or type phonemes for it',
    },
  };
}

/** What a singer will do otherwise than it is written on a track, note by note, and where words lose their stress. */
export async function lintLyrics(
  song: Song,
  { track, bars, lang, bank }: { track: string; bars?: [number, number]; lang?: string; bank?: string },
  interfaceLang: keyof Texts,
): Promise<Issue[]> {
  // Both ends of bars count. A note that the song's table lacks falls to bar 0.
  const wanted = (id: string) => {
    const { bar = 0 } = song.tables.notes[id] ?? {};
    return !bars || (bar >= bars[0] && bar <= bars[1]);
  };
  // A phrase with one wanted note is heard whole, so that its words keep their neighbours; the
  // other notes are dropped at the end.
  const placed = vocalScore(song, track).phrases.filter(({ notes }) => notes.some(({ id }) => wanted(id)));
  const phrases = placed.map(({ phrase: { notes, language } }): SungPhrase => {
    const own = lang ?? language;
    return { notes, lanes: {}, room: 0, ...(own && { language: own }), ...(bank && { bank }) };
  });
  // The range stays undefined without a bank, for trained networks and for a voice without pitch;
  // then no note is out of range.
  const [found, range] = await Promise.all([askListener({ phrases }), bank ? measureRange(bank) : undefined]);
  return placed.flatMap(({ phrase, notes }, index) => {
    // A breath that was added is no note of the song.
    const written = phrase.notes.flatMap((note, at) => (isAdded(note) ? [] : [{ note, at }]));
    // Leads from a place in the phrase to the song's row. With a breath added at 1, the note at 2
    // is the second written one and so notes[1]. It holds for written notes only.
    const rowAt = (at: number) => song.tables.notes[notes[written.findIndex((one) => one.at === at)].id];
    const remarksOn = (issue: SingingIssue | { kind: 'outOfRange' }, note: SungNote): Told[] => {
      // An unstressed syllable is only a candidate: the bars and the two notes' rows decide
      // whether the beat goes against it, and how the code is named.
      if (issue.kind !== 'unstressed') return [remarkOn(issue, note)];
      const accent = wrongAccent(song.bars, rowAt(issue.note), rowAt(issue.stressed!));
      return accent ? [told(`lyrics.stress.${accent}.strong`)] : [];
    };
    return written.flatMap(({ note, at }, place): Issue[] => {
      const { id } = notes[place];
      // The limits themselves can be sung: a voice recorded from 48 to 60 has the range 36 to 75,
      // so 76 is the first pitch told above it.
      const isOutside = range && note.pitch !== undefined && (note.pitch < range.low || note.pitch > range.high);
      const issues = [
        ...found[index].filter((issue) => issue.note === at),
        ...(isOutside ? [{ kind: 'outOfRange' as const }] : []),
      ];
      const where = `track:${track}/note:${id}`;
      return wanted(id)
        ? issues
            .flatMap((issue) => remarksOn(issue, note))
            .map((remark) => issueOf({ severity: 'warn', where, ...remark }, interfaceLang))
        : [];
    });
  });
}

/**
 * Both are needed: a note without pitch in another mode counts as written.
 */
const isAdded = ({ pitch, mode }: SungNote) => pitch === undefined && mode === 'normal';
