/*
 * Renders one track to a WAV file in the project's folder and then either plays that file in the
 * track's place or turns the track into an audio track that holds it. `bounce` does the rendering
 * and saving, and `oneFreeze` makes the changes to the song as transactions. Between the two the
 * song may be edited, so its version is compared before anything is changed. `freezeTool` wraps
 * this in a queue, because two runs at once would each change the version the other relies on.
 */
import { once } from 'node:events';
import { join, relative, sep } from 'node:path';
import { type Command, fileNameOf, REFUSALS } from '@lumivane/core/music';
import Type from 'typebox';
import {
  type Context,
  inFolder,
  makeFolderFor,
  oneOf,
  refusal,
  type Song,
  type Tool,
  toolOf,
} from '../engine/index.ts';
import { keepSound } from '../sound/index.ts';
import { encode } from './encoder.ts';
import { withRendered } from './rendering.ts';

/** The track's sound after its effects and before its fader, as a file in the project's folder. */
async function bounce(context: Context, song: Song, id: string, call: Parameters<typeof withRendered>[2]) {
  const outputs = [{ strip: id, tap: 'pre' as const }];
  return withRendered(
    context,
    song,
    call,
    ({ tracks, strips }) => {
      // Silence would take the place of the notes, and what an effect lacks would be lacking for good.
      const { missing: [file] = [], ownVoice } = tracks.find((track) => track.id === id) ?? {};
      const inserts = strips.find((strip) => strip.id === id)?.inserts ?? [];
      // A bypassed effect isn't heard, so its missing file doesn't stop the render.
      const response = inserts.find(({ missing, bypass }) => missing && !bypass)?.missing;
      if (file !== undefined)
        throw refusal(
          REFUSALS.fileMissing,
          `这条轨的乐器文件找不到了：${file}`,
          `The file of this track's instrument is missing: ${file}`,
        );
      if (ownVoice) throw refusal(ownVoice.code, ownVoice.message.zh, ownVoice.message.en);
      if (response !== undefined)
        throw refusal(
          REFUSALS.fileMissing,
          `这条轨的效果缺了文件，或者读不出来：${response}`,
          `A file of this track's effects is missing or can't be read: ${response}`,
        );
      return { outputs };
    },
    async ({ files, frames, plan }) => {
      const folder = join(song.folder, 'bounces');
      await makeFolderFor(song, folder);
      const path = await inFolder(folder, fileNameOf(song.tables.tracks[id].name, 'Track'), '.wav');
      const output = { bitDepth: '32f' } as const;
      // Neither gain nor trim is passed: the file has to be as long as the render, since a commit
      // places it at tick 0. 32-bit floats also keep peaks above full scale, which the fader may
      // still bring down.
      const wav = await encode({ file: files[0], frames, sampleRate: plan.sampleRate, output }, call.signal);
      await context.ports.save(path, wav);
      // Stored relative to the song's folder and with forward slashes on every platform:
      // `bounces\Bass.wav` becomes `bounces/Bass.wav`.
      const place = relative(song.folder, path).split(sep).join('/');
      return { path: place, sampleRate: plan.sampleRate, lengthSamples: frames };
    },
  );
}

/** What the undo history calls these. */
const STEPS = {
  unfreeze: { zh: '解冻轨道', en: 'Unfreeze a track' },
  commit: { zh: '把轨道变成录音', en: 'Turn a track into a recording' },
};

const oneFreeze = (context: Context) =>
  toolOf({
    name: 'tessik_freeze_track',
    category: 'heavy',
    description: {
      zh: 'freeze：先渲染好再播放，省处理器，内容暂时不能改；unfreeze：恢复；commit：把轨道变成一段录音。',
      en: 'freeze: plays a rendered file, which saves work, and refuses edits meanwhile; unfreeze: takes that back; commit: turns the track into a recording.',
    },
    fields: { trackId: Type.String(), action: oneOf('freeze', 'unfreeze', 'commit') },
    async run(song, { trackId, action }, call) {
      const { tracks, strips, project } = song.tables;
      const track = tracks[trackId];
      if (!track) throw refusal(REFUSALS.notFound, '这条轨已经不在了', 'This track no longer exists');
      const frozen = project._.mixer?.strips?.[trackId]?.frozenPath;
      const label = action === 'freeze' ? call.label : STEPS[action][context.lang()];
      const transact = (commands: Command[]) => song.transact(commands, { actor: call.actor, label });
      const setFrozen = (path: string | null): Command => ({
        cmd: 'mixer',
        op: { op: 'setFrozen', stripId: trackId, path },
      });
      if (action === 'unfreeze') {
        // A track that isn't frozen gets no transaction, so no empty step is added, and the answer
        // is the same.
        if (frozen) transact([setFrozen(null)]);
        return { ok: true, frozen: false };
      }
      // Freezing twice gives back the file there is, without another render. A commit of a frozen
      // track does go on to render.
      if (action === 'freeze' && frozen) return { ok: true, frozen: true, path: frozen };
      // Taken before the render, which can last long. An edit made meanwhile would be missing from
      // the file, and a commit would then delete notes that were never rendered.
      const { version } = song;
      const { path, ...length } = await bounce(context, song, trackId, call);
      if (song.version !== version)
        throw refusal(
          REFUSALS.versionConflict,
          '渲染的时候工程改过了，请再来一次',
          'The song was changed while it was rendered: try again',
        );
      if (action === 'freeze') {
        transact([setFrozen(path)]);
        return { ok: true, frozen: true, path };
      }
      keepSound(song, path, track);
      const clips = song.rowsOf('clips', trackId).map(({ id }) => id);
      const recordings = song.rowsOf('audioClips', trackId).map(({ id }) => id);
      // All in one transaction, so the track is never left half turned over. The freeze is lifted
      // first, as a frozen track refuses edits. Old clips and recordings go because the new file
      // holds their sound, and inserts go because it was taken after them: left in place, they
      // would be heard twice. The fader stays as it is, since the sound was taken before it.
      transact([
        ...(frozen ? [setFrozen(null)] : []),
        ...(clips.length > 0 ? [{ cmd: 'deleteClips', clipIds: clips } as const] : []),
        ...(recordings.length > 0 ? [{ cmd: 'deleteAudioClips', audioClipIds: recordings } as const] : []),
        ...(strips[trackId].inserts ?? []).map(
          ({ id }) => ({ cmd: 'removeInsert', stripId: trackId, insertId: id }) as const,
        ),
        {
          cmd: 'updateTrack',
          trackId,
          kind: 'audio',
          instrument: null,
          ...(track.voiceConversion && { voiceConversion: null }),
        },
        { cmd: 'addAudioClip', trackId, startTick: 0, path, ...length },
      ]);
      const lyrics = track.kind === 'vocal';
      const note = { zh: '没有带过去：', en: 'Not carried over: ' }[context.lang()];
      const words = { zh: '歌词', en: 'lyrics' }[context.lang()];
      return { ok: true, frozen: false, path, notCarried: lyrics ? [words] : [], note };
    },
  });

/** One after the other: each changes the song, under the hands of any that would render meanwhile. */
export function freezeTool(context: Context): Tool {
  const tool = oneFreeze(context);
  let last: Promise<unknown> = Promise.resolve();
  return {
    ...tool,
    run(song, args, call) {
      // A call that is cancelled while it waits fails at once and never starts its run.
      const done = Promise.race([last, once(call.signal, 'abort')]).then(() => {
        call.signal.throwIfAborted();
        return tool.run(song, args, call);
      });
      // Waits for `last` as well as `done`: if A runs and a waiting B is cancelled, B is done
      // early, but C must still wait for A. `allSettled` never rejects, so a run that fails
      // doesn't block those after it.
      last = Promise.allSettled([last, done]);
      return done;
    },
  };
}
