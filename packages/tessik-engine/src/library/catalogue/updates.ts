import { mkdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { fetchOverProxy, isSigned, readUpTo, TooLarge } from '@lumivane/downloads';
import type { Context } from '../../engine/index.ts';
import { type Release, readRelease } from './release.ts';

type Place = Pick<Context, 'options' | 'ports'>;

/** The outcome of a look for a newer catalogue. */
export type Update =
  | { result: 'updated'; release: Release }
  | { result: 'up-to-date' }
  /** `reason` is for people. */
  | { result: 'offline' | 'rejected'; reason: { zh: string; en: string } };

const LARGEST = 20_000_000;
const LARGEST_SIGNATURE = 1000;
const PATIENCE_MS = 60_000;

const REASONS = {
  address: { zh: '只支持 https 地址', en: 'Only https addresses are supported' },
  size: { zh: '文件太大', en: 'The file is too large' },
  signature: { zh: '签名不对', en: 'Its signature is wrong' },
  content: { zh: '内容不是有效的目录', en: 'It isn’t a valid catalog' },
};

async function download(address: string, most: number): Promise<Buffer> {
  const answer = await fetchOverProxy(address, { signal: AbortSignal.timeout(PATIENCE_MS) });
  if (!answer.ok || !answer.body) throw new Error(`HTTP ${answer.status}`);
  return readUpTo(most, answer);
}

const rejected = (reason: keyof typeof REASONS): Update => ({ result: 'rejected', reason: REASONS[reason] });

/** Holds the signature in its first line, and then the very bytes that it is for. */
const fileIn = ({ options }: Pick<Context, 'options'>) => join(options.libraryRoot, 'catalogue.signed');

/** The newer catalogue that was taken on, unless its signature or its content is broken. */
export async function storedRelease(context: Pick<Context, 'options'>, keys: readonly string[]) {
  const stored = await readFile(fileIn(context)).catch(() => undefined);
  const end = stored?.indexOf('\n') ?? -1;
  if (!stored || end < 0) return undefined;
  const content = stored.subarray(end + 1);
  return isSigned(content, stored.toString('latin1', 0, end), keys) ? readRelease(content) : undefined;
}

/** Looks for a catalogue that is newer than `serial`, and keeps it. Its signature lies at the same address with `.sig`. */
export async function update(
  context: Place,
  { url, serial, keys, reach }: { url: string; serial: number; keys: readonly string[]; reach(url: string): string },
): Promise<Update> {
  const address = URL.parse(url);
  if (address?.protocol !== 'https:') return rejected('address');
  const signatureAddress = new URL(address);
  signatureAddress.pathname += '.sig';
  let content: Buffer;
  let signature: string;
  try {
    content = await download(reach(address.href), LARGEST);
    signature = (await download(reach(signatureAddress.href), LARGEST_SIGNATURE)).toString('latin1').trim();
  } catch (error) {
    if (error instanceof TooLarge) return rejected('size');
    const { message, cause } = error as Error;
    const reason = cause instanceof Error ? cause.message || message : message;
    return { result: 'offline', reason: { zh: reason, en: reason } };
  }
  if (!isSigned(content, signature, keys)) return rejected('signature');
  const release = readRelease(content);
  if (!release) return rejected('content');
  if (release.serial <= serial) return { result: 'up-to-date' };
  await mkdir(context.options.libraryRoot, { recursive: true });
  await context.ports.save(fileIn(context), Buffer.concat([Buffer.from(`${signature.replace(/\s/g, '')}\n`), content]));
  return { result: 'updated', release };
}

/** Lets the catalogue that comes with the engine hold again. */
export const dropRelease = (context: Pick<Context, 'options'>): Promise<void> => rm(fileIn(context), { force: true });
