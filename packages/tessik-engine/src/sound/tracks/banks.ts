import { readFileSync } from 'node:fs';
import { type BasicPreset, BasicSoundBank, SoundBankLoader } from 'spessasynth_core';
import type { Patch, Sampled } from '../../samplers/index.ts';
import { builtInBank, choosePreset, DRUMS, type Preset, type Program } from '../instruments/index.ts';
import { Pages } from '../sampler/index.ts';

type Loaded = Preset & { sound: BasicPreset };

/** Sound banks and samples of one thread, each read once. Compressed samples are decoded at their first note. */
export class Banks {
  readonly pages = new Pages();
  private readonly banks = new Map<string, Loaded[]>();
  private readonly patches = new Map<string, { patch: Patch; materials: Sampled['materials'] }>();

  /** Resolves when compressed banks can be played. */
  static ready(): Promise<unknown> {
    return BasicSoundBank.isSF3DecoderReady;
  }

  private bank(path: string): Loaded[] {
    const known = this.banks.get(path);
    if (known) return known;
    const { presets } = SoundBankLoader.fromArrayBuffer(new Uint8Array(readFileSync(path)).buffer);
    const loaded = presets.map((sound) => {
      const { name, program, bankMSB, isDrum } = sound;
      return { sound, name, program, bank: isDrum ? DRUMS : bankMSB };
    });
    this.banks.set(path, loaded);
    return loaded;
  }

  /** An instrument made of samples, with those that are decoded; more may join them. */
  sampled({ key, text, materials }: Sampled): { patch: Patch; materials: Sampled['materials'] } {
    const known = this.patches.get(key) ?? { patch: JSON.parse(Buffer.from(text).toString()), materials: {} };
    this.patches.set(key, known);
    Object.assign(known.materials, materials);
    return known;
  }

  /** Further samples of an instrument that is known. */
  grow(key: string, materials: Sampled['materials']): void {
    Object.assign(this.patches.get(key)?.materials ?? {}, materials);
  }

  /** Reads what a note needs, so that it doesn't wait when its time has come. */
  prepare(program: Program, pitch: number, velocity: number): void {
    const { sampled } = program;
    if (!sampled) {
      for (const { sample } of this.preset(program)?.getVoiceParameters(pitch, velocity) ?? []) sample.getAudioData();
      return;
    }
    const { patch, materials } = this.sampled(sampled);
    for (const { lowKey, highKey, lowVelocity = 0, highVelocity = 127, path } of patch.regions) {
      const sounds = pitch >= lowKey && pitch <= highKey && velocity >= lowVelocity && velocity <= highVelocity;
      const material = sounds && materials[path];
      if (material) this.pages.page(material, 0);
    }
  }

  /** A bank that is lost or broken is replaced by the one that comes with the engine. */
  preset(program: Program): BasicPreset | undefined {
    if (program.bank) {
      try {
        return choosePreset(this.bank(program.bank), program)?.sound;
      } catch {
        this.banks.set(program.bank, this.bank(builtInBank()));
      }
    }
    return choosePreset(this.bank(builtInBank()), program)?.sound;
  }
}
