/*
 * Measures the rap notes it is given and turns what is hard to perform into issues. Notes are
 * first placed in seconds through the tempo map, which serves the rate and breath checks, while
 * the beat and triplet counts work on ticks within the bar. Remarks gather in one list along the
 * way and are put into the wanted language at the end, where they are also counted by code.
 */
import {
  barStartTick,
  beatTicks,
  type Issue,
  type NoteRow,
  PROJECT_ROW,
  secondsAt,
  soundOfRole,
  type Texts,
  tempoSegments,
} from '@lumivane/core/music';
import { issueOf, type Remark, type Song } from '../../engine/index.ts';

/** More syllables a second than people can say and be understood. */
const FASTEST = 10;
/** Seconds that a breath lasts. */
const LONGEST_BREATH = 8;
/** Seconds of silence in which one can breathe. */
const BREATH = 0.15;
/** Ticks by which a syllable may miss the beat and still be on it, as a share of the beat. */
const NEAR = 1 / 12;

const DRUM_BANK = 128;

/**
 * Counts notes in both the first and the last bar. A track's own instrument bank goes before the
 * one its role suggests.
 */
function drumHits(song: Song, startBar: number, endBar: number): number {
  const drums = Object.values(song.tables.tracks).filter(
    ({ kind, instrument, role }) =>
      kind === 'instrument' && (instrument?.bank ?? soundOfRole(role ?? '')?.bank) === DRUM_BANK,
  );
  const notes = drums.flatMap(({ id }) => song.rowsOf('clips', id).flatMap((clip) => song.rowsOf('notes', clip.id)));
  return notes.filter(({ bar }) => bar >= startBar && bar <= endBar).length;
}

const remarkOn = (code: string, zh: string, en: string, note: NoteRow, trackId: string): Remark => ({
  code,
  severity: 'warn',
  message: { zh, en },
  where: `track:${trackId}/note:${note.id}`,
});

/** How dense, how breathless and how much on the beat some bars of rap are. */
export function analyseFlow(
  song: Song,
  { trackId, startBar, endBar }: { trackId: string; startBar: number; endBar: number },
  notes: readonly NoteRow[],
  lang: keyof Texts,
) {
  const { bars, tables } = song;
  const { timelineMap } = tables.project[PROJECT_ROW];
  const tempo = tempoSegments(timelineMap, bars);
  const timed = notes
    .filter(({ vocalMode }) => vocalMode === 'rap')
    .map((note) => {
      const tick = barStartTick(bars, note.bar) + note.onsetTickInBar;
      const on = secondsAt(tempo, tick, bars.ppq);
      return { note, tick, on, off: secondsAt(tempo, tick + note.durationTicks, bars.ppq) };
    });
  const remarks: Remark[] = [];

  // Each syllable opens a window of one second that leaves out its end: onsets at 0, 0.5 and 1
  // give the rates 2, 2 and 1.
  const ratesAt = timed.map(({ on }) => timed.filter((other) => other.on >= on && other.on < on + 1).length);
  // The 0 keeps the maximum from being -Infinity when there are no rap notes.
  const maxPerSecond = Math.max(0, ...ratesAt);
  ratesAt.forEach((rate, index) => {
    // Only the step over the limit is remarked on, not each syllable of a fast run: rates of 9,
    // 11, 12, 10, 11 give two remarks, at the first 11 and the last.
    if (rate > FASTEST && (ratesAt[index - 1] ?? 0) <= FASTEST)
      remarks.push(
        remarkOn(
          'rap.too_fast',
          `从这里起一秒里有 ${rate} 个音节，听不清`,
          `From here on there are ${rate} syllables in a second, too many to be understood`,
          timed[index].note,
          trackId,
        ),
      );
  });

  const phrases: (typeof timed)[] = [];
  for (const one of timed) {
    // A marked breath or a long enough silence starts a new phrase. Each note is compared only
    // with the one before it, so the notes have to come in order of time.
    const last = phrases.at(-1)?.at(-1);
    if (last && !last.note.lyric?.breathAfter && one.on - last.off < BREATH) phrases.at(-1)!.push(one);
    else phrases.push([one]);
  }
  // From the first onset to the last end, with the short silences in between.
  const lengths = phrases.map((phrase) => phrase.at(-1)!.off - phrase[0].on);
  lengths.forEach((length, index) => {
    if (length > LONGEST_BREATH)
      remarks.push(
        remarkOn(
          'rap.no_breath',
          `这一句有 ${length.toFixed(1)} 秒，中间没有换气的地方`,
          `This phrase lasts ${length.toFixed(1)} seconds without room for a breath`,
          phrases[index][0].note,
          trackId,
        ),
      );
  });
  for (const { note } of timed)
    if (!note.lyric?.text.trim())
      remarks.push(remarkOn('rap.no_words', '这个音节还没有词', 'This syllable has no words yet', note, trackId));

  const stresses = timed.map(({ note }) => note.flow?.stress ?? 0);
  const isOnBeat = ({ note }: (typeof timed)[number]) => {
    const beat = beatTicks(bars, note.bar);
    // The nudge is taken off first, so a syllable moved on purpose still counts by its place on
    // the grid. The distance is to the nearer beat: with 480 ticks a beat, 450 is 30 away from the
    // next one and within the limit of 40.
    const place = (note.onsetTickInBar - (note.flow?.nudge ?? 0)) % beat;
    return Math.min(place, beat - place) <= beat * NEAR;
  };
  // Each bar adds its own number of beats, so a change of metre within the range is counted right.
  const beats = Array.from({ length: endBar - startBar + 1 }, (_, index) => startBar + index).reduce(
    (sum, at) => sum + (barStartTick(bars, at + 1) - barStartTick(bars, at)) / beatTicks(bars, at),
    0,
  );
  const third = bars.ppq / 3;
  // Places on the quarter itself say nothing, as both grids have them. With 480 ticks a quarter,
  // 160 and 320 count and 240 does not. An even run of triplets has two thirds of its syllables
  // there; the grid is called triplet above one third.
  const onTriplets = timed.filter(({ note }) => {
    const place = (note.onsetTickInBar - (note.flow?.nudge ?? 0)) % bars.ppq;
    return place !== 0 && place % third === 0;
  }).length;
  const issues: Issue[] = remarks.map((one) => issueOf(one, lang));
  return {
    rapNotes: timed.length,
    drumHits: drumHits(song, startBar, endBar),
    ...(timed.length > 0 && { grid: onTriplets * 3 > timed.length ? 'triplet' : '16th' }),
    density: { syllables: timed.length, maxPerSecond, perBeat: timed.length / beats },
    breaths: { phrases: phrases.length, longestPhraseSeconds: Math.max(0, ...lengths) },
    stress: {
      weak: stresses.filter((stress) => stress === 0).length,
      secondary: stresses.filter((stress) => stress === 1).length,
      strong: stresses.filter((stress) => stress >= 2).length,
      strongOnBeat: timed.filter((one) => (one.note.flow?.stress ?? 0) >= 2 && isOnBeat(one)).length,
    },
    issueCounts: Object.fromEntries(
      [...Map.groupBy(issues, ({ code }) => code)].map(([code, all]) => [code, all.length]),
    ),
    issues,
  };
}
