// Git converts what it stores as the attribute files say, and cannot always convert it back: a picture marked as text
// loses bytes, mixed line ends become one kind. Only `info/attributes` overrules those files, and that one is the user's.
import { mkdir, rm, writeFile } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { type GitCtx, gitLine } from '../../../git/index.ts';
import { updateIndex } from './temp-index.ts';

const NO_CONVERSION = '* -text -crlf -eol -ident -filter !working-tree-encoding\n';

const quoted = (value: string) => `"${value.replace(/[\\"]/g, '\\$&')}"`;

const QUESTIONS = ['--show-object-format', '--absolute-git-dir', '--git-common-dir', '--show-toplevel'];

/** What `addVerbatim` must know of the repository. */
export const layoutOf = (ctx: GitCtx): Promise<string> => gitLine(ctx, ['rev-parse', ...QUESTIONS]);

/** Adds files with their bytes as they are, through a stand-in for the repository that shares its objects and settings. */
export async function addVerbatim(ctx: GitCtx, layout: string, paths: string[]): Promise<void> {
  const [format, gitDir, common = '', ...top] = layout.split('\n');
  const own = (name: string) => resolve(ctx.cwd, common, name);
  const config = [
    '[core]\nrepositoryformatversion = 1',
    `[extensions]\nobjectformat = ${format}`,
    `[include]\npath = ${quoted(own('config'))}\n`,
  ];
  const commonDir = `${ctx.index}.verbatim`;
  const clear = () => rm(commonDir, { recursive: true, force: true });
  try {
    await clear();
    for (const folder of ['info', 'refs']) await mkdir(join(commonDir, folder), { recursive: true });
    await writeFile(join(commonDir, 'config'), config.join('\n'));
    await writeFile(join(commonDir, 'info', 'attributes'), NO_CONVERSION);
    const standIn = { ...ctx, gitDir, workTree: top.join('\n'), commonDir, objectDir: own('objects') };
    await updateIndex(standIn, ['--add', '--replace', '--remove'], paths);
  } finally {
    await clear();
  }
}
