import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { isAbsolute, join, parse, relative, resolve } from 'node:path';
import type { BotId } from '@lumivane/core/bots';
import { mt } from '@lumivane/core/i18n';
import { getFolder } from '@lumivane/runtime';
import { resolvedVaultRoot } from '../../library/index.ts';
import { isInside, notBotDir, realOf } from '../../workspace/index.ts';

/** The default work folders' parent. An isolated instance never writes into the real home folder. */
export const botsHome = (): string => join(process.env.KQ_USER_DATA || homedir(), 'Lumivane Bots');
/** Its name stays when the language changes. */
export const sharedFolder = (): string => join(botsHome(), '共享');
/** Kept short, since the path of a socket in it has few bytes. */
export const temporaryFolder = (bot: BotId): string => join(botsHome(), '.tmp', bot);
const storeFolder = () => join(getFolder('userData'), 'bots');

const CREDENTIALS = [
  ...['.ssh', '.codex', '.claude', '.claude.json', '.aws', '.gnupg', '.netrc', '.docker', '.kube'],
  ...['.config/gh', '.config/gcloud', 'Library/Keychains'],
];

const keyOf = (path: string) => (process.platform === 'linux' ? path : path.toLowerCase());
export const within = (path: string, root: string): boolean => isInside(keyOf(path), keyOf(root));

/** A folder that does not exist yet; it is not made. */
export function defaultWorkspace(name: string): string {
  const clean = name
    .replace(/[\u0000-\u001f"<>:/\\|?*]/g, '_')
    .replace(/^[.\s]+|[.\s]+$/g, '')
    .slice(0, 60);
  const base = clean || 'Bot';
  for (let n = 1; ; n++) {
    const folder = join(botsHome(), n === 1 ? base : `${base} ${n}`);
    if (!existsSync(folder) && folder !== sharedFolder()) return folder;
  }
}

/** Lies in a place of keys and logins, or holds one. */
function holdsCredentials(path: string): boolean {
  const home = realOf(homedir());
  if (within(path, home) && /^\.claude/i.test(relative(home, path))) return true;
  return CREDENTIALS.some((name) => {
    const place = realOf(join(home, name));
    return within(path, place) || within(place, path);
  });
}

/** Whether a folder may be a bot's own: nothing that holds more than the bot's work. */
export function workspaceOk(path: string, library = resolvedVaultRoot()): boolean {
  if (!path || !isAbsolute(path)) return false;
  const real = realOf(path);
  const [vault, data, home] = [library, getFolder('userData'), botsHome()].map(realOf) as [string, string, string];
  const held = [parse(resolve(path)).root, realOf(homedir()), vault, data, home];
  if (held.some((folder) => within(folder, real)) || holdsCredentials(real)) return false;
  return !within(real, vault) && (!within(real, data) || within(real, home));
}

export function extraReadOk(path: string, library = resolvedVaultRoot()): boolean {
  if (!path || !isAbsolute(path)) return false;
  const real = realOf(path);
  const held = [parse(resolve(path)).root, homedir(), library, getFolder('userData')].map(realOf);
  return !held.some((folder) => within(folder, real)) && !holdsCredentials(real);
}

interface Registration {
  own: string;
  read: string[];
}

const registered = new Map<BotId, Registration>();

export const outside = (path: string): Error =>
  new Error(mt(`路径不在 Bot 的工作文件夹里：${path}`, `Path is outside the Bot's folders: ${path}`));

/** Registers a bot's folders. One that was made to point at the home folder or the library loses them. */
export async function bindBot(bot: BotId, { workspace, extraRead = [] }: { workspace: string; extraRead?: string[] }) {
  if (!workspaceOk(workspace)) {
    registered.delete(bot);
    return;
  }
  registered.set(bot, { own: resolve(workspace), read: extraRead.filter((path) => extraReadOk(path)) });
  for (const folder of [workspace, sharedFolder()]) await mkdir(folder, { recursive: true });
}

export const unbindBot = (bot: BotId): void => void registered.delete(bot);

export function registrationOf(bot: BotId): Registration {
  const found = registered.get(bot);
  if (found) return found;
  throw new Error(mt(`电脑上还没登记这个 Bot：${bot}`, `This Bot is not registered on the computer yet: ${bot}`));
}

/** As real paths. */
export const rootsOf = (bot: BotId): { own: string; shared: string } => ({
  own: realOf(registrationOf(bot).own),
  shared: realOf(sharedFolder()),
});

/** Where a bot's path leads, which must be in its own folder or the shared one. */
export function locate(path: string, bot: BotId): { real: string; root: string } {
  const { own, shared } = rootsOf(bot);
  const real = realOf(resolve(own, path));
  const root = [own, shared].find((folder) => within(real, folder));
  if (root) return { real, root };
  throw outside(path);
}

/** In some bot's folders; null elsewhere. */
export function inBotRoots(path: string): string | null {
  if (!isAbsolute(path)) return null;
  const real = realOf(path);
  const roots = [...[...registered.values()].map(({ own }) => own), sharedFolder()].map(realOf);
  return roots.some((root) => within(real, root)) ? real : null;
}

/** What bots are made of is not theirs to write, however their folders were chosen. */
export function writable(real: string, path: string): string {
  notBotDir(real, path);
  if (!within(real, realOf(storeFolder()))) return real;
  throw new Error(mt(`不能写 Bot 的文件夹：${path}`, `Bot folders cannot be written to: ${path}`));
}
