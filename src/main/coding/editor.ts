/*
 * Starts the VS Code server for a page, opens the desktop program, and keeps the user's folders
 * and consent in the configuration. Each change loads the configuration afresh and saves a copy
 * with its own fields replaced. start gives the address that the editor's frame loads, with the
 * server's token, the folder and the window's secret in its query.
 */
import { once } from 'node:events';
import { statSync } from 'node:fs';
import { basename, isAbsolute } from 'node:path';
import type { CodingStatus } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { type AppWindow, openOutside, origins } from '@lumivane/runtime';
import spawn from 'cross-spawn';
import { loadConfig, saveConfig } from '../config/index.ts';
import { hostSecret } from './guest.ts';
import { desktopProgram, editorEnvironment, findCli } from './installed.ts';
import { isRunning, log, startServer } from './server.ts';

export { stopCoding } from './server.ts';

const LICENSE_URL = 'https://code.visualstudio.com/license/server';
const MAX_RECENT = 12;

/**
 * False also for relative paths, and for paths that are gone or can't be read, where statSync
 * throws.
 */
function isFolder(path: unknown): path is string {
  try {
    return typeof path === 'string' && isAbsolute(path) && statSync(path).isDirectory();
  } catch {
    return false;
  }
}

/**
 * Reads the configuration itself unless given one. Folders that no longer exist are left out, and
 * the next save drops them from the stored list too.
 */
const recentOf = ({ codingRecent } = loadConfig()) =>
  Array.isArray(codingRecent) ? codingRecent.filter(isFolder) : [];

export function remember(folder: string): void {
  const config = loadConfig();
  // The Set keeps the first of equal entries, so a folder opened again moves to the front: b
  // before [a, b] gives [b, a].
  const codingRecent = [...new Set([folder, ...recentOf(config)])].slice(0, MAX_RECENT);
  saveConfig({ ...config, codingFolder: folder, codingRecent });
}

export function forget(folder: string): void {
  const config = loadConfig();
  if (config.codingFolder === folder) delete config.codingFolder;
  saveConfig({ ...config, codingRecent: recentOf(config).filter((each) => each !== folder) });
}

export function status(): CodingStatus {
  const config = loadConfig();
  return {
    cli: findCli(),
    accepted: config.codingAccepted === true,
    running: isRunning(),
    folder: isFolder(config.codingFolder) ? config.codingFolder : null,
    recent: recentOf(config).map((path) => ({ path, name: basename(path) || path })),
    licenseUrl: LICENSE_URL,
    log: log.slice(-40),
  };
}

export async function start(host: AppWindow | null | undefined, options: { accept?: boolean; folder?: string | null }) {
  const cli = findCli();
  if (!cli) throw new Error(tx('没有找到 VS Code。请先安装 VS Code（code.visualstudio.com）'));
  if (options.accept === true) saveConfig({ ...loadConfig(), codingAccepted: true });
  // Read again after the save above, so consent given now and consent given earlier pass the same
  // check. Nothing is started without it.
  if (loadConfig().codingAccepted !== true) throw new Error(tx('需要先同意 VS Code 服务端许可条款'));
  const query = new URLSearchParams({ tkn: await startServer(cli) });
  // Only an absent folder falls back to the last one; null opens the editor without a folder.
  const { folder = loadConfig().codingFolder } = options;
  if (isFolder(folder)) {
    remember(folder);
    query.set('folder', folder);
  }
  if (host) query.set('host', hostSecret(host));
  return `${origins.editor}/?${query}`;
}

export async function openDesktop(folder?: string): Promise<void> {
  const cli = findCli();
  if (!cli) throw new Error(tx('没有找到 VS Code'));
  if (folder && !isFolder(folder)) throw new Error(tx('文件夹不在了'));
  // Detached, without shared streams and unreferenced below, the editor doesn't keep this process
  // running and can outlive it.
  const options = { detached: true, stdio: 'ignore', env: editorEnvironment() } as const;
  const editor = spawn(desktopProgram(cli) ?? cli, folder ? [folder] : [], options);
  editor.unref();
  // Rejects if the program can't be started, because once also listens for an error event.
  await once(editor, 'spawn');
}

export const openLicense = (): Promise<void> => openOutside(LICENSE_URL);
