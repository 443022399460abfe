import { cleanLibraryArgs, type LibraryReply } from '@lumivane/core/music';
import Type from 'typebox';
import { type Context, oneOf, type Tool, toolOf } from '../engine/index.ts';
import { answerOf, type Verbs } from './verbs/index.ts';

/** The two tools by which agents ask the library; they change nothing in it. */
export function catalogueTools(context: Context, verbs: Verbs): Tool[] {
  const ask = (verb: string, args: Record<string, unknown>, project: string, call: Parameters<typeof answerOf>[4]) =>
    answerOf(context, verbs, verb, { args: cleanLibraryArgs('tessik_library', args), project, actor: 'agent:' }, call);

  return [
    toolOf({
      name: 'tessik_library',
      category: 'read',
      description: {
        zh: '查资源库。op：list（level 是 pack 或 instrument，query、families、sort、limit）、details（pack）、favorites、recents、missing（工程缺的音源）、audit、credits、usage、locations。',
        en: 'Asks the sound library. op: list (level pack or instrument, query, families, sort, limit), details (pack), favorites, recents, missing (sounds that the song lacks), audit, credits, usage, locations.',
      },
      fields: {
        op: Type.String(),
        level: Type.Optional(oneOf('pack', 'instrument')),
        query: Type.Optional(Type.String()),
        families: Type.Optional(Type.Array(Type.String())),
        sort: Type.Optional(oneOf('name', 'size', 'recent')),
        limit: Type.Optional(Type.Integer({ minimum: 1, maximum: 1000 })),
        pack: Type.Optional(Type.String()),
        entry: Type.Optional(Type.String()),
      },
      run: ({ id }, { op, limit = 40, ...args }, call): Promise<LibraryReply> => ask(op, { ...args, limit }, id, call),
    }),
    toolOf({
      name: 'tessik_install_asset',
      category: 'edit',
      description: {
        zh: '这个引擎没有可以下载的音源目录，总是回答 no_source：请用户把音源文件夹加到资源库。',
        en: 'This engine has no catalogue to download from and always answers no_source: ask the user to add a folder of sounds to the library.',
      },
      fields: { pack: Type.String(), instruments: Type.Optional(Type.Array(Type.String())) },
      run: ({ id }, args, call): Promise<LibraryReply> => ask('install', args, id, call),
    }),
  ];
}
