/*
 * Keeps a song's list of reference tracks and compares the rendered mix with one of them. Both
 * tools measure references through `profileOf`, which shares one map of profiles, so a file
 * measured when the list is set needn't be measured again for a comparison of the whole file.
 * Setting the list measures first and changes the song last; comparing leaves the song as it is.
 */
import { statSync } from 'node:fs';
import { basename, extname, relative, sep } from 'node:path';
import { barStartTick, MASTER, PROJECT_ROW, REFUSALS, type Reference, sampleOfTick } from '@lumivane/core/music';
import Type from 'typebox';
import { told, withRendered } from '../delivery/index.ts';
import { type Call, type Context, oneOf, refusal, type Song, type Tool, toolOf } from '../engine/index.ts';
import type { Profile } from './jobs/index.ts';
import { soundAt } from './places.ts';
import { work } from './work.ts';

const { Optional: optional } = Type;
const MOST_REFERENCES = 12;
const MOST_REGIONS = 24;

const region = Type.Object({
  id: Type.String(),
  name: optional(Type.String()),
  startSec: Type.Number({ minimum: 0 }),
  endSec: Type.Number({ minimum: 0 }),
  mixBars: optional(Type.Object({ startBar: Type.Integer({ minimum: 1 }), endBar: Type.Integer({ minimum: 1 }) })),
});

/** In the project's own folder by a name that moves with it. */
function pathFor({ folder }: Song, path: string): string {
  // With the folder `/songs/a`, `/songs/a/refs/x.wav` becomes `refs/x.wav`. A path outside begins
  // with `..`, or comes back unchanged from another Windows drive, and is kept whole.
  const inside = relative(folder, path);
  return inside.startsWith('..') || inside === path ? path : inside.split(sep).join('/');
}

const referencesOf = ({ tables }: Song): Reference[] => tables.project[PROJECT_ROW].metadata.references ?? [];

/** Differences of tone, not of loudness: each band is told against its own whole. */
const between = (mix: Profile, ref: Profile, pick: (profile: Profile) => number | undefined) => ({
  mix: told(pick(mix)),
  ref: told(pick(ref)),
});

export function referenceTools(context: Context): Tool[] {
  /** By file and place, since references stay as they are. */
  const profiles = new Map<string, Promise<Profile>>();

  // An empty `place` measures the whole file; `from` and `to` are seconds in it. The place is part
  // of the key, so a region and the whole file are held apart.
  async function profileOf(song: Song, { path }: Reference, place: { from?: number; to?: number }, call: Call) {
    const file = soundAt(context, song, path);
    const { size, mtimeMs } = statSync(file);
    const key = JSON.stringify([file, size, mtimeMs, place]);
    const known = profiles.get(key);
    if (known) return known;
    const made = work('profile', { path: file, ...place }, call);
    // The promise is stored before it settles, so a second request that comes while the job runs
    // waits for the same one.
    profiles.set(key, made);
    // A failed measurement is forgotten, so a later call tries again. The caller still gets the
    // failure through `made`.
    made.catch(() => profiles.delete(key));
    return made;
  }

  const setReferences = toolOf({
    name: 'tessik_set_references',
    category: 'edit',
    description: {
      zh: '整个替换参考曲列表。已有的给 id，新的给 path；段落 regions 把参考曲里的一段（秒）对上工程里的小节。',
      en: 'Replaces the list of reference tracks. Those that are there are named by id, new ones by path; regions tie a stretch of the reference (in seconds) to bars of the song.',
    },
    pathParams: ['references[].path'],
    fields: {
      references: Type.Array(
        Type.Object({
          id: optional(Type.String()),
          name: optional(Type.String()),
          path: optional(Type.String()),
          regions: optional(Type.Array(region, { maxItems: MOST_REGIONS })),
        }),
        { maxItems: MOST_REFERENCES },
      ),
    },
    // Builds the new list, measures every entry, checks that the old list still stands, and only
    // then replaces it in one command.
    async run(song, args, call) {
      const before = referencesOf(song);
      const references: Reference[] = [];
      for (const { id, name, path, regions } of args.references) {
        const known = before.find((one) => one.id === id);
        // A known id without a path keeps its file; with a path it gets the new file, but keeps
        // its name and regions unless those are given too.
        const given = path ?? known?.path;
        if (given === undefined)
          throw refusal(REFUSALS.badRequest, '新的参考曲要给 path', 'A new reference needs a path');
        // One that is gone from the disk may stay on the list.
        const place = given === known?.path ? given : pathFor(song, soundAt(context, song, given));
        // Ids of the old list count as taken even if their entry is being dropped. With `ref1` and
        // `ref2` there before, keeping `ref1` and adding two gives `ref3` and `ref4`.
        const taken = new Set([...references, ...before].map((one) => one.id));
        let number = 1;
        while (taken.has(`ref${number}`)) number++;
        references.push({
          id: id ?? `ref${number}`,
          name: name ?? known?.name ?? basename(place, extname(place)),
          path: place,
          ...((regions ?? known?.regions) && {
            regions: (regions ?? known?.regions ?? []).map((one) => ({ ...one, name: one.name ?? '' })),
          }),
        });
      }
      // A failure becomes undefined instead of ending the whole call, because a listed file that
      // is gone may stay on the list.
      const measured = await Promise.all(
        references.map((reference) => profileOf(song, reference, {}, call).catch(() => undefined)),
      );
      // Cancelling is swallowed by the catch above as well. Without this check it would look like
      // a file that can't be played.
      call.signal.throwIfAborted();
      // Only ids that weren't on the list before are refused for want of a profile; known ones are
      // returned as `missing`.
      const fresh = references.find(
        (reference, index) => !measured[index] && !before.some(({ id }) => id === reference.id),
      );
      if (fresh)
        throw refusal(
          REFUSALS.fileFormat,
          `这个文件里没有能放的声音：${basename(fresh.path)}`,
          `There is no sound in this file that can be played: ${basename(fresh.path)}`,
        );
      // Measuring takes time, and the song may be edited meanwhile. Since the command replaces the
      // whole list, going on would drop that edit. Nothing is awaited between this check and the
      // change.
      if (JSON.stringify(referencesOf(song)) !== JSON.stringify(before))
        throw refusal(
          REFUSALS.versionConflict,
          '参考曲列表刚刚被别人改了，请再试一次',
          'Somebody has changed the references meanwhile; try again',
        );
      song.transact([{ cmd: 'setMetadata', references }], { actor: call.actor, label: call.label });
      return {
        references: references.map((reference, index) => {
          // `Promise.all` keeps the order of its input, so the same index belongs to the same
          // reference.
          const profile = measured[index];
          if (!profile) return { ...reference, missing: true };
          const { seconds, loudness, truePeak } = profile;
          return { ...reference, durationSec: seconds, loudness: told(loudness), truePeak: told(truePeak) };
        }),
      };
    },
  });

  const compare = toolOf({
    name: 'tessik_compare_reference',
    category: 'read',
    description: {
      zh: '渲染混音，和参考曲比响度、动态、宽度和各频段（每段相对各自的整体，所以和总响度无关）。tap：post_master 母带后，pre_master 母带前。',
      en: 'Renders the mix and compares it with a reference: loudness, dynamics, width, and bands of the spectrum (each against its own whole, so the level plays no part). tap: post_master or pre_master, with or without the master’s effects.',
    },
    fields: {
      referenceId: Type.String(),
      tap: optional(oneOf('post_master', 'pre_master')),
      regionId: optional(Type.String()),
      startBar: optional(Type.Integer({ minimum: 1 })),
      endBar: optional(Type.Integer({ minimum: 1 })),
    },
    // Measures the reference, renders the same kind of stretch from the mix, measures that with
    // the same job, and sets the two side by side.
    async run(song, { referenceId, tap = 'post_master', regionId, ...given }, call) {
      const reference = referencesOf(song).find(({ id }) => id === referenceId);
      if (!reference) throw refusal(REFUSALS.notFound, '没有这首参考曲', 'There is no such reference');
      const stretch = reference.regions?.find(({ id }) => id === regionId);
      // Each end is chosen by itself: the argument, then the region's bars, then the whole song.
      // With a region on bars 9 to 16 and `startBar` 12, bars 12 to 16 are compared.
      const { startBar = stretch?.mixBars?.startBar ?? 1, endBar = stretch?.mixBars?.endBar ?? song.bars.totalBars } =
        given;
      if (endBar < startBar) throw refusal(REFUSALS.outOfRange, '结束小节在开始之前', 'The bars end before they begin');
      const place = stretch ? { from: stretch.startSec, to: stretch.endSec } : {};
      const ref = await profileOf(song, reference, place, call);
      // Read before rendering begins, so the answer names the version the bars were counted in.
      const { version, bars } = song;
      const mix = await withRendered(
        context,
        song,
        call,
        (plan) => {
          const at = (bar: number) => Math.round(sampleOfTick(plan.time, barStartTick(bars, bar)));
          // The tap stays at the master's output in both cases. For `pre_master` a copy of the
          // plan has the master's inserts emptied, while the strip's other settings still count.
          const strips = plan.strips.map((strip) =>
            tap === 'pre_master' && strip.id === MASTER ? { ...strip, inserts: [] } : strip,
          );
          // The range runs to the start of the bar after the last one, so bars 1 to 4 end where
          // bar 5 begins. No tail is asked for, which keeps sound after those bars out of the
          // figures.
          return {
            plan: { ...plan, strips },
            outputs: [{ strip: MASTER, tap: 'post' }],
            range: { from: at(startBar), to: at(endBar + 1), tailSeconds: 0 },
          };
        },
        ({ files, plan }) => work('profile', { rendered: files[0], sampleRate: plan.sampleRate }, call),
      );
      // Bands are paired by name, whereas the points of the spectrum are paired by index and so
      // rely on both profiles listing the same frequencies in the same order.
      const refBands = new Map(ref.bands.map((band) => [band.name, band]));
      return {
        version,
        bars: { startBar, endBar },
        bands: mix.bands.map(({ name, db, width }) => ({
          name,
          mixDb: told(db),
          refDb: told(refBands.get(name)?.db),
          mixWidth: told(width),
          refWidth: told(refBands.get(name)?.width),
        })),
        spectrum: mix.spectrum.map(({ hz, db }, index) => ({
          hz,
          mixDb: told(db),
          refDb: told(ref.spectrum[index]?.db),
        })),
        loudness: between(mix, ref, ({ loudness }) => loudness),
        truePeak: between(mix, ref, ({ truePeak }) => truePeak),
        peakToLoudness: between(mix, ref, ({ truePeak, loudness }) => truePeak - loudness),
        crest: between(mix, ref, ({ crest }) => crest),
        width: between(mix, ref, ({ width }) => width),
        lowCorrelation: between(mix, ref, ({ lowCorrelation }) => lowCorrelation),
      };
    },
  });

  return [setReferences, compare];
}
