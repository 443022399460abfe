/*
 * Places, changes, copies, splits and removes sounds on audio tracks. A command pairs the schema
 * of its fields with a run, which reads rows through the edit, refuses what doesn't fit and puts
 * the changed rows back. Starts are held in ticks, but offsets and lengths in samples of the
 * source, so splitting has to convert by tempo. Moving or copying a clip on its own track also
 * hands its span to carrySpans, so that the automation under it goes along.
 */
import { type AudioClipRow, type AudioCommand, REFUSALS, relaid, sourceSecondsAt } from '@lumivane/core/music';
import Type from 'typebox';
import { refusal } from '../../engine/index.ts';
import { type Commands, type Edit, withFields } from '../edit.ts';
import {
  deltaTicks,
  each,
  erasable,
  flag,
  id,
  ids,
  levelDb,
  list,
  optional,
  pair,
  path,
  record,
  text,
  tick,
} from '../schemas.ts';
import { carrySpans } from './automation.ts';
import { removeAudioClip } from './tracks.ts';

const samples = Type.Integer({ minimum: 0, maximum: 1e12 });
/**
 * At least one sample, so that no clip is empty; splitAudioClip keeps to this as well.
 */
const length = Type.Integer({ minimum: 1, maximum: 1e12 });
const sampleRate = Type.Number({ minimum: 1000, maximum: 1_000_000 });
const loopMode = record({ sourceBpm: Type.Number({ minimum: 10, maximum: 1000 }), followTempo: flag });
const take = record({
  id,
  path,
  sampleRate,
  offsetSamples: samples,
  lengthSamples: length,
  startTick: tick,
  name: optional(text),
});
const seconds = Type.Number({ minimum: 0, maximum: 1e6 });
/** Of what is changed here, a later version's own fields stay. */
const retuning = Type.Object({
  startSeconds: seconds,
  endSeconds: seconds,
  cents: optional(Type.Number({ minimum: -4800, maximum: 4800 })),
  steady: optional(Type.Number({ minimum: 0, maximum: 1 })),
  gainDb: optional(levelDb),
  glideMs: optional(Type.Number({ minimum: 0, maximum: 1000 })),
  legato: optional(flag),
});
const places = optional(list(seconds, { maxItems: 20_000 }));
/**
 * Shared by two commands: adding wraps these as optional, updating as erasable.
 */
const extras = {
  loopMode,
  gainDb: levelDb,
  tuning: list(retuning, { maxItems: 20_000 }),
  noteMarks: Type.Object({ cuts: places, joins: places, resynth: places }),
  timing: list(pair(seconds), { maxItems: 40_000 }),
  takes: list(take, { maxItems: 1000 }),
  comp: list(record({ tick, takeId: id }), { maxItems: 10_000 }),
};

function trackForSound(edit: Edit, trackId: string): void {
  if (edit.need('tracks', trackId).kind === 'audio') return;
  const where = `track:${trackId}`;
  throw refusal(REFUSALS.badRequest, '只有音频轨能放声音', 'Only an audio track holds sound', where);
}

/**
 * The Set drops ids named twice, so a clip isn't copied or removed a second time.
 */
const clipsOf = (edit: Edit, clipIds: readonly string[]) =>
  [...new Set(clipIds)].map((one) => edit.need('audioClips', one));

/**
 * Describes a clip's place for carrySpans. All of it is in ticks, with `by` as the signed distance
 * to go.
 */
const spanOf = (edit: Edit, clip: AudioClipRow, by: number) => ({
  trackId: clip.trackId,
  start: clip.startTick,
  end: edit.endOfSound(clip),
  by,
});

export const audioCommands: Commands<AudioCommand['cmd']> = {
  addAudioClip: {
    fields: {
      trackId: id,
      startTick: tick,
      path,
      id: optional(id),
      ...each({ sampleRate, offsetSamples: samples, lengthSamples: length, ...extras }, optional),
    },
    // The schema lets rate and length be missing so that the refusal here can name the file.
    // Taking `cmd` out keeps the command's name from landing in the row.
    run(edit, { cmd: _, path: file, sampleRate: rate, lengthSamples, offsetSamples = 0, ...fields }) {
      trackForSound(edit, fields.trackId);
      if (rate === undefined || lengthSamples === undefined)
        throw refusal(REFUSALS.fileMissing, `读不了这个音频：${file}`, `This sound can't be read: ${file}`);
      const source = { path: file, sampleRate: rate };
      const clipId = edit.freeId('audioClips', fields.id);
      // The id stands after the spread, so the one from freeId replaces whatever `fields` held.
      edit.put('audioClips', { ...fields, id: clipId, source, lengthSamples, offsetSamples });
    },
  },

  updateAudioClip: {
    fields: {
      audioClipId: id,
      ...each(
        {
          trackId: id,
          startTick: tick,
          offsetSamples: samples,
          lengthSamples: length,
          source: record({ path, sampleRate }),
        },
        optional,
      ),
      ...each(extras, erasable),
    },
    run(edit, { cmd: _, audioClipId, startTick, ...fields }) {
      const clip = edit.need('audioClips', audioClipId);
      if (fields.trackId) trackForSound(edit, fields.trackId);
      const to = startTick ?? clip.startTick;
      // A trackId that names the clip's present track counts as staying.
      const stays = (fields.trackId ?? clip.trackId) === clip.trackId;
      // Whoever trims the beginning moves the start too, and leaves the sound where it is.
      const moves = to !== clip.startTick && fields.offsetSamples === undefined;
      // Automation goes along unless the setting is explicitly false; a song without mixer state
      // or without the setting counts as on. A clip moved from tick 960 to 1920 gives a distance
      // of 960.
      if (moves && stays && edit.store.project.mixer?.automationFollowsClips !== false)
        carrySpans(edit, [spanOf(edit, clip, to - clip.startTick)], false);
      // When trimming, or with the start unchanged, the row just takes `to` as its start and
      // relaid is not asked.
      const [laid] = moves ? relaid([clip], () => to, edit.store.time).clips : [{ ...clip, startTick: to }];
      // The given fields go on last, so a length sent along wins over what relaid worked out.
      edit.put('audioClips', withFields(laid, fields));
    },
  },

  duplicateAudioClips: {
    fields: { audioClipIds: ids, deltaTicks, toTrackId: optional(id) },
    run(edit, { audioClipIds, deltaTicks: by, toTrackId }) {
      if (toTrackId !== undefined) trackForSound(edit, toTrackId);
      const clips = clipsOf(edit, audioClipIds);
      // With a target track named, automation stays behind. Copying leaves the points under the
      // originals in place, unless they lie where the copies land.
      if (toTrackId === undefined && edit.store.project.mixer?.automationFollowsClips !== false)
        carrySpans(
          edit,
          clips.map((clip) => spanOf(edit, clip, by)),
          true,
        );
      // A start of exactly 0 is fine: a clip at 480 may be copied by -480, but not by -960.
      const early = clips.find((clip) => clip.startTick + by < 0);
      if (early)
        throw refusal(
          REFUSALS.outOfRange,
          '片段不能移到歌的开头之前',
          'A clip cannot begin before the song',
          `track:${early.trackId}/clip:${early.id}`,
        );
      // A copy gets a fresh id and stays on its original's track if no other is named.
      for (const clip of relaid(clips, (at) => at + by, edit.store.time).clips)
        edit.put('audioClips', { ...clip, id: edit.freeId('audioClips'), trackId: toTrackId ?? clip.trackId });
    },
  },

  splitAudioClip: {
    fields: { audioClipId: id, atTick: tick },
    run(edit, { audioClipId, atTick }) {
      const clip = edit.need('audioClips', audioClipId);
      const { tempo, ppq } = edit.store.time;
      // Counts from the clip's own beginning, not the file's: 1.5 seconds in at 48000 samples a
      // second is 72000.
      const cut = Math.round(sourceSecondsAt(clip, atTick, tempo, ppq) * clip.source.sampleRate);
      // A cut at either edge would leave one half without samples.
      if (cut <= 0 || cut >= clip.lengthSamples)
        throw refusal(
          REFUSALS.outOfRange,
          '分割处不在片段里面',
          'The place to split at lies outside of the clip',
          `track:${clip.trackId}/clip:${audioClipId}`,
        );
      // The left half keeps the id. With an offset of 1000, a length of 100000 and a cut at 72000,
      // it keeps 72000 samples, and the right half gets offset 73000 and length 28000.
      edit.put('audioClips', { ...clip, lengthSamples: cut });
      edit.put('audioClips', {
        ...clip,
        id: edit.freeId('audioClips'),
        startTick: atTick,
        offsetSamples: clip.offsetSamples + cut,
        lengthSamples: clip.lengthSamples - cut,
      });
    },
  },

  deleteAudioClips: {
    fields: { audioClipIds: ids },
    run(edit, { audioClipIds }) {
      for (const clip of clipsOf(edit, audioClipIds)) removeAudioClip(edit, clip.id);
    },
  },
};
