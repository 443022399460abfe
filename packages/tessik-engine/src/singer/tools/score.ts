import {
  type ControlPointRow,
  DEFAULT_PPQ,
  type NoteRow,
  PROJECT_ROW,
  REFUSALS,
  secondsAt,
  tempoSegments,
  tickAtSeconds,
} from '@lumivane/core/music';
import { refusal, type Song } from '../../engine/index.ts';
import { type PlacedPhrase, phrasesOf } from '../phrases.ts';

/** A note of a voice in time, and the phrase to which it belongs. */
export interface ScoreNote {
  note: NoteRow;
  /** In ticks and in seconds. */
  start: number;
  end: number;
  from: number;
  to: number;
  placed: PlacedPhrase;
}

export interface VocalScore {
  phrases: PlacedPhrase[];
  /** In the order of time. */
  notes: ScoreNote[];
  secondsOf(tick: number): number;
  tickAt(seconds: number): number;
}

/** Breaths and rests are notes too, but nobody sings them. */
export const isBreath = ({ note }: Pick<ScoreNote, 'note'>): boolean =>
  /^(?:AP|SP|br\d*|R)$/i.test(note.lyric?.text.trim() ?? '');

/** The points of one of a voice's lanes, in the order of time, also while it is switched off. */
export function expressionPoints(song: Song, trackId: string, param: string): ControlPointRow[] {
  const lane = song
    .rowsOf('lanes', trackId)
    .find(({ target }) => target.kind === 'expression' && target.param === param);
  return lane ? song.rowsOf('controlPoints', lane.id).sort((a, b) => a.tick - b.tick || (a.id < b.id ? -1 : 1)) : [];
}

/** A vocal track as it is sung. `without` leaves out a lane. */
export function vocalScore(song: Song, trackId: string, without?: string): VocalScore {
  const { tables, bars } = song;
  const track = tables.tracks[trackId];
  if (!track) throw refusal(REFUSALS.notFound, '这条轨已经不在了', 'This track no longer exists');
  if (track.kind !== 'vocal')
    throw refusal(REFUSALS.badRequest, '这条轨不是人声轨', 'This is not a vocal track', `track:${trackId}`);
  const { timelineMap, metadata } = tables.project[PROJECT_ROW];
  const ppq = metadata.ppq || DEFAULT_PPQ;
  const tempo = tempoSegments(timelineMap, bars);
  const secondsOf = (tick: number) => secondsAt(tempo, tick, ppq);
  const rows = song.rowsOf('clips', trackId).flatMap((clip) => song.rowsOf('notes', clip.id));
  const lanes = song.rowsOf('lanes', trackId).flatMap(({ target, off }) => {
    const isHeard = target.kind === 'expression' && target.param !== without && !off;
    return isHeard ? { target, points: expressionPoints(song, trackId, target.param) } : [];
  });
  const phrases = phrasesOf({
    notes: rows,
    lanes,
    bars,
    secondsOf,
    singer: { ...(metadata.primaryLanguage && { language: metadata.primaryLanguage }) },
  });
  const byId = new Map(rows.map((note) => [note.id, note]));
  const notes = phrases.flatMap((placed) =>
    placed.notes.map(({ id, startTick: start, endTick: end }): ScoreNote => {
      return { note: byId.get(id)!, start, end, from: secondsOf(start), to: secondsOf(end), placed };
    }),
  );
  return {
    phrases,
    notes: notes.sort((a, b) => a.start - b.start),
    secondsOf,
    tickAt: (seconds) => Math.round(tickAtSeconds(tempo, seconds, ppq)),
  };
}
