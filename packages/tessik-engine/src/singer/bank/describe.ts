/*
 * Sums up a recorded voice from its settings and texts: the recordings' names decide its language,
 * and file sizes are added up without reading a sound. A folder without usable entries gives
 * undefined.
 */
import { stat } from 'node:fs/promises';
import type { VoiceDescription } from '../about.ts';
import { VOCAL_CAPABILITIES } from '../capabilities.ts';
import { Aliases } from './aliases.ts';
import { readBankFolder } from './folder.ts';
import { readLicense } from './license.ts';

export async function describeRecorded(path: string): Promise<VoiceDescription | undefined> {
  const folder = await readBankFolder(path);
  if (!folder) return undefined;
  const { entries: _, affixes: __, ...about } = folder;
  const aliases = new Aliases(folder);
  const language = aliases.isChinese ? 'zh' : 'ja';
  const license = readLicense(folder.terms ?? '');
  // Many entries may cut their sounds from one file, which counts once: three aliases in a file of
  // 2 MB add 2 MB.
  const files = new Set([...folder.entries.values()].map(({ file }) => file));
  const sizes = await Promise.all([...files].map((file) => stat(file).then(({ size }) => size)));
  return {
    ...about,
    type: 'utau',
    languages: aliases.isReadable ? [language] : [],
    speakers: [],
    capabilities: VOCAL_CAPABILITIES,
    ...(license && { license }),
    bytes: sizes.reduce((sum, size) => sum + size, 0),
  };
}
