/*
 * Streams a web response into a file in a bot's folders and reports where it landed, its size and
 * its type. The path is resolved and checked before a request goes out, and again once the file
 * name is known. The bytes go through writeInto, so a failed or oversized transfer leaves the
 * former file at the target as it was.
 */
import { statSync } from 'node:fs';
import { join } from 'node:path';
import type { Computer } from '@lumivane/ai/bots/ports';
import { BOT_MAX } from '@lumivane/core/bots';
import { mt } from '@lumivane/core/i18n';
import { uploadName } from '../../disk-names/index.ts';
import { fetchGuarded } from '../web/index.ts';
import { writeInto } from './files.ts';
import { locate, writable } from './folders.ts';

const tooLarge = () => {
  const megabytes = Math.round(BOT_MAX.downloadBytes / 1_048_576);
  return new Error(
    mt(`文件超过 ${megabytes} MB，没有下载`, `The file is larger than ${megabytes} MB and was not downloaded`),
  );
};

/**
 * Takes the last path segment, percent-decoded: /a/b%20c.pdf hands "b c.pdf" to uploadName. A
 * trailing slash or a malformed escape leaves the name empty, and "download" is used.
 */
function nameIn(address: string): string {
  let name = '';
  try {
    name = decodeURIComponent(new URL(address).pathname.split('/').at(-1) ?? '');
  } catch {}
  const { base, ext } = uploadName(name || 'download');
  return base + ext;
}

const isFolder = (path: string) => statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false;

/** Fetches a file into a bot's folders, piece by piece, and never more than the limit. */
export const download: Computer['download'] = async (bot, { url, path }, signal) => {
  const wanted = locate(path, bot);
  writable(wanted.real, path);
  const { response, finalUrl } = await fetchGuarded(url, signal);
  const reader = response.body?.getReader();
  try {
    if (!response.ok)
      throw new Error(mt(`下载失败：HTTP ${response.status}`, `Download failed: HTTP ${response.status}`));
    // A missing header counts as 0 and passes, so the loop below also counts the bytes that really
    // arrive.
    if (Number(response.headers.get('content-length')) > BOT_MAX.downloadBytes) throw tooLarge();
    const intoFolder = /[\\/]$/.test(path) || isFolder(wanted.real);
    const { real, root } = intoFolder ? locate(join(wanted.real, nameIn(finalUrl)), bot) : wanted;
    let size = 0;
    await writeInto({ real: writable(real, path), root, path }, async (file) => {
      for (let piece = await reader?.read(); piece && !piece.done; piece = await reader?.read()) {
        size += piece.value.length;
        if (size > BOT_MAX.downloadBytes) throw tooLarge();
        await file.writeFile(piece.value);
      }
    });
    const mime = response.headers.get('content-type')?.split(';')[0]?.trim() || 'application/octet-stream';
    return { path: real, size, mime, finalUrl };
  } finally {
    // Refusals come through here with the body still unread, and cancelling ends that transfer.
    await reader?.cancel().catch(() => {});
  }
};
