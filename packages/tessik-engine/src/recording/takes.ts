import { randomUUID } from 'node:crypto';
import {
  type AudioClipRow,
  audioClipEndTick,
  type Command,
  PROJECT_ROW,
  playheadTick,
  sampleOfTick,
  sourceSecondsAt,
  type Take,
  type TimeMap,
  tempoSegments,
  tickOfSample,
} from '@lumivane/core/music';
import type { Song } from '../engine/index.ts';
import type { Pass, RecordedFile, Session } from './session.ts';

/** A pass that was stopped right after it began is kept as a take, but doesn't sound. */
const SHORTEST_SECONDS = 0.5;
/** A file ends where recording was stopped, often in the middle of a sound. Its clip ends so much sooner: cut, it fades. */
const SPARE_SECONDS = 0.001;

interface Piece {
  take: Take;
  round: number;
  from: number;
  to: number;
}

/** What of a pass is to be recorded. */
export function inRange({ from, to }: Pick<Pass, 'from' | 'to'>, [first, last]: Session['range']): [number, number] {
  return [Math.max(from, first), Math.min(to, last ?? Number.POSITIVE_INFINITY)];
}

function pieceOf(
  { path, startMs }: RecordedFile,
  frames: number,
  pass: Pass,
  { sampleRate, latencyMs, range }: Session,
  time: TimeMap,
): Piece | undefined {
  // The frame in which the song's first sample would lie.
  const zero = ((pass.zeroMs + latencyMs - startMs) * sampleRate) / 1000;
  const [first, last] = inRange(pass, range);
  const from = Math.max(first, -zero);
  const to = Math.min(last, frames - zero - SPARE_SECONDS * sampleRate);
  const startTick = Math.max(0, Math.ceil(playheadTick(time, from) - 1e-6));
  const start = sampleOfTick(time, startTick);
  const offsetSamples = Math.max(0, Math.round(start + zero));
  const lengthSamples = Math.round(to - start);
  if (lengthSamples < 1) return undefined;
  return {
    take: { id: randomUUID(), path, sampleRate, offsetSamples, lengthSamples, startTick },
    round: pass.round,
    from: start,
    to,
  };
}

/** Which take sounds from where on: at every place the newest. */
function compOf(pieces: readonly Piece[], time: TimeMap): { tick: number; takeId: string }[] {
  const lengthOf = (wanted: number) =>
    pieces.reduce((sum, { round, from, to }) => sum + (round === wanted ? to - from : 0), 0);
  const long = pieces.filter(({ round }) => lengthOf(round) >= SHORTEST_SECONDS * time.sampleRate);
  const heard = long.length > 0 ? long : pieces;
  const edges = [...new Set(heard.flatMap(({ from, to }) => [from, to]))].sort((a, b) => a - b);
  const comp: { tick: number; takeId: string }[] = [];
  for (const edge of edges.slice(0, -1)) {
    const piece = heard.findLast(({ from, to }) => from <= edge && edge < to);
    if (!piece || comp.at(-1)?.takeId === piece.take.id) continue;
    comp.push({ tick: Math.round(tickOfSample(time, edge)), takeId: piece.take.id });
  }
  return comp;
}

/**
 * Makes room for a recording. What lay there becomes a take of the new clip, and its ends stay where they stick out.
 * Loops that follow the tempo go on beneath.
 */
function clearUnder(song: Song, trackId: string, start: number, end: number): { commands: Command[]; takes: Take[] } {
  const { timelineMap, metadata } = song.tables.project[PROJECT_ROW];
  const segments = tempoSegments(timelineMap, song.bars);
  const commands: Command[] = [];
  const takes: Take[] = [];
  const frameAt = (clip: AudioClipRow, tick: number) =>
    Math.round(sourceSecondsAt(clip, tick, segments, metadata.ppq) * clip.source.sampleRate);
  for (const clip of song.rowsOf('audioClips', trackId)) {
    const clipEnd = audioClipEndTick(clip, segments, metadata.ppq);
    if (clip.loopMode?.followTempo || clipEnd <= start || clip.startTick >= end) continue;
    const { source, offsetSamples, lengthSamples, takes: own, comp, tuning, noteMarks, timing, id } = clip;
    const from = Math.max(clip.startTick, start);
    const skipped = frameAt(clip, from);
    const kept = { path: source.path, sampleRate: source.sampleRate, startTick: from };
    const rest = { offsetSamples: offsetSamples + skipped, lengthSamples: lengthSamples - skipped };
    if (own && own.length > 0) takes.push(...own);
    else if (rest.lengthSamples > 0) takes.push({ id: randomUUID(), name: '1', ...kept, ...rest });
    if (clipEnd > end) {
      const cut = frameAt(clip, end);
      const after = { offsetSamples: offsetSamples + cut, lengthSamples: lengthSamples - cut };
      if (after.lengthSamples > 0)
        commands.push({
          cmd: 'addAudioClip',
          trackId,
          startTick: end,
          path: source.path,
          sampleRate: source.sampleRate,
          ...after,
          ...(clip.gainDb !== undefined && { gainDb: clip.gainDb }),
          ...(tuning && { tuning }),
          ...(noteMarks && { noteMarks }),
          ...(timing && { timing }),
          ...(own && { takes: own }),
          ...(comp && { comp }),
        });
    }
    if (clip.startTick < start) commands.push({ cmd: 'updateAudioClip', audioClipId: id, lengthSamples: skipped });
    else commands.push({ cmd: 'deleteAudioClips', audioClipIds: [id] });
  }
  return { commands, takes };
}

/** What puts a recorded file on its track: a clip, whose takes are the passes. */
export function audioCommands(
  song: Song,
  time: TimeMap,
  session: Session,
  file: RecordedFile,
  frames: number,
): Command[] {
  const pieces = session.passes.flatMap((pass) => pieceOf(file, frames, pass, session, time) ?? []);
  if (pieces.length === 0) return [];
  const from = Math.min(...pieces.map((piece) => piece.from));
  const to = Math.max(...pieces.map((piece) => piece.to));
  const startTick = Math.min(...pieces.map(({ take }) => take.startTick));
  const under = clearUnder(song, file.trackId, startTick, Math.ceil(playheadTick(time, to)));
  const newest = pieces.at(-1)!.take;
  // Pieces of one round have one name.
  const before = new Set(under.takes.map(({ name, id }) => name ?? id)).size;
  const named = pieces.map(({ take, round }) => ({ ...take, name: `${before + round}` }));
  const takes = [...under.takes, ...named];
  const [{ take: first }] = pieces;
  return [
    ...under.commands,
    {
      cmd: 'addAudioClip',
      trackId: file.trackId,
      startTick,
      path: (pieces.length === 1 ? newest : first).path,
      sampleRate: session.sampleRate,
      offsetSamples: first.offsetSamples,
      lengthSamples: Math.max(1, Math.round(to - from)),
      ...(takes.length > 1 && { takes, comp: compOf(pieces, time) }),
    },
  ];
}
