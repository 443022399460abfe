import { tx } from '@lumivane/core/i18n';
import { type Issue, type MusicToolReply, TessikError } from '@lumivane/core/music';
import { currentProject, musicErrorText, reportMusicError, useMusicSession } from './store.ts';

export interface ToolOptions {
  /** Shows no failure. */
  quiet?: boolean;
  onError?: (message: string) => void;
  signal?: AbortSignal;
  onProgress?: (progress: { fraction: number; text?: string }) => void;
}

export type ToolAnswer<T> = { ok: true; r: T } | { ok: false; code: string; message: string; issues: Issue[] };

const CANCELLED = new Set(['cancelled', 'separate.cancelled']);

/** What to say of a request that no engine could take. */
export const unansweredText = (): string => tx('引擎还没准备好，请等一会儿再试。');

/** Runs an engine tool on the open project, and tells how it went. */
export async function tryProjectTool<Name extends string>(
  name: Name,
  args: Record<string, unknown> = {},
  { signal, onProgress }: ToolOptions = {},
): Promise<ToolAnswer<MusicToolReply<Name>> | undefined> {
  const project = currentProject();
  // A recorded session answers what it knows, and refuses edits itself.
  if (!project || useMusicSession.getState().conn !== 'ready') return undefined;
  try {
    return {
      ok: true,
      r: (await project.tool(name, args, { actor: 'human', signal, onProgress })) as MusicToolReply<Name>,
    };
  } catch (error) {
    const { code, issues } = error instanceof TessikError ? error : new TessikError('error', '');
    return { ok: false, code, message: musicErrorText(error), issues };
  }
}

/** The tool's reply; nothing after a failure, which is shown unless told otherwise. */
export async function runProjectTool<Name extends string>(
  name: Name,
  args: Record<string, unknown> = {},
  options: ToolOptions = {},
): Promise<MusicToolReply<Name> | undefined> {
  const answer = await tryProjectTool(name, args, options);
  if (answer?.ok) return answer.r;
  if (!answer) {
    if (!options.quiet && !options.signal?.aborted) reportMusicError(unansweredText());
    return undefined;
  }
  options.onError?.(answer.message);
  if (!options.quiet && !CANCELLED.has(answer.code)) reportMusicError(answer.message);
  return undefined;
}

/** One request of the open project. */
export async function musicRequest<T = unknown>(
  method: string,
  params: Record<string, unknown> = {},
  { quiet = false }: { quiet?: boolean } = {},
): Promise<T | undefined> {
  try {
    return (await currentProject()?.call(method, params)) as T | undefined;
  } catch (error) {
    if (!quiet) reportMusicError(error);
    return undefined;
  }
}

/** The engine's stage tool. */
export async function stageRequest<T = Record<string, unknown>>(
  args: { action: string } & Record<string, unknown>,
  { quiet = false }: { quiet?: boolean } = {},
): Promise<T | undefined> {
  try {
    return (await currentProject()?.stage(args, 'human')) as T | undefined;
  } catch (error) {
    if (!quiet) reportMusicError(error);
    return undefined;
  }
}
