/*
 * Renders a clip made of several takes into one stereo WAV and points the clip at that file. The
 * clip is planned into pieces as for playback, played block by block into memory, and saved in the
 * project's recordings folder. Only then is the clip changed, in one transaction, after a check
 * that nobody edited it during the wait. Clips without such a composition, and those that follow
 * the tempo, are left alone and reported as ok.
 */
import { basename, extname, join, relative, sep } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { PROJECT_ROW, REFUSALS, sampleOfTick } from '@lumivane/core/music';
import Type from 'typebox';
import { type Context, inFolder, makeFolderFor, refusal, type Tool, toolOf } from '../engine/index.ts';
import { materialsOf } from '../material/index.ts';
import { encodeWav } from '../signal/index.ts';
import { ClipPlayer, planAudioClip, plannerOf } from '../sound/index.ts';
import { clipAt } from './sampler-tools.ts';

const FRAMES = 128;
/** Others get their turn after so many blocks. */
const BLOCKS = 2000;

/** Makes one recording of a clip that was put together from several takes: its notes can then be edited. */
export const takesTool = (context: Context): Tool =>
  toolOf({
    name: 'tessik_join_takes',
    category: 'heavy',
    description: {
      zh: '把由几遍录音拼成的片段合成一段录音，听起来一样，之后才能逐个音修。原来的录音文件都在。',
      en: 'Turns a clip that was put together from several takes into one recording that sounds the same: then its notes can be edited. The files of the takes stay.',
    },
    fields: { audioClipId: Type.String() },
    async run(song, { audioClipId }, call) {
      const { clip } = clipAt(song, audioClipId);
      if (!clip.comp?.length || clip.loopMode?.followTempo) return { ok: true, version: song.version, issues: [] };
      const { ppq, sampleRate } = song.tables.project[PROJECT_ROW].metadata;
      const time = plannerOf(context, song).timeOf(song.tables);
      // The clip keeps its gain after the change, so rendering it in would apply it twice.
      const { gainDb: _, ...plain } = clip;
      const missing = new Set<string>();
      const pieces = await materialsOf(context).complete(song, call.signal, (find) =>
        planAudioClip(plain, time, ppq, (request) => {
          const found = find(request);
          // Paths are noted on the side, so that the refusal below can name the file.
          if (found === 'missing') missing.add(request.path);
          return found;
        }),
      );
      const [lost] = missing;
      if (lost !== undefined)
        throw refusal(
          REFUSALS.fileMissing,
          `这一遍录音的文件找不到了：${lost}`,
          `The file of this take is missing: ${lost}`,
        );
      const start = Math.round(sampleOfTick(time, clip.startTick));
      // Pieces may begin before the clip itself, and the recording must hold that part too.
      const first = Math.min(start, ...pieces.map((piece) => piece.start));
      const frames = Math.max(...pieces.map(({ start, length }) => start + length)) - first;
      // The last block is rendered whole, so the buffers need room past the end: 300 frames take
      // three blocks, which reach 384.
      const left = new Float32Array(frames + FRAMES);
      const right = new Float32Array(frames + FRAMES);
      const player = new ClipPlayer();
      player.update(pieces);
      // The turn given to others is also where a cancelled call stops. 2000 blocks are 256000
      // frames, a little over five seconds of sound at 48 kHz.
      for (let at = 0, block = 1; at < frames; at += FRAMES, block++) {
        player.render(left, right, at, FRAMES, first + at);
        if (block % BLOCKS > 0) continue;
        await setImmediate();
        call.signal.throwIfAborted();
        call.progress(at / frames);
      }
      player.close();
      const lead = start - first;
      const samples = new Float32Array(2 * frames);
      // The gain undoes that fade beforehand. With a lead of 3 the first samples get 4, 2 and 4/3,
      // and from the clip's start on it is 1.
      for (let i = 0; i < frames; i++) {
        // Right before its start the clip will fade in again.
        const gain = i < lead ? (lead + 1) / (i + 1) : 1;
        samples[2 * i] = gain * left[i];
        samples[2 * i + 1] = gain * right[i];
      }
      const folder = join(song.folder, 'recordings');
      await makeFolderFor(song, folder);
      const path = await inFolder(folder, basename(clip.source.path, extname(clip.source.path)), '.wav');
      // The raised lead can go beyond full scale, which 32-bit float samples hold without
      // clipping.
      await context.ports.save(path, encodeWav(samples, { sampleRate, channels: 2 }, { bitDepth: '32f' }));
      // Compares the row object itself with the one read at the beginning, since rendering and
      // saving gave others time to edit.
      if (song.tables.audioClips[clip.id] !== clip)
        throw refusal(
          REFUSALS.versionConflict,
          '合成的时候片段改过了，请再来一次',
          'The clip was changed meanwhile: try again',
        );
      // The offset skips the lead, so the clip still starts at the same tick. The takes and the
      // edits made on them go, as the row now describes a single recording.
      song.transact(
        [
          {
            cmd: 'updateAudioClip',
            audioClipId: clip.id,
            source: { path: relative(song.folder, path).split(sep).join('/'), sampleRate },
            offsetSamples: lead,
            lengthSamples: Math.max(1, frames - lead),
            takes: null,
            comp: null,
            tuning: null,
            noteMarks: null,
            timing: null,
          },
        ],
        { actor: call.actor, label: call.label },
      );
      return { ok: true, version: song.version, issues: [] };
    },
  });
