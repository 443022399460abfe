/*
 * Sorts synth sounds into families by program number and bank, and gives the texts that name
 * sounds, instruments and languages. FAMILIES is the table behind it: `inFamily` tests a sound
 * against one entry, `soundsOf` filters the engine's list with it, and `familyOf` goes the other
 * way, from a track's setting to its family. Labels are functions, so the text is looked up when
 * it is shown and not when the module loads.
 */
import { getLang, tx } from '@lumivane/core/i18n';
import type { Asset, InstrumentSetting } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';

/** General MIDI orders its sounds in families of eight; drums have a bank of their own. */
const FAMILY = 8;
export const DRUMS = 128;

export interface SoundFamily {
  id: string;
  label: () => string;
  first: number;
  /** What people mean by the family's name, where that isn't the first one. */
  usual?: number;
  bank?: number;
}

/**
 * The program ranges don't overlap, so their order doesn't affect which family is found. Programs
 * 120 to 127 belong to none of them.
 */
export const FAMILIES: readonly SoundFamily[] = [
  { id: 'drums', label: () => tx('鼓'), first: 0, bank: DRUMS },
  { id: 'bass', label: () => tx('贝斯'), first: 32 },
  { id: 'piano', label: () => tx('钢琴'), first: 0 },
  { id: 'guitar', label: () => tx('吉他'), first: 24 },
  { id: 'organ', label: () => tx('风琴'), first: 16 },
  { id: 'strings', label: () => tx('弦乐'), first: 48 },
  { id: 'solo-strings', label: () => tx('弦乐独奏'), first: 40 },
  { id: 'brass', label: () => tx('铜管'), first: 56 },
  { id: 'reed', label: () => tx('簧管'), first: 64 },
  { id: 'pipe', label: () => tx('笛'), first: 72, usual: 73 },
  { id: 'mallets', label: () => tx('钟琴与木琴'), first: 8 },
  { id: 'lead', label: () => tx('合成主音'), first: 80 },
  { id: 'pad', label: () => tx('合成铺底'), first: 88 },
  { id: 'texture', label: () => tx('合成氛围'), first: 96 },
  { id: 'ethnic', label: () => tx('民族乐器'), first: 104 },
  { id: 'percussion', label: () => tx('打击乐'), first: 112 },
];

/** Families of sounds from elsewhere. */
const OTHERS: Record<string, () => string> = {
  'electric-piano': () => tx('电钢'),
  woodwind: () => tx('木管'),
  synth: () => tx('合成器'),
  'pitched-percussion': () => tx('音高打击'),
  amp: () => tx('箱头与箱体'),
  vocal: () => tx('人声'),
  effects: () => tx('音效'),
  other: () => tx('其他'),
};

/**
 * An id in neither table is shown as it stands. The `hasOwn` test keeps an id such as
 * "constructor" from reaching what objects inherit.
 */
export const familyLabel = (id: string): string =>
  FAMILIES.find((family) => family.id === id)?.label() ?? (Object.hasOwn(OTHERS, id) ? OTHERS[id]() : id);

export interface Sound {
  name: string;
  program: number;
  bank?: number;
}

/**
 * Drums are matched by bank alone, whatever the program. For the others the program decides: 33
 * falls in 32 to 39 and is a bass, while 33 in bank 128 is a drum sound.
 */
const inFamily = ({ first, bank = 0 }: SoundFamily, sound: { program?: number; bank?: number }) => {
  const isDrums = (sound.bank ?? 0) === DRUMS;
  if (bank === DRUMS || isDrums) return isDrums && bank === DRUMS;
  return sound.program !== undefined && sound.program >= first && sound.program < first + FAMILY;
};

/** The family's sounds as the engine lists them; none when it doesn't list any. */
export async function soundsOf(project: ProjectClient, family: SoundFamily): Promise<Sound[]> {
  if (!project.supports('assets.list')) return [];
  // A failed request counts as an empty list, so callers needn't catch anything from it.
  const listed = await project.listAssets({ builtin: true, types: ['synth'] }).catch(() => ({ assets: [] as Asset[] }));
  return (listed.assets ?? []).flatMap((asset) =>
    asset.type === 'synth' && asset.program !== undefined && inFamily(family, asset)
      ? { name: asset.name, program: asset.program, ...(asset.bank && { bank: asset.bank }) }
      : [],
  );
}

/**
 * Tries the usual program, then the first sound given, then makes one up from the family. For
 * `pipe` with no sounds that is program 73 under the family's label.
 */
export const usualSound = ({ label, first, usual = first, bank }: SoundFamily, sounds: readonly Sound[] = []): Sound =>
  sounds.find(({ program }) => program === usual) ??
  sounds[0] ?? { name: label(), program: usual, ...(bank && { bank }) };

export const settingOf = ({ name, program, bank }: Sound): InstrumentSetting => ({
  engine: 'synth',
  preset: name,
  program,
  ...(bank !== undefined && { bank }),
});

/**
 * Gives undefined for other engines, and for a synth program outside of the families.
 */
export const familyOf = (instrument: InstrumentSetting | undefined): SoundFamily | undefined =>
  instrument?.engine === 'synth' ? FAMILIES.find((family) => inFamily(family, instrument)) : undefined;

/** What a track's head says of its sound. */
export function instrumentText(instrument: InstrumentSetting | undefined): string {
  if (!instrument) return tx('没有乐器');
  const { preset, asset } = instrument;
  if (instrument.engine === 'sampler') return tx('采样器');
  // Drops the folders, with either kind of slash, and the last extension: "a/b/Grand.v2.sf2"
  // becomes "Grand.v2".
  const file = asset?.path.replace(/^.*[/\\]/, '').replace(/\.[^.]+$/, '');
  if (preset ?? file) return preset ?? file ?? '';
  return familyOf(instrument)?.label() ?? tx('内置音色');
}

/** A language that a voice sings, as the interface calls it. */
export function languageLabel(code: string): string {
  try {
    // `of` throws a RangeError on a malformed code; the code itself is then shown.
    return new Intl.DisplayNames(getLang(), { type: 'language' }).of(code) ?? code;
  } catch {
    return code;
  }
}
