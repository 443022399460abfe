import { homedir } from 'node:os';
import type { AppToolDecl } from '@lumivane/ai/library-tools';
import type { ImageBlock, TextBlock } from '@lumivane/ai/messages';
import { mt } from '@lumivane/core/i18n';
import type { AppWindow } from '@lumivane/runtime';
import { argumentsText } from '../../guard/index.ts';
import { orAnotherWindow } from '../../window-list/index.ts';
import { replyContent, runInRenderer } from '../page-calls/index.ts';
import { importNeedsConfirm, importPaths, readImports } from './imports.ts';

type Args = Record<string, unknown>;
type Content = (TextBlock | ImageBlock)[];

export interface AppToolOptions {
  sid: string;
  /** The folder that relative import paths begin at. */
  root(): string | undefined;
  /** The call comes from an outside agent. */
  external?: boolean;
  /** It may remember cards from before the window was opened. */
  remembers?: boolean;
  /** Fails when the call may not run; with `confirm` the user must be asked. */
  approve(
    card: { tool: string; title: string; detail: string },
    args: Args,
    confirm?: boolean,
    /** What it would read of this computer. */
    files?: string[],
  ): Promise<void>;
}

const SCREENSHOT_WIDTH = 1600;
/** Arguments that name something in the library. */
const REFERENCES = ['set', 'to_set', 'map', 'node', 'nodes', 'parent_node', 'card', 'source', 'sources', 'ops'];

async function screenshot(window: AppWindow): Promise<Content> {
  const [{ default: sharp }, captured] = await Promise.all([import('sharp'), window.capture()]);
  const { width, height } = await sharp(captured).metadata();
  const png = await sharp(captured).resize({ width: SCREENSHOT_WIDTH, withoutEnlargement: true }).png().toBuffer();
  return [
    { type: 'text', text: mt(`窗口 ${width}×${height}`, `Window ${width}×${height}`) },
    { type: 'image', data: png.toString('base64'), mimeType: 'image/png' },
  ];
}

const sensitiveWarning = (paths: string[]): string =>
  [
    mt('⚠ 家目录以外或敏感位置的文件：', '⚠ Files outside the home folder or in a sensitive location:'),
    ...paths,
    '\n',
  ].join('\n');

/** What the ids in a call stand for. */
async function targetsOf(window: AppWindow, sid: string, args: Args, signal?: AbortSignal): Promise<string> {
  if (!REFERENCES.some((name) => args[name])) return '';
  const reply = await runInRenderer(window, sid, 'app_targets', args, signal);
  return reply.ok && reply.text ? `${reply.text}\n\n` : '';
}

/** Runs one library tool in a window, after approval if it changes anything. */
export async function execAppTool(
  window: AppWindow,
  decl: AppToolDecl,
  given: unknown,
  signal: AbortSignal | undefined,
  { sid, root, external, remembers, approve }: AppToolOptions,
): Promise<Content> {
  if (decl.name === 'app_screenshot') return screenshot(orAnotherWindow(window));

  const args: Args = { ...(given as Args | undefined) };
  const paths = decl.name === 'app_import_source' ? await importPaths(args, root()) : undefined;
  const sensitive = paths && external ? await importNeedsConfirm(paths, homedir()) : [];
  if (paths) {
    delete args.path;
    // Only files that were checked here reach the page, whatever else a caller sends along.
    delete args.files;
    args.paths = paths;
  }

  const title = decl.write?.(args);
  if (title) {
    const confirm = sensitive.length > 0;
    const targets = await targetsOf(window, sid, args, signal);
    const detail = (confirm ? sensitiveWarning(sensitive) : '') + targets + argumentsText(args);
    await approve({ tool: decl.name, title, detail }, args, confirm, paths);
  }

  const sent = { ...args, remembers, ...(paths && { paths: undefined, files: await readImports(paths) }) };
  return replyContent(await runInRenderer(window, sid, decl.name, sent, signal));
}
