import { stat } from 'node:fs/promises';
import { Aliases } from './aliases.ts';
import { type BankFolder, readBankFolder, versionOfVoice } from './folder.ts';
import { readLicense, type VoiceLicense } from './license.ts';

/** What a recorded voice says of itself. */
export interface VoiceDescription extends Omit<BankFolder, 'entries' | 'affixes'> {
  /** Empty for one whose names nobody can read. */
  languages: string[];
  license?: VoiceLicense;
  /** Of all its recordings. */
  bytes: number;
}

/** As it is to be named where its sound is published. */
export const creditOf = ({ name, author, license }: VoiceDescription): string =>
  [author && author !== name ? `${name} (${author})` : name, license?.label].filter(Boolean).join(', ');

async function describe(path: string): Promise<VoiceDescription | undefined> {
  const folder = await readBankFolder(path);
  if (!folder) return undefined;
  const { entries: _, affixes: __, ...description } = folder;
  const aliases = new Aliases(folder);
  const language = aliases.isChinese ? 'zh' : 'ja';
  const license = readLicense(folder.terms ?? '');
  const files = new Set([...folder.entries.values()].map(({ file }) => file));
  const sizes = await Promise.all([...files].map((file) => stat(file).then(({ size }) => size)));
  return {
    ...description,
    languages: aliases.isReadable ? [language] : [],
    ...(license && { license }),
    bytes: sizes.reduce((sum, size) => sum + size, 0),
  };
}

const known = new Map<string, { version: string | undefined; description: Promise<VoiceDescription | undefined> }>();

/** Undefined for a folder without a voice. */
export function describeVoice(path: string): Promise<VoiceDescription | undefined> {
  const version = versionOfVoice(path);
  const before = known.get(path);
  if (before && before.version === version) return before.description;
  const description = describe(path).catch(() => undefined);
  known.set(path, { version, description });
  return description;
}
