/*
 * Finds the rests behind chosen notes and fills them with short notes whose lyric marks a breath
 * or a silent break. Each chosen note yields either a place in ticks or a text that says why there
 * is none. Places become notes grouped by bar and are added in one transaction, while the reasons
 * are reported as skipped. Rests are measured in seconds, but clips and the written notes are in
 * ticks.
 */
import { type BarNote, barAt, barStartTick, type Texts } from '@lumivane/core/music';
import Type from 'typebox';
import { oneOf, type Song, toolOf } from '../../engine/index.ts';
import { isBreath, type ScoreNote, type VocalScore, vocalScore } from './score.ts';
import { chooseNotes, namesOf, noteSelection } from './select.ts';

/** Seconds: a breath in a rest of bars is not drawn all through it. */
const LONGEST = 0.6;
const WORDS = { breath: 'AP', silent: 'SP' } as const;

/**
 * Ticks, with the end exclusive. The caller tells a place from a reason by the presence of start.
 */
interface Place {
  start: number;
  end: number;
}

/** The part of a rest, in ticks, that lies in one clip: notes can't be elsewhere. */
function within(song: Song, trackId: string, start: number, end: number): [number, number] | undefined {
  const clips = song.rowsOf('clips', trackId).map(({ startBar, endBar }) => {
    // endBar is inclusive, so a clip over bars 1 to 4 ends where bar 5 starts.
    return [barStartTick(song.bars, startBar), barStartTick(song.bars, endBar + 1)] as const;
  });
  const parts = clips.map(([from, to]): [number, number] => [Math.max(from, start), Math.min(to, end)]);
  // Where clips split the rest, the longest part wins. A rest from 1000 to 2000 with clips at 0 to
  // 1200 and 1500 to 4000 leaves 200 and 500 ticks, so the breath gets 1500 to 2000.
  return parts.filter(([from, to]) => from < to).sort((a, b) => b[1] - a[1])[0];
}

interface Wanted {
  minRestMs: number;
  lengthMs?: number | undefined;
}

/**
 * This text and the next are compared by identity in the tool, so they have to be returned as
 * these very objects, not as copies.
 */
const FOLLOWED: Texts = { zh: '下一个音紧跟着，没有休止', en: 'The next note follows without a rest' };
const LAST: Texts = { zh: '后面没有音了', en: 'No note follows' };

/** Where the breath after a note goes, or why there is none. */
function placeAfter(
  song: Song,
  trackId: string,
  { notes, tickAt }: VocalScore,
  after: ScoreNote,
  { minRestMs, lengthMs }: Wanted,
): Place | Texts {
  // Notes that begin while this one still sounds are passed over.
  const next = notes.find(({ start, note }) => start >= after.end && note.id !== after.note.id);
  if (!next) return LAST;
  if (isBreath(after) || isBreath(next)) return { zh: '这里已经有换气', en: 'There is a breath already' };
  const rest = next.from - after.to;
  if (rest <= 0) return FOLLOWED;
  if (rest * 1000 < minRestMs) {
    const ms = Math.round(rest * 1000);
    return { zh: `休止只有 ${ms} 毫秒`, en: `The rest lasts only ${ms} ms` };
  }
  // The breath can't outlast the rest. With no lengthMs, a rest of 2 s gets 0.6 s and one of 0.25
  // s is filled whole.
  const length = Math.min(rest, lengthMs === undefined ? LONGEST : lengthMs / 1000);
  // Counted back from the next note, so that the breath leads into it. The lower bound keeps a
  // rounded tick from reaching back into the note before.
  const place = within(song, trackId, Math.max(after.end, tickAt(next.from - length)), next.start);
  return place ? { start: place[0], end: place[1] } : { zh: '这里没有片段', en: 'There is no clip here' };
}

/** Breaths are notes of their own, so that they can be moved and taken away. */
export const insertBreathsTool = (lang: () => keyof Texts) =>
  toolOf({
    name: 'tessik_insert_breaths',
    category: 'edit',
    description: {
      zh: '在人声的休止里写换气：breath 听得见，silent 只断开。afterNoteIds 指定在哪些音之后，或者用 select 选范围；dryRun 只告诉会写在哪儿。',
      en: 'Writes breaths into the rests of a voice: breath can be heard, silent only parts the words. afterNoteIds names the notes before them, or select a range; dryRun only tells where they would go.',
    },
    fields: {
      trackId: Type.String(),
      mode: Type.Optional(oneOf('breath', 'silent')),
      strength: Type.Optional(Type.Number({ minimum: 0, maximum: 1 })),
      minRestMs: Type.Optional(Type.Number({ minimum: 0 })),
      lengthMs: Type.Optional(Type.Number({ minimum: 30, maximum: 2000 })),
      afterNoteIds: Type.Optional(Type.Array(Type.String())),
      select: Type.Optional(noteSelection),
      dryRun: Type.Optional(Type.Boolean()),
    },
    run(song, { trackId, mode = 'breath', strength = 0.5, minRestMs = 200, ...args }, { actor, label }) {
      const { lengthMs, afterNoteIds, select, dryRun = false } = args;
      const score = vocalScore(song, trackId);
      const placed: { afterNoteId: string; bar: number }[] = [];
      const skipped: { afterNoteId: string; reason: string }[] = [];
      const bars = new Map<number, BarNote[]>();
      for (const after of chooseNotes(song, score, afterNoteIds, select)) {
        const found = placeAfter(song, trackId, score, after, { minRestMs, lengthMs });
        const afterNoteId = after.note.id;
        if (!('start' in found)) {
          // Of a whole range nobody expects a breath after each word.
          if (afterNoteIds || (found !== FOLLOWED && found !== LAST))
            skipped.push({
              afterNoteId,
              reason: `${namesOf([after])[0]}${lang() === 'zh' ? '：' : ': '}${found[lang()]}`,
            });
          continue;
        }
        const { bar, tickInBar } = barAt(song.bars, found.start);
        // The breath takes over the pitch of the note before it, or 60 if that has none. Strength
        // becomes velocity with a floor of 1: 0.5 gives 64, and 0 gives 1.
        const note = {
          onsetTickInBar: tickInBar,
          durationTicks: found.end - found.start,
          midiPitch: after.note.midiPitch ?? 60,
          velocity: Math.max(1, Math.round(strength * 127)),
          lyric: { text: WORDS[mode] },
        };
        placed.push({ afterNoteId, bar });
        bars.set(bar, [...(bars.get(bar) ?? []), note]);
      }
      const written = [...bars].map(([barNumber, notes]) => ({ barNumber, notes }));
      // A dry run, or one that found no place, leaves the song alone and reports no issues.
      const done =
        dryRun || written.length === 0
          ? undefined
          : song.transact([{ cmd: 'addNotes', trackId, startBar: 1, endBar: song.bars.totalBars, bars: written }], {
              actor,
              label,
            });
      return { ok: true, dryRun, placed, skipped, issues: done?.commit?.issues ?? [] };
    },
  });
