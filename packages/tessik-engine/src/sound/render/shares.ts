import { availableParallelism } from 'node:os';
import { MASTER } from '@lumivane/core/music';
import { audibleStrips, outputOf } from '../mixer/index.ts';
import type { SongPlan, StripPlan } from '../plan/index.ts';
import type { RenderJob, Share } from './job.ts';
import { sumsBuffer } from './sums.ts';

/** Fewer tracks, or less sound, are not worth a thread that must first read its sound bank. */
const TRACKS_PER_THREAD = 3;
const WORTH_TRACK_SECONDS = 240;
const MOST_THREADS = 8;

/** Solos are the whole song's business: as mutes, each thread can hold to them by itself. */
function withoutSolos(strips: StripPlan[]): StripPlan[] {
  const audible = audibleStrips(strips);
  const silenced = (strip: StripPlan): StripPlan => ({
    ...strip,
    solo: false,
    mute: true,
    lanes: strip.lanes.filter(({ target }) => target.kind !== 'strip' || target.param !== 'mute'),
  });
  return strips.map((strip) => (audible.has(strip.id) ? { ...strip, solo: false } : silenced(strip)));
}

/** Tracks whose strip touches no other one but by what it sends on. */
function separateTracks({ tracks, strips }: SongPlan): string[] {
  const keys = new Set(strips.flatMap(({ inserts }) => inserts.flatMap(({ sidechain }) => sidechain?.strip ?? [])));
  const fed = new Set(strips.flatMap(({ output, sends }) => [output, ...sends.map(({ bus }) => bus)]));
  const byId = new Map(strips.map((strip) => [strip.id, strip]));
  return tracks
    .map(({ id }) => id)
    .filter((id) => !keys.has(id) && !fed.has(id) && !byId.get(id)?.inserts.some(({ sidechain }) => sidechain));
}

/** A muted track is silent in every output: it need not be played at all. */
const silent = (strip: StripPlan | undefined) =>
  strip?.mute === true && !strip.lanes.some(({ target }) => target.kind === 'strip' && target.param === 'mute');

function playedIn(plan: SongPlan): SongPlan {
  const strips = withoutSolos(plan.strips);
  const byId = new Map(strips.map((strip) => [strip.id, strip]));
  const keys = new Set(strips.flatMap(({ inserts }) => inserts.flatMap(({ sidechain }) => sidechain?.strip ?? [])));
  const tracks = plan.tracks.filter(({ id }) => keys.has(id) || !silent(byId.get(id)));
  return { ...plan, strips, tracks };
}

/** The recordings that somebody would miss in what is rendered. */
export function lostIn({ plan, from, to, outputs }: RenderJob): string[] {
  const { tracks } = playedIn(plan);
  const wanted = new Set(outputs.map(({ strip }) => strip));
  const isMix = [...wanted].some((id) => !plan.tracks.some((track) => track.id === id));
  const lost = tracks.flatMap(({ id, lost: own = [] }) => (isMix || wanted.has(id) ? own : []));
  return [...new Set(lost.filter(({ start, end }) => start < to && end > from).map(({ path }) => path))];
}

/** Divides a render among threads. The last share mixes what the others have played. */
export function sharesOf(job: RenderJob, cores = availableParallelism()): Share[] {
  const plan = playedIn(job.plan);
  const { strips, tracks } = plan;
  const byId = new Map(strips.map((strip) => [strip.id, strip]));
  const separate = separateTracks(plan);
  const master = byId.get(MASTER);
  const seconds = (job.to - job.from) / plan.sampleRate;
  const threads = Math.min(MOST_THREADS, cores - 1, Math.floor(separate.length / TRACKS_PER_THREAD));
  if (threads < 2 || seconds * separate.length < WORTH_TRACK_SECONDS)
    return [{ ...job, ...(master && { master }), plan, takes: [] }];

  const groups = Array.from({ length: threads }, (): string[] => []);
  // Those with the most notes first, each to the thread that has the least to do.
  const work = new Map(tracks.map(({ id, notes, clips }) => [id, notes.on.length + clips.length * 50 + 50]));
  const load = groups.map(() => 0);
  for (const id of separate.toSorted((a, b) => work.get(b)! - work.get(a)!)) {
    const least = load.indexOf(Math.min(...load));
    groups[least].push(id);
    load[least] += work.get(id)!;
  }
  const apart = new Set(separate);
  const mixed = strips.filter(({ id }) => !apart.has(id));
  const targets = new Set(
    strips
      .filter(({ id }) => apart.has(id))
      .flatMap((strip) => [outputOf(strip, byId), ...strip.sends.map(({ bus }) => bus)]),
  );
  const gathering = mixed
    .filter(({ id }) => targets.has(id))
    .map((strip): StripPlan => ({ ...strip, inserts: [], sends: [], lanes: [], gathers: true }));
  const shares = groups.map((group): Share => {
    const own = new Set(group);
    return {
      ...job,
      ...(master && { master }),
      plan: {
        ...plan,
        tracks: tracks.filter(({ id }) => own.has(id)),
        strips: [...strips.filter(({ id }) => own.has(id)), ...gathering],
      },
      outputs: job.outputs.filter(({ strip }) => own.has(strip)),
      gives: sumsBuffer(gathering.map(({ id }) => id)),
      takes: [],
    };
  });
  const mixing: Share = {
    ...job,
    ...(master && { master }),
    plan: { ...plan, tracks: tracks.filter(({ id }) => !apart.has(id)), strips: mixed },
    outputs: job.outputs.filter(({ strip }) => !apart.has(strip)),
    takes: shares.map(({ gives }) => gives!),
  };
  return [...shares, mixing];
}
