/*
 * Exports tracks and buses of a song as separate WAV files. The strips are chosen first and
 * rendered together over the same stretch, which makes all files equally long; then they are
 * encoded and saved one after the other. Names, outputs, rendered files and loudness are matched
 * by index alone, so their order must stay the same throughout. If one file fails, those already
 * saved are removed again.
 */
import { rm } from 'node:fs/promises';
import { resolve } from 'node:path';
import { fileNameOf, MASTER, REFUSALS, type Tables } from '@lumivane/core/music';
import Type from 'typebox';
import { type Context, inFolder, makeFolderFor, oneOf, refusal, toolOf } from '../engine/index.ts';
import { creditsOf } from './credits.ts';
import { encode } from './encoder.ts';
import { tellMissingSounds, told, withRendered } from './rendering.ts';

/** Tracks in their order, then buses. */
function stripsOf({ tracks, strips, project }: Tables): string[] {
  // The master is left out here, so a request that names nothing else ends in the refusal below.
  const buses = Object.values(strips).filter(({ id, kind }) => kind !== 'track' && id !== MASTER);
  // Ids in the track order that lack a track or a strip are skipped.
  return [...project._.trackOrder.filter((id) => tracks[id] && strips[id]), ...buses.map(({ id }) => id)];
}

export const stemsTool = (context: Context) =>
  toolOf({
    name: 'tessik_export_stems',
    category: 'heavy',
    description: {
      zh: '每条轨和总线各导出一个 24 位 WAV，长度相同，放进任何软件都对得齐。tap：post 为推子后，pre 为推子前。tracks、buses 不给就是全部。',
      en: 'Writes one 24-bit WAV for each track and bus, all of one length, so that they line up anywhere. tap: post is after the fader, pre before it. Without tracks and buses it takes all.',
    },
    pathParams: ['outDir'],
    fields: {
      outDir: Type.Optional(Type.String()),
      tap: Type.Optional(oneOf('post', 'pre')),
      withMasterFx: Type.Optional(Type.Boolean()),
      tracks: Type.Optional(Type.Array(Type.String())),
      buses: Type.Optional(Type.Array(Type.String())),
    },
    async run(song, { outDir = 'bounces/stems', tap = 'post', withMasterFx = false, tracks, buses }, call) {
      const { tables } = song;
      // Both lists fall into one set, and giving one of them limits the other: with only `tracks`
      // no bus is exported. An empty list also counts as given and names nothing.
      const named = tracks || buses ? new Set([...(tracks ?? []), ...(buses ?? [])]) : undefined;
      // The order is that of the song, not of the request. Unknown ids are dropped without a word
      // as long as something else is left.
      const strips = stripsOf(tables).filter((id) => !named || named.has(id));
      if (strips.length === 0) throw refusal(REFUSALS.notFound, '没有要导出的轨', 'There is no track to export');
      // Any of them may be deleted while they are rendered.
      const names = strips.map((id) => tables.tracks[id]?.name ?? tables.strips[id].name ?? id);
      // `measure` is what the loudness read for each file further down relies on.
      const outputs = strips.map((strip) => ({ strip, tap, measure: true, throughMaster: withMasterFx }));
      const folder = resolve(song.folder, outDir);
      return withRendered(
        context,
        song,
        call,
        () => ({ outputs }),
        async (rendered) => {
          await makeFolderFor(song, folder);
          const files: {
            path: string;
            format: string;
            loudness?: number | undefined;
            truePeak?: number | undefined;
            clips?: true;
          }[] = [];
          try {
            for (const [index, name] of names.entries()) {
              const { sampleRate } = rendered.plan;
              const job = {
                file: rendered.files[index],
                frames: rendered.frames,
                sampleRate,
                output: { bitDepth: 24 },
              } as const;
              // Numbers keep the files in song order when sorted by name: the third gets 03. From
              // the hundredth on they have three digits.
              const number = String(index + 1).padStart(2, '0');
              const path = await inFolder(folder, `${number} ${fileNameOf(name, 'Track')}`, '.wav');
              await context.ports.save(path, await encode(job, call.signal));
              const { integrated, truePeak, clipped } = rendered.loudness[index]!;
              const levels = { loudness: told(integrated), truePeak: told(truePeak) };
              // Added only after the save is done, because the clean-up deletes just what is
              // listed here. `clips` is present only if at least one sample clipped.
              files.push({ path, format: 'wav', ...levels, ...(clipped > 0 && { clips: true }) });
            }
          } catch (error) {
            // Whoever finds some of the stems would take them for all.
            for (const { path } of files) await rm(path, { force: true });
            // Thrown on after the clean-up, so the caller gets the first error and no list of
            // files.
            throw error;
          }
          // Reached only when all stems are written, so what is missing isn't told for an export
          // that failed.
          const missing = tellMissingSounds(context, song, rendered.plan);
          return { outDir: folder, files, ...missing, credits: await creditsOf(context, song) };
        },
      );
    },
  });
