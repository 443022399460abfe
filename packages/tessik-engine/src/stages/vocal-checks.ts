/*
 * Turns what was found out about a song's sung tracks into a list of checks, each with a code, an
 * `ok`, a message in two languages and a hint how to mend it. `vocalChecks` reads neither lyrics
 * nor sound itself: the remarks on the words and the versions listened to come in ready made, and
 * have to belong to the same song. Findings go through one of two builders, for whole tracks or
 * for the bars of notes, and the conclusion in the stage record is judged last. Texts are filled
 * in for passed checks too, so `ok` has to be looked at first.
 */
import type { Texts, TrackRow } from '@lumivane/core/music';
import { oneLine } from '../engine/index.ts';
import type { Facts } from './facts.ts';
import type { StageRecord } from './record.ts';
import type { Check, Findings } from './table.ts';

/**
 * Limits the bars that a message names, not the count of notes in it: 30 notes in 15 bars still
 * say 30, followed by the first 12 bars.
 */
const MOST_BARS = 12;

const named = (tracks: readonly TrackRow[]) => tracks.map(({ name }) => oneLine(name)).join(', ');
/**
 * Bars come one for each note, so the set takes out repeats: 7, 3, 7, 12 become 3, 7, 12. Without
 * the comparison numbers would sort as text, 10 before 9, and the cut would no longer keep the
 * earliest bars.
 */
const listed = (bars: readonly number[]) => [...new Set(bars)].sort((a, b) => a - b).slice(0, MOST_BARS);

/** What a check says of the tracks that fail it. */
function ofTracks(tracks: readonly TrackRow[], { message, ...check }: Omit<Check, 'ok'>): Check {
  const names = named(tracks);
  return {
    ...check,
    ok: tracks.length === 0,
    message: { zh: `${message.zh}：${names}`, en: `${message.en}: ${names}` },
  };
}

/** The same of notes, by the bars in which they are. */
function ofNotes(bars: readonly number[] = [], { message, ...check }: Omit<Check, 'ok'>): Check {
  // A remark that was never made has no entry in `bars`, and the default of an empty list makes
  // its check pass. Notes are counted with repeats, bars without: 4, 4, 9 give "3 (bars 4, 9)",
  // and 4, 4 give "2 (bar 4)".
  const where = listed(bars);
  return {
    ...check,
    ok: bars.length === 0,
    message: {
      zh: `${bars.length} 个音${message.zh}，在第 ${where.join('、')} 小节`,
      en: `${message.en}: ${bars.length} (${where.length === 1 ? 'bar' : 'bars'} ${where.join(', ')})`,
    },
  };
}

const CONCLUDE: Texts = {
  zh: '用 tessik_stage 的 conclude 下结论（verdict：clean 不用改，fixed 改好了，problems 还有问题）',
  en: 'Use conclude in tessik_stage (verdict: clean, fixed or problems)',
};

/**
 * Without a conclusion the check fails with `warn` set; with open problems it fails without
 * `warn`; any other conclusion passes.
 */
function conclusionCheck({ singing: { conclusion } }: StageRecord): Check {
  // Problems that a human has concluded count as accepted, so the same verdict fails when it comes
  // from anybody else.
  const isOpen = conclusion?.verdict === 'problems' && conclusion.by !== 'human';
  const note = conclusion ? oneLine(conclusion.note) : '';
  return {
    code: 'vocal_synth.conclusion',
    ok: conclusion !== undefined && !isOpen,
    warn: !isOpen,
    message: isOpen
      ? { zh: `歌声还有问题：${note}`, en: `The singing still has problems: ${note}` }
      : { zh: '歌声还没有结论', en: 'Nobody has said yet how the singing came out' },
    fixHint: isOpen
      ? {
          zh: '改好以后重新下结论，或者由用户确认接受',
          en: 'Mend them and conclude anew, or let the user accept them',
        }
      : CONCLUDE,
  };
}

/** Whether the singers can sing what is written, and whether somebody has listened to them. */
export function vocalChecks(
  { song, vocals, notesOf }: Facts,
  record: StageRecord,
  { words, voices }: Findings,
): Check[] {
  // A track without notes has nothing to sing and is not judged. For the others the version
  // listened to must equal the song's exactly: heard at 7 while the song is at 8 fails, as does a
  // track never heard.
  const singing = vocals.filter((track) => notesOf(track).length > 0);
  // Where nobody sings there are no checks at all, not even the one that asks for a conclusion.
  if (singing.length === 0) return [];
  return [
    ofTracks(words.lost, {
      code: 'vocal_synth.lost_voice',
      message: { zh: '歌手的声库不在了', en: 'The recorded voice is gone' },
      fixHint: {
        zh: '用 tessik_mount_asset 换一位歌手，或者把声库的文件夹放回去',
        en: 'Choose another singer with tessik_mount_asset, or put the voice’s folder back',
      },
    }),
    ofNotes(words.bars['lyrics.unreadable'], {
      code: 'vocal_synth.unreadable',
      message: { zh: '的歌词读不出来', en: 'Words that nobody can read' },
      fixHint: {
        zh: '日语汉字写成假名，别的字写拼音，或者用 tessik_set_phonemes 填音素',
        en: 'Write Japanese characters in kana, others in pinyin, or give phonemes with tessik_set_phonemes',
      },
    }),
    ofNotes(words.bars['lyrics.no_sound'], {
      code: 'vocal_synth.silent',
      message: { zh: '的录音读不出来，没有声音', en: 'Words that are silent, since their recording can’t be read' },
      fixHint: { zh: '重新安装这位歌手，或者换一位', en: 'Install this singer anew, or choose another' },
    }),
    ofNotes(words.bars['lyrics.near_sound'], {
      code: 'vocal_synth.near_sounds',
      warn: true,
      message: { zh: '用相近的音来唱', en: 'Words sung by sounds that only come near' },
      fixHint: { zh: '换一位会这种语言的歌手会更准', en: 'A singer of this language will be more exact' },
    }),
    ofNotes(words.bars['lyrics.out_of_range'], {
      code: 'vocal_synth.range',
      warn: true,
      message: { zh: '超出了歌手的音域', en: 'Notes outside of the singer’s range' },
      fixHint: { zh: '移调，或者换一位歌手', en: 'Move them, or choose another singer' },
    }),
    ofTracks(
      singing.filter(({ vocal }) => !vocal?.voicebank),
      {
        code: 'vocal_synth.simple_voice',
        warn: true,
        message: { zh: '由引擎自带的简单歌声来唱', en: "Sung by the engine's own simple voice" },
        fixHint: {
          zh: '想更像真人，就用 tessik_mount_asset 换上声库，或者录一遍人声',
          en: 'For a more human sound put a voicebank on with tessik_mount_asset, or record the voice',
        },
      },
    ),
    ofTracks(
      singing.filter(({ id }) => voices.get(id)?.version !== song.version),
      {
        code: 'vocal_synth.heard',
        message: { zh: '这一版还没有听过', en: 'This version has not been listened to yet' },
        fixHint: { zh: '对每条人声轨运行 tessik_list_blobs', en: 'Run tessik_list_blobs for each vocal track' },
      },
    ),
    conclusionCheck(record),
  ];
}
