import { existsSync } from 'node:fs';
import { basename, resolve } from 'node:path';
import { type Command, type InstrumentSetting, REFUSALS } from '@lumivane/core/music';
import Type from 'typebox';
import { type Context, oneOf, refusal, type Tool, toolOf } from '../engine/index.ts';
import { readPresets } from '../sound/index.ts';
import { listAssets, namedFor } from './assets.ts';
import { mountedFolders } from './shelf.ts';

const optional = Type.Optional;
const MOUNTABLE = ['synth', 'sf2', 'sfz', 'one_shot'] as const;

export function assetTools(context: Context): Tool[] {
  const { libraryRoot } = context.options;

  const listTool = toolOf({
    name: 'tessik_list_assets',
    category: 'read',
    description: {
      zh: '列出能用的音源：内置音色（type 为 synth，带 program 和 bank，bank 128 是鼓组），以及工程文件夹和音源库里的 SF2、SFZ 和采样。用 tessik_mount_asset 装到轨道上。',
      en: 'Lists the sounds there are: the built-in ones (type synth, with program and bank; bank 128 holds the drum kits), and the SF2, SFZ and sample files in the project folder and the sound library. tessik_mount_asset puts one on a track.',
    },
    fields: {
      dirs: optional(Type.Array(Type.String(), { description: 'Only these folders' })),
      builtin: optional(Type.Boolean({ description: 'false leaves out the built-in sounds' })),
      types: optional(Type.Array(oneOf(...MOUNTABLE))),
    },
    pathParams: ['dirs'],
    run: async ({ folder }, query) => ({
      assets: await listAssets({ folder, libraryRoot, mounts: await mountedFolders(context) }, query),
    }),
  });

  const mountTool = toolOf({
    name: 'tessik_mount_asset',
    category: 'edit',
    description: {
      zh: '让一条乐器轨用某个音源发声。不给 trackId 时新建一条轨。内置音色：type 为 synth，给 program（0–127），鼓组再给 bank 128。文件：type 和 path 照 tessik_list_assets 给的写。',
      en: 'Lets an instrument track play a sound; without trackId it makes a new track. Built-in: type synth with program (0–127), and bank 128 for drum kits. A file: type and path as tessik_list_assets gives them.',
    },
    fields: {
      trackId: optional(Type.String()),
      type: oneOf(...MOUNTABLE),
      path: optional(Type.String()),
      program: optional(Type.Integer({ minimum: 0, maximum: 127 })),
      bank: optional(Type.Integer({ minimum: 0, maximum: 16_383 })),
    },
    pathParams: ['path'],
    run(song, { trackId, type, path, program, bank }, { actor, label }) {
      const numbers = { ...(program !== undefined && { program }), ...(bank !== undefined && { bank }) };
      let instrument: InstrumentSetting = { engine: 'synth', ...numbers };
      let name = readPresets().find((one) => one.program === (program ?? 0) && one.bank === (bank ?? 0))?.name;
      if (type !== 'synth') {
        if (!path) throw refusal(REFUSALS.badRequest, '要给出 path', 'path is missing');
        const file = resolve(song.folder, path);
        if (!existsSync(file))
          throw refusal(REFUSALS.fileMissing, `找不到文件：${path}`, `The file is not there: ${path}`);
        instrument = { engine: type, ...numbers, asset: namedFor({ folder: song.folder, libraryRoot }, file) };
        name = basename(file).replace(/\.[^.]+$/, '');
      }
      const command: Command = trackId
        ? { cmd: 'updateTrack', trackId, kind: 'instrument', instrument }
        : { cmd: 'addTrack', track: { kind: 'instrument', instrument, ...(name && { name }) } };
      const { commit } = song.transact([command], { actor, label });
      const created = commit?.outputs[0].created.find(({ table }) => table === 'tracks');
      return { trackId: trackId ?? created?.id };
    },
  });

  return [listTool, mountTool];
}
