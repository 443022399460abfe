/*
 * Gives agents two tools that put their questions to the verbs of the library. Each tool declares
 * its fields as a schema, takes the project from the `id` that its `run` receives, and leaves the
 * rest to `ask`, which calls `answerOf` with the actor `agent:`. The first tool lets the agent
 * name the verb; the second is bound to `install`.
 */
import type { LibraryReply } from '@lumivane/core/music';
import Type from 'typebox';
import { type Context, oneOf, type Tool, toolOf } from '../engine/index.ts';
import { answerOf, type LibraryHandlers } from './verbs/index.ts';

/** The two tools by which agents ask the library; they change nothing in it. */
export function catalogueTools(context: Context, verbs: LibraryHandlers): Tool[] {
  // The type of `call` is taken from the fifth parameter of `answerOf`, so the two can't drift
  // apart; a parameter added before it would shift the index 4.
  const ask = (verb: string, args: Record<string, unknown>, project: string, call: Parameters<typeof answerOf>[4]) =>
    answerOf(context, verbs, verb, { args, project, actor: 'agent:' }, call);
  // Spread into both tools, so that a wish has the same optional fields whether it comes as `op`
  // or through the tool of its own.
  const wish = {
    instruments: Type.Optional(Type.Array(Type.String(), { description: 'Entries; the whole pack when left out' })),
    note: Type.Optional(Type.String({ description: 'One sentence for the user: why it is needed' })),
  };

  return [
    toolOf({
      name: 'tessik_library',
      category: 'read',
      description: {
        zh: '查资源库。op：list（level 是 pack 或 instrument，query、families、installed、sort、limit；没装的也列出）、details（pack）、plan（pack：要下载多少、有没有条款）、verify（pack）、favorites、recents、missing（工程缺的音源）、audit、credits、usage、locations、jobs、requests。install、installMissing、repair 只向用户提出请求，由用户决定。',
        en: 'Asks the sound library. op: list (level pack or instrument, query, families, installed, sort, limit; also what is not installed), details (pack), plan (pack: how much to download, and whether there are terms), verify (pack), favorites, recents, missing (sounds that the song lacks), audit, credits, usage, locations, jobs, requests. install, installMissing and repair only ask the user, who decides.',
      },
      fields: {
        op: Type.String(),
        level: Type.Optional(oneOf('pack', 'instrument')),
        query: Type.Optional(Type.String()),
        families: Type.Optional(Type.Array(Type.String())),
        installed: Type.Optional(Type.Boolean()),
        sort: Type.Optional(oneOf('name', 'size', 'recent')),
        limit: Type.Optional(Type.Integer({ minimum: 1, maximum: 1000 })),
        pack: Type.Optional(Type.String()),
        entry: Type.Optional(Type.String()),
        ...wish,
      },
      // `op` becomes the verb and isn't repeated among the arguments; `limit` is taken out to get
      // its default and then put back. So `{ op: 'list', query: 'harp' }` asks `list` with `{
      // query: 'harp', limit: 40 }`.
      run: ({ id }, { op, limit = 40, ...args }, call): Promise<LibraryReply> => ask(op, { ...args, limit }, id, call),
    }),
    toolOf({
      name: 'tessik_install_asset',
      category: 'edit',
      description: {
        zh: '请用户安装资源库目录里的一个音源包（pack 和 instruments 照 tessik_library 的 list 给的写）。它不会下载：用户在资源库里看到请求，自己决定。requested 表示已提出，installed 表示早就装好，可以直接用 tessik_mount_asset。',
        en: 'Asks the user to install a pack of sounds from the catalog (pack and instruments as list of tessik_library gives them). It downloads nothing: the user sees the request in the library and decides. "requested" means that it was asked, "installed" that it is there already and tessik_mount_asset can use it.',
      },
      fields: { pack: Type.String(), ...wish },
      run: ({ id }, args, call): Promise<LibraryReply> => ask('install', args, id, call),
    }),
  ];
}
