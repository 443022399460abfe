/*
 * Provides the tools that list sounds, put one on a track and measure a singer's range. The type
 * and path that the list gives are what the other two take. Instruments are resolved to a file or
 * a synth program, singers are looked up and checked first, and both end in a single edit of the
 * track. Problems that stop the sound from being used are thrown before that edit, while lesser
 * ones come back beside the result.
 */
import { existsSync } from 'node:fs';
import { basename, resolve } from 'node:path';
import { type Command, type InstrumentSetting, REFUSALS, type TrackRow } from '@lumivane/core/music';
import Type from 'typebox';
import { type Context, issueOf, oneOf, refusal, type Song, type Tool, type ToolCall, toolOf } from '../engine/index.ts';
import { unmadeSounds } from '../samplers/index.ts';
import {
  BUILT_IN_VOICE_FOLDER,
  bankOf,
  describeVoice,
  lackOfSinger,
  measureRange,
  SINGING_FAILED,
  type VoiceDescription,
} from '../singer/index.ts';
import { readPresets } from '../sound/index.ts';
import { isSinger, listAssets, namedFor, singerNamed } from './assets.ts';
import { mountedFolders } from './shelf.ts';

const optional = Type.Optional;
/**
 * What can be put on a track. The list also takes "voicebank" and "amp" as filters, which the
 * mounting tool does not accept.
 */
const MOUNTABLE = ['synth', 'sf2', 'sfz', 'one_shot', 'utau', 'diffsinger'] as const;
/** Where tools name the voice that comes with the engine, as they do no place outside of the song's folder. */
const BUILT_IN = 'builtin';

/** The rules for agents' paths may have put the name behind the song's folder. */
function placeOfSinger({ folder }: Song, path: string): string {
  // In a song at /song, both "builtin" and "/song/builtin" mean the voice of the engine, but only
  // while nothing exists there. A real folder of that name wins.
  const place = resolve(folder, path);
  return place === resolve(folder, BUILT_IN) && !existsSync(place) ? BUILT_IN_VOICE_FOLDER : place;
}

type Edit = Pick<ToolCall, 'actor' | 'label'>;

/**
 * What is asked of a singer. An undefined path means the built-in voice, and an undefined speaker
 * leaves the choice as it is or open.
 */
interface Singer {
  type: VoiceDescription['type'];
  path: string | undefined;
  speaker: string | undefined;
  effort: Pick<NonNullable<NonNullable<TrackRow['vocal']>['diffsinger']>, 'predictorSteps' | 'pitchExpr'>;
}

/** Gives a track its sound, or makes one with it. */
function assign(
  song: Song,
  trackId: string | undefined,
  source: Pick<TrackRow, 'kind' | 'instrument' | 'vocalBackend' | 'vocal'>,
  name: string | undefined,
  edit: Edit,
) {
  // The name is used only for a new track; a track that exists keeps its own when its sound
  // changes.
  const command: Command = trackId
    ? { cmd: 'updateTrack', trackId, ...source }
    : { cmd: 'addTrack', track: { ...source, ...(name && { name }) } };
  const { commit } = song.transact([command], edit);
  // The caller can't know the id of a new track, so it is read from what the edit created.
  const created = commit?.outputs[0].created.find(({ table }) => table === 'tracks');
  return { trackId: trackId ?? created?.id };
}

export function assetTools(context: Context): Tool[] {
  const { libraryRoot } = context.options;

  const listTool = toolOf({
    name: 'tessik_list_assets',
    category: 'read',
    description: {
      zh: '列出能用的音源：内置音色（type 为 synth，带 program 和 bank，bank 128 是鼓组），工程文件夹和音源库里的 SF2、SFZ 和采样，以及歌手（type 为 utau 或 diffsinger，带语言、音域和说话人）。用 tessik_mount_asset 装到轨道上。吉他箱头的模型（type 为 amp）是效果：插入 {"type": "custom", "kind": "tessik.nam", "assetPath": …}。',
      en: 'Lists the sounds there are: the built-in ones (type synth, with program and bank; bank 128 holds the drum kits), the SF2, SFZ and sample files in the project folder and the sound library, and the singers (type utau or diffsinger, with languages, range and speakers). tessik_mount_asset puts one on a track. Models of guitar amps (type amp) are effects: the insert {"type": "custom", "kind": "tessik.nam", "assetPath": …}.',
    },
    fields: {
      dirs: optional(Type.Array(Type.String(), { description: 'Only these folders' })),
      builtin: optional(Type.Boolean({ description: 'false leaves out the built-in sounds' })),
      types: optional(Type.Array(oneOf(...MOUNTABLE, 'voicebank', 'amp'))),
    },
    pathParams: ['dirs'],
    // The user's folders are read on each call, so one that was just added or removed counts at
    // once.
    async run({ folder }, query) {
      const assets = await listAssets({ folder, libraryRoot, mounts: await mountedFolders(context) }, query);
      // The path in a pack alone would be looked for in the song's folder.
      return {
        assets: assets.map((one) => (one.pack && one.path !== BUILT_IN ? { ...one, path: one.absolutePath } : one)),
      };
    },
  });

  const mountTool = toolOf({
    name: 'tessik_mount_asset',
    category: 'edit',
    description: {
      zh: '让一条轨用某个音源发声。不给 trackId 时新建一条轨。内置音色：type 为 synth，给 program（0–127），鼓组再给 bank 128。文件和歌手：type 和 path 照 tessik_list_assets 给的写。',
      en: 'Lets a track play a sound; without trackId it makes a new track. Built-in: type synth with program (0–127), and bank 128 for drum kits. A file or a singer: type and path as tessik_list_assets gives them.',
    },
    fields: {
      trackId: optional(Type.String()),
      type: oneOf(...MOUNTABLE),
      path: optional(Type.String()),
      program: optional(Type.Integer({ minimum: 0, maximum: 127 })),
      bank: optional(Type.Integer({ minimum: 0, maximum: 16_383 })),
      speaker: optional(Type.String({ description: 'One of the speakers of a singer' })),
      predictorSteps: optional(
        Type.Integer({ minimum: 1, maximum: 100, description: 'diffsinger: steps for the pitch, usually 20' }),
      ),
      pitchExpr: optional(
        Type.Number({ minimum: 0, maximum: 2, description: 'diffsinger: how lively the pitch is, usually 1' }),
      ),
    },
    pathParams: ['path'],
    // Everything not named here lands in `effort` and from there in the settings for diffsinger. A
    // new field of the tool must be taken out by name, or it is stored there too.
    async run(song, { trackId, type, path, program, bank, speaker, ...effort }, { actor, label }) {
      if (isSinger(type)) return mountSinger(song, trackId, { type, path, speaker, effort }, { actor, label });
      // Numbers that were not given stay out of the setting altogether, instead of being written
      // as undefined.
      const numbers = { ...(program !== undefined && { program }), ...(bank !== undefined && { bank }) };
      let instrument: InstrumentSetting = { engine: 'synth', ...numbers };
      let unmade: string[] = [];
      // For the name, missing numbers count as 0: program 5 without a bank looks for the preset 5
      // in bank 0. If none fits, a new track gets no name from here.
      let name = readPresets().find((one) => one.program === (program ?? 0) && one.bank === (bank ?? 0))?.name;
      if (type !== 'synth') {
        if (!path) throw refusal(REFUSALS.badRequest, '要给出 path', 'path is missing');
        const file = resolve(song.folder, path);
        // Checked before the edit, so a wrong path leaves the song untouched.
        if (!existsSync(file))
          throw refusal(REFUSALS.fileMissing, `找不到文件：${path}`, `The file is not there: ${path}`);
        instrument = { engine: type, ...numbers, asset: namedFor({ folder: song.folder, libraryRoot }, file) };
        // Only the last ending goes: "Grand.v2.sf2" gives the name "Grand.v2".
        name = basename(file).replace(/\.[^.]+$/, '');
        // Sounds that can't be made don't prevent the mounting; they are only named in a warning
        // afterwards.
        if (type === 'sfz') unmade = unmadeSounds(file);
      }
      const mounted = assign(song, trackId, { kind: 'instrument', instrument }, name, { actor, label });
      if (unmade.length === 0) return mounted;
      const warning = {
        zh: `这件乐器里有合成的波形，放不出声音：${unmade.join('、')}`,
        en: `Generated waves of this instrument can’t be played and stay silent: ${unmade.join(', ')}`,
      };
      return { ...mounted, warnings: [warning[context.lang()]] };
    },
  });

  // Puts a singer on a track, or changes the settings of the one that is there. What the track
  // already holds is kept only if the singer stays the same.
  async function mountSinger(
    song: Song,
    trackId: string | undefined,
    { type, path = BUILT_IN, speaker, effort }: Singer,
    call: Edit,
  ) {
    const { vocal } = song.tables.tracks[trackId ?? ''] ?? {};
    const { voicebank: own } = vocal ?? {};
    // The place of the singer that the track has now; without a track there is none to compare
    // with.
    const present = trackId && bankOf(context, song, trackId);
    // Who changes only a number names the singer as the track does.
    const isNamed = own !== undefined && (path === own.path || path === `${own.packId}:`);
    // A singer from a pack is stored with a path inside that pack, which would lead elsewhere if
    // resolved against the song's folder. So when the call names the track's own singer, its known
    // place is used.
    const place = present && isNamed ? present : placeOfSinger(song, path);
    const isSame = place === present;
    const voice = await describeVoice(place);
    // Covers both an empty place and a singer of another type, such as the built-in voice asked
    // for as diffsinger.
    if (voice?.type !== type)
      throw refusal(REFUSALS.fileMissing, `这里没有这种歌手：${path}`, `There is no such singer here: ${path}`);
    if (speaker && !voice.speakers.some(({ name }) => name === speaker))
      throw refusal(REFUSALS.notFound, `这位歌手没有“${speaker}”`, `This singer has no “${speaker}”`);
    // For the same singer the stored entry is reused untouched, so changing a number does not
    // rewrite how the singer is named.
    const voicebank = isSame ? own : singerNamed({ folder: song.folder, libraryRoot }, place);
    // A speaker of the former singer may not exist in the new one, so it is carried over only when
    // the singer stays.
    const chosen = speaker ?? (isSame ? vocal?.speaker : undefined);
    // New values go over the old ones: with 20 steps and a liveliness of 1 stored, a call with
    // only pitchExpr 1.5 keeps the 20. For another singer the old settings are dropped.
    const diffsinger = { ...(isSame && vocal?.diffsinger), ...effort };
    const sung = {
      voicebank,
      ...(chosen && { speaker: chosen }),
      ...(Object.keys(diffsinger).length > 0 && { diffsinger }),
    };
    const mounted = assign(song, trackId, { kind: 'vocal', vocalBackend: type, vocal: sung }, voice.name, call);
    // Asked after the edit, because a singer that lacks something is still put on the track; the
    // caller learns of it as a warning.
    const lack = type === 'diffsinger' ? await lackOfSinger(place) : undefined;
    if (!lack) return mounted;
    const issue = issueOf({ code: SINGING_FAILED, severity: 'warn', message: lack }, context.lang());
    return { ...mounted, issues: [issue] };
  }

  const probeTool = toolOf({
    name: 'tessik_probe_voicebank',
    category: 'read',
    description: {
      zh: '量一位录音做的歌手（type 为 utau）唱得好的音域。path 照 tessik_list_assets 给的写。',
      en: 'Measures how low and how high a recorded singer (type utau) sings well. path as tessik_list_assets gives it.',
    },
    fields: { path: Type.String(), speaker: optional(Type.String()) },
    pathParams: ['path'],
    async run(song, { path }) {
      const place = placeOfSinger(song, path);
      const started = performance.now();
      // The two don't depend on each other, so they run together, and the time covers both.
      const [voice, range] = await Promise.all([describeVoice(place), measureRange(place)]);
      // Rounded to whole milliseconds and then given in seconds: 1234.6 ms becomes 1.235.
      const seconds = Math.round(performance.now() - started) / 1000;
      // Each entry is either a text in both languages or a value that is not an object, which the
      // filter on the result drops. Several can hold at once, such as unreadable names and no
      // pitch.
      const warnings = [
        !voice && { zh: '这里没有歌手。', en: 'There is no singer here.' },
        voice?.type === 'diffsinger' && {
          zh: '用训练好的模型唱的歌手，音域量不出来。',
          en: 'The range of a singer of trained networks can’t be measured.',
        },
        voice?.type === 'utau' &&
          voice.languages.length === 0 && {
            zh: '它的录音名不是假名、罗马字或拼音，没法用来唱。',
            en: 'Its recordings are named in neither kana, romaji nor pinyin, so nothing can be sung with them.',
          },
        voice?.type === 'utau' && !range && { zh: '录音里听不出音高。', en: 'Its recordings have no pitch.' },
      ];
      // Without a measured range the field is left out, and the warnings tell why.
      return {
        ...(range && { range: { low: range.low, high: range.high } }),
        seconds,
        warnings: warnings.filter((one) => typeof one === 'object').map((one) => one[context.lang()]),
      };
    },
  });

  return [listTool, mountTool, probeTool];
}
