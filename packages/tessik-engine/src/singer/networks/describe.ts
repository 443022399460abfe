import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { isRecord, listOf } from '@lumivane/core/formats';
import type { VoiceDescription } from '../about.ts';
import { readAbout, readLicense } from '../bank/index.ts';
import { speakerName, speakersIn } from './bank.ts';
import { dictionariesIn } from './dictionary.ts';
import { fileIn, readSettings, readText, type Settings } from './settings.ts';

/** The user's lanes that only some singers follow, and what says so. */
const LANES = {
  breathiness: 'use_breathiness_embed',
  voicing: 'use_voicing_embed',
  tension: 'use_tension_embed',
  gender: 'use_key_shift_embed',
};

/** What people call the speakers. */
function speakersOf(config: Settings, character: Settings): VoiceDescription['speakers'] {
  const names = listOf(character.subbanks).filter(isRecord);
  return speakersIn(config).map((named, index) => {
    const name = speakerName(named);
    const { color } = names.find(({ suffix }) => typeof suffix === 'string' && speakerName(suffix) === name) ?? {};
    const label = typeof color === 'string' && color.trim() !== '' ? color : name;
    return { name, label, ...(index === 0 && { isDefault: true }) };
  });
}

/** By the dictionaries' names; else by sounds that only one language has. */
async function languagesOf(path: string, config: Settings): Promise<string[]> {
  const named = (await dictionariesIn(path)).flatMap(({ language }) => language || []);
  if (named.length > 0) return named;
  const sounds = new Set((await readText(fileIn(path, path, config.phonemes, 'phonemes'))).match(/[\w/]+/g));
  if (sounds.has('iang') || sounds.has('zh')) return ['zh'];
  return sounds.has('ky') || sounds.has('cl') ? ['ja'] : [];
}

async function bytesIn(folder: string): Promise<number> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  const files = entries.filter((entry) => entry.isFile());
  const sizes = await Promise.all(files.map(({ parentPath, name }) => stat(join(parentPath, name))));
  return sizes.reduce((sum, { size }) => sum + size, 0);
}

/** What a singer of trained networks says of itself. Its networks are only opened when it sings. */
export async function describeNetworks(path: string): Promise<VoiceDescription> {
  const [config, character] = await Promise.all(
    // What is wrong with a file is told when the singer is to sing.
    ['dsconfig.yaml', 'character.yaml'].map((name) => readSettings(join(path, name)).catch((): Settings => ({}))),
  );
  const about = await readAbout(path);
  const license = readLicense(about.terms ?? '');
  const lanes = Object.entries(LANES).map(([lane, flag]) => [lane, config[flag] === true]);
  return {
    ...about,
    type: 'diffsinger',
    languages: await languagesOf(path, config).catch(() => []),
    speakers: speakersOf(config, character),
    capabilities: {
      params: { pitch: true, pitch_abs: true, loudness: true, ...Object.fromEntries(lanes), intonation: false },
      modes: ['normal'],
    },
    ...(license && { license }),
    bytes: await bytesIn(path),
  };
}
