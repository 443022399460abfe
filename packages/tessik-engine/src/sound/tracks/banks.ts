import { readFileSync } from 'node:fs';
import { type BasicPreset, BasicSoundBank, SoundBankLoader } from 'spessasynth_core';
import { presetOf } from '../../samplers/index.ts';
import { builtInBank, choosePreset, DRUMS, type Preset } from '../instruments/index.ts';
import type { Program } from '../plan/index.ts';

type Loaded = Preset & { sound: BasicPreset };

/** Sound banks of one thread, each read once. Compressed samples are decoded at their first note. */
export class Banks {
  private readonly banks = new Map<string, Loaded[]>();
  private readonly sampled = new Map<string, BasicPreset>();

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

  /** A bank that is lost or broken is replaced by the one that comes with the engine. */
  preset(program: Program): BasicPreset | undefined {
    const { sampled } = program;
    if (sampled) {
      const preset = this.sampled.get(sampled.key) ?? presetOf(sampled);
      this.sampled.set(sampled.key, preset);
      return preset;
    }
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
