/*
 * Lists, reads and receives files on the computer that a bot works on. Reads and listings go
 * straight to that computer's file system, while an upload comes in chunks that gather in the
 * host's `uploads` map. The first chunk comes without an id and gets one back, later chunks bring
 * that id, and the one marked `done` has all of them joined and written to the bot's own folder.
 */
import type { BotCard, BotId } from '@lumivane/core/bots';
import { recordOf } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import type { Computer } from '../ports/index.ts';
import { botOf, currentLibrary, type Engine, ownBotOf } from './engine.ts';
import { HostError, idOf, numberOf, textOf } from './params.ts';
import type { Handlers } from './requests.ts';

const PATH = 4000;
const MB = 1024 * 1024;
/** One chunk of an upload, or one read. */
const CHUNK = 4 * MB;
const UPLOAD = 200 * MB;
const UPLOAD_EXPIRY = 10 * 60_000;

export interface Upload {
  botId: BotId;
  device: string;
  name: string;
  parts: Uint8Array[];
  size: number;
  /** When the last chunk came. */
  at: number;
}

function computerOf(host: Engine, botId: unknown): { bot: BotCard; computer: Computer } {
  const { bot } = ownBotOf(currentLibrary(host), idOf(botId));
  return { bot, computer: host.ports.computer(bot.computer) };
}

/** A name that can only lie in the folder itself, parted at its last dot. */
function partsOf(name: string): [string, string] {
  // Everything up to the last slash or backslash goes, so `a\b/c:1.txt` becomes `c_1.txt`.
  const clean = name
    .replace(/^.*[\\/]/, '')
    .replace(/[\p{Cc}:*?"<>|]/gu, '_')
    .trim();
  // Names of nothing but dots, or with nothing left, would point at a folder, so they become
  // `file`.
  const safe = /^\.*$/.test(clean) ? 'file' : clean;
  const dot = safe.lastIndexOf('.');
  // `a.tar.gz` is parted into `a.tar` and `.gz`, while `.env` has its dot at 0 and stays whole.
  return dot > 0 ? [safe.slice(0, dot), safe.slice(dot)] : [safe, ''];
}

/**
 * `size` has to be the sum of the parts' lengths: less makes `set` throw, more leaves zeros at the
 * end.
 */
function joined(parts: Uint8Array[], size: number): Uint8Array {
  const bytes = new Uint8Array(size);
  let at = 0;
  for (const part of parts) {
    bytes.set(part, at);
    at += part.length;
  }
  return bytes;
}

/** Puts a file into the bot's uploads under a name that is free. */
async function saveUpload(host: Engine, botId: BotId, name: string, bytes: Uint8Array): Promise<string> {
  const { fs } = computerOf(host, botId).computer;
  const { own } = await fs.roots(botId);
  const folder = `${own}/uploads`;
  const taken = new Set((await fs.list(folder, botId).catch(() => [])).map((entry) => entry.name));
  const [base, extension] = partsOf(name);
  let free = base + extension;
  // With `a.txt` and `a (1).txt` taken, this ends at `a (2).txt`.
  for (let i = 1; taken.has(free); i++) free = `${base} (${i})${extension}`;
  await fs.write(`${folder}/${free}`, bytes, botId);
  return `uploads/${free}`;
}

export const fileRequests: Handlers = {
  'files.list'(host, { botId, path }) {
    const { bot, computer } = computerOf(host, botId);
    return computer.fs.list(textOf(path, PATH), bot.id);
  },

  'files.read'(host, { botId, path, raw, range }) {
    const { bot, computer } = computerOf(host, botId);
    const file = textOf(path, PATH);
    const { offset, length } = recordOf(raw);
    // Negative or missing numbers become 0 and 3.7 becomes 3.
    const whole = (value: unknown) => Math.max(0, Math.floor(numberOf(value) ?? 0));
    if (raw !== undefined) {
      const part = { offset: whole(offset), length: Math.min(CHUNK, whole(length)) };
      return computer.fs.bytes(file, part, bot.id);
    }
    const { offset: from, limit } = recordOf(range);
    const lines = {
      ...(from !== undefined && { offset: whole(from) }),
      ...(limit !== undefined && { limit: whole(limit) }),
    };
    return computer.fs.read(file, lines, bot.id);
  },

  async 'files.put'(host, { botId, bytes, name, upload: given, done }, { device }) {
    if (!(bytes instanceof Uint8Array) || bytes.length > CHUNK) throw new HostError('invalid', 'bytes');
    const { uploads, ports } = host;
    const now = ports.clock.now();
    // No timer clears uploads that were given up; they go when the next chunk of whichever upload
    // comes.
    for (const [id, { at }] of uploads) if (now - at > UPLOAD_EXPIRY) uploads.delete(id);

    const bot = idOf(botId);
    botOf(currentLibrary(host), bot);
    const id = given === undefined ? `up${ports.newId()}` : textOf(given, 64);
    if (given === undefined)
      uploads.set(id, { botId: bot, device, name: textOf(name, 300), parts: [], size: 0, at: now });
    const upload = uploads.get(id);
    // An unknown id fails here too, as its device is undefined.
    if (upload?.device !== device || upload.botId !== bot)
      throw new HostError('not-found', tx('上传过期了，请重新上传'));
    upload.size += bytes.length;
    upload.at = now;
    // Fifty full chunks are exactly 200 MB and still pass.
    if (upload.size > UPLOAD) {
      uploads.delete(id);
      throw new HostError('invalid', tx('文件太大了（最多 {n}MB）', { n: UPLOAD / MB }));
    }
    upload.parts.push(bytes);
    if (done !== true) return { upload: id };
    // Gone before the save begins, so a late chunk with this id gets `not-found`.
    uploads.delete(id);
    return { upload: id, path: await saveUpload(host, bot, upload.name, joined(upload.parts, upload.size)) };
  },
};
