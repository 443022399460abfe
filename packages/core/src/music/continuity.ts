import type { AudioClipRow, Take } from './rows.ts';
import { type BarMap, barAt, barStartTick, secondsAt, type TempoSegment, tickAtSeconds } from './timeline.ts';

/** Where the bars of a song begin, and how fast it is. */
export interface SongTime {
  bars: BarMap;
  tempo: TempoSegment[];
  ppq: number;
}

type Time = Pick<SongTime, 'tempo' | 'ppq'>;

/** The same place of the same bar in a song with other bars. */
export function inSameBar(before: BarMap, after: BarMap, tick: number): number {
  const { bar, tickInBar } = barAt(before, tick);
  return barStartTick(after, bar) + tickInBar;
}

const NEAR_SECONDS = 0.002;

/** The seconds of a clip's sound that pass along the song's ticks. */
function clockOf({ loopMode }: AudioClipRow, { tempo, ppq }: Time) {
  if (loopMode?.followTempo) {
    const perTick = 60 / (loopMode.sourceBpm * ppq);
    return { at: (tick: number) => tick * perTick, tickAt: (seconds: number) => seconds / perTick };
  }
  return {
    at: (tick: number) => secondsAt(tempo, tick, ppq),
    tickAt: (seconds: number) => tickAtSeconds(tempo, seconds, ppq),
  };
}

const secondsOf = ({ lengthSamples, source }: AudioClipRow) => lengthSamples / source.sampleRate;

interface Recording {
  path: string;
  /** When its first sample would be heard, had all of it been laid into the song. */
  begun: number;
}

function recordingsOf(clip: AudioClipRow, time: Time): Recording[] {
  const { at } = clockOf(clip, time);
  const { source, startTick, offsetSamples, takes = [] } = clip;
  return [{ ...source, startTick, offsetSamples }, ...takes].map((one) => ({
    path: one.path,
    begun: at(one.startTick) - one.offsetSamples / one.sampleRate,
  }));
}

/** Wider than any two ticks. */
const STRIP_SECONDS = 0.01;

/** The clip that each one continues: with the same recording, right where that one ends. */
function continuedBy(clips: readonly AudioClipRow[], time: Time): Map<AudioClipRow, AudioClipRow> {
  const places = clips.map((clip) => {
    const { at } = clockOf(clip, time);
    const start = at(clip.startTick);
    const { followTempo, sourceBpm } = clip.loopMode ?? {};
    const clock = followTempo ? sourceBpm : undefined;
    return { clip, clock, start, end: start + secondsOf(clip), tick: at(clip.startTick + 1) - start };
  });
  const stripOf = (seconds: number) => Math.floor(seconds / STRIP_SECONDS);
  const byEnd = Map.groupBy(places, ({ end }) => stripOf(end));
  const found = new Map<AudioClipRow, AudioClipRow>();
  for (const { clip, clock, start, tick } of places) {
    const strip = stripOf(start);
    // Both starts were rounded to ticks, which are longer the slower the song is there.
    const near = [strip, strip - 1, strip + 1]
      .flatMap((one) => byEnd.get(one) ?? [])
      .filter((other) => other.clock === clock && Math.abs(other.end - start) < 0.75 * (tick + other.tick));
    const own = near.length > 0 ? recordingsOf(clip, time) : [];
    const before = near.find(
      (other) =>
        other.clip.startTick < clip.startTick &&
        recordingsOf(other.clip, time).some(({ path, begun }) =>
          own.some(
            (one) => one.path === path && Math.abs(one.begun - begun) < Math.max(NEAR_SECONDS, tick + other.tick),
          ),
        ),
    );
    if (before) found.set(clip, before.clip);
  }
  return found;
}

/** The clips that begin while another of their track still sounds. */
export function overlapping(clips: readonly AudioClipRow[], time: Time): AudioClipRow[] {
  return [...Map.groupBy(clips, ({ trackId }) => trackId).values()].flatMap((own) => {
    let end = 0;
    return own
      .toSorted((a, b) => a.startTick - b.startTick)
      .filter((clip) => {
        const { at, tickAt } = clockOf(clip, time);
        const last = end;
        end = Math.max(end, tickAt(at(clip.startTick) + secondsOf(clip)));
        // Both ends may have been rounded.
        return clip.startTick < last - 1;
      });
  });
}

/** A take as it lies at another tick; what would sound before the song is left out of it. */
function takeAt(take: Take, tick: number, time: Time): Take {
  const startTick = Math.max(0, tick);
  const late = Math.round(
    (secondsAt(time.tempo, startTick, time.ppq) - secondsAt(time.tempo, tick, time.ppq)) * take.sampleRate,
  );
  const left = Math.min(late, take.lengthSamples - 1);
  return { ...take, startTick, offsetSamples: take.offsetSamples + left, lengthSamples: take.lengthSamples - left };
}

/**
 * Clips at other ticks, or in another tempo. What went on without a break goes on so, and takes lie and change where they
 * did in their sound. `following` are those that lie elsewhere therefore.
 */
export function relaid(
  clips: readonly AudioClipRow[],
  movedTo: (tick: number) => number,
  before: Time,
  after = before,
): { clips: AudioClipRow[]; following: AudioClipRow[] } {
  const continued = continuedBy(clips, before);
  /** Where a clip's sound begins, exactly, and the first clip of those that go on with each other. */
  const places = new Map<AudioClipRow, { at: number; first: AudioClipRow; firstAt: number }>();
  const following: AudioClipRow[] = [];
  const laid = clips
    .toSorted((a, b) => a.startTick - b.startTick)
    .map((clip): AudioClipRow => {
      const { at, tickAt } = clockOf(clip, after);
      const last = continued.get(clip);
      const lastPlace = last && places.get(last);
      const moved = movedTo(clip.startTick);
      const begins = lastPlace ? lastPlace.at + secondsOf(last) : at(moved);
      const place = { at: begins, first: lastPlace?.first ?? clip, firstAt: lastPlace?.firstAt ?? begins };
      places.set(clip, place);
      const startTick = lastPlace ? Math.round(tickAt(begins)) : moved;
      const old = clockOf(clip, before);
      const inSound = (tick: number) =>
        Math.round(tickAt(place.firstAt + old.at(tick) - old.at(place.first.startTick)));
      const { takes, comp } = clip;
      const laid = {
        ...clip,
        startTick,
        ...(takes && { takes: takes.map((take) => takeAt(take, inSound(take.startTick), after)) }),
        ...(comp && { comp: comp.map((turn) => ({ ...turn, tick: Math.max(0, inSound(turn.tick)) })) }),
      };
      if (startTick !== moved) following.push(laid);
      return laid;
    });
  return { clips: laid, following };
}
