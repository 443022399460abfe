import { isUtf8 } from 'node:buffer';
import { tx } from '@lumivane/core/i18n';
import { decodeText } from '@lumivane/core/text';
import { findSettings, type GitSettings } from './settings.ts';
import { type GitCtx, type GitOptions, type GitRes, start, text } from './start.ts';

/** These neither convert a file's content nor change a ref, so they can start no filter and no hook. */
const HARMLESS =
  /^(?:rev-parse|rev-list|for-each-ref|check-ignore|check-attr|config|init|cat-file (?:commit|--batch)) /;

/** The text of a patch, in which each file's part is written as the file is. */
export const patchText = ({ out }: GitRes): string =>
  isUtf8(out)
    ? out.toString()
    : out
        .toString('latin1')
        .split(/^(?=diff --git )/m)
        .map((part) => decodeText(Buffer.from(part, 'latin1')))
        .join('');

const errorOf = (cmd: string, { code, err }: GitRes) =>
  new Error(tx('git {cmd} 失败（{code}）：{err}', { cmd, code, err: err.trim().slice(0, 300) }));

/** Never rejects. */
export async function git(ctx: GitCtx, args: string[], options: GitOptions = {}): Promise<GitRes> {
  const { timeout, signal } = options;
  if (ctx.filters || HARMLESS.test(`${args[0]} ${args[1]} `)) return start(ctx, ctx.filters ?? [], args, options);
  const settings = await findSettings(ctx, { timeout, signal });
  return 'filters' in settings ? start(ctx, settings.filters, args, options) : settings;
}

/** The output of a command that must succeed. */
export async function gitOk(ctx: GitCtx, args: string[], options?: GitOptions): Promise<string> {
  const result = await git(ctx, args, options);
  if (result.code !== 0) throw errorOf(args[0]!, result);
  return text(result);
}

/** The same without the final line break, for an id or a path. */
export const gitLine = async (ctx: GitCtx, args: string[], options?: GitOptions): Promise<string> =>
  (await gitOk(ctx, args, options)).replace(/\n$/, '');

/** The output, or null when git fails for any reason. */
export const gitOut = (ctx: GitCtx, args: string[], options?: GitOptions): Promise<string | null> =>
  gitOk(ctx, args, options).catch(() => null);

/** The settings that hold in a folder. */
export async function settingsOf(ctx: GitCtx): Promise<GitSettings> {
  const settings = await findSettings(ctx);
  if ('filters' in settings) return settings;
  throw errorOf('config', settings);
}
