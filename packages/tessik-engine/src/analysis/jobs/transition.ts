/*
 * Synthesizes sounds that lead into a bar line or follow it, and returns them as 24-bit stereo WAV
 * bytes. One path adds up a voice for each requested style, the other scatters echoes of a given
 * sound and turns them round. Both build left and right separately with different noise, and both
 * end in the same step, which fades the edges and interleaves. Voices keep phase, noise and filter
 * state between calls, so they must be asked for each sample once and in order.
 */
import type { TransitionStyle } from '@lumivane/core/music';
import { resample } from '../../material/index.ts';
import { encodeWav } from '../../signal/index.ts';
import { monoOf, type Pieces, type Place, readPieces, readSound } from './read.ts';

/** What sounds after the bar line at most. */
export const TAIL_SECONDS = 2.5;

/** The same noise each time. */
function noiseSource(seed: number): () => number {
  // An xorshift generator on 32 bits. The seed must not be 0, since shifts and exclusive ors would
  // keep it there.
  let state = seed;
  return () => {
    state ^= state << 13;
    state ^= state >>> 17;
    state ^= state << 5;
    // Read as unsigned, the state gives values from -1 up to just below 1.
    return (state >>> 0) / 2 ** 31 - 1;
  };
}

/** A resonant filter whose frequency may change with every sample (Chamberlin's state-variable filter). */
class SweptFilter {
  /**
   * Both values carry over from sample to sample, so each voice and channel needs a filter of its
   * own.
   */
  low = 0;
  band = 0;

  next(input: number, hz: number, sampleRate: number, damping: number): this {
    // Holding hz to a sixth of the sample rate keeps f at 2 * sin(π / 6) = 1 or below; higher
    // values could make the feedback run away.
    const f = 2 * Math.sin((Math.PI * Math.min(hz, sampleRate / 6)) / sampleRate);
    this.low += f * this.band;
    this.band += f * (input - this.low - damping * this.band);
    return this;
  }
}

/**
 * Equal shares are equal musical intervals: halfway from 250 to 7000 Hz is about 1323 Hz, not
 * 3625.
 */
const sweep = (from: number, to: number, share: number) => from * (to / from) ** share;

/** One channel of a sound; `time` is 0 on the bar line, and `lead` the length before it. */
type Voice = (sampleRate: number, lead: number, seed: number) => (time: number) => number;

const VOICES: Record<TransitionStyle, Voice> = {
  riser(sampleRate, lead, seed) {
    const noise = noiseSource(seed);
    const filter = new SweptFilter();
    return (time) => {
      // Runs from 0 at the start of the lead to 1 on the bar line, and drives both loudness and
      // filter frequency.
      const share = 1 + time / lead;
      if (time >= 0) return 0;
      return 0.5 * share ** 2 * filter.next(noise(), sweep(250, 7000, share), sampleRate, 0.35).band;
    };
  },
  reverse(sampleRate, lead, seed) {
    const noise = noiseSource(seed);
    const filter = new SweptFilter();
    return (time) => {
      const input = noise();
      const { low } = filter.next(input, 5000, sampleRate, 1);
      // Input minus low pass leaves the bright part of the noise. The level grows from exp(-5),
      // about 0.007, to full on the bar line.
      return time >= 0 ? 0 : 0.3 * Math.exp((5 * time) / lead) * (input - low);
    };
  },
  impact(sampleRate, _, seed) {
    const noise = noiseSource(seed);
    const filter = new SweptFilter();
    let phase = 0;
    return (time) => {
      if (time < 0) return 0;
      // The frequency falls from 98 towards 38 Hz. Adding up the phase keeps the wave unbroken;
      // multiplying the current frequency by the time would give wrong pitches.
      phase += (2 * Math.PI * (38 + 60 * Math.exp(-time * 18))) / sampleRate;
      const { low } = filter.next(noise(), 2500 * Math.exp(-time * 3) + 80, sampleRate, 1);
      return 0.55 * Math.sin(phase) * Math.exp(-time * 2.6) + 0.45 * low * Math.exp(-time * 5);
    };
  },
  sweep(sampleRate, _, seed) {
    const noise = noiseSource(seed);
    const filter = new SweptFilter();
    return (time) => {
      if (time < 0) return 0;
      const share = time / TAIL_SECONDS;
      // The squared factor reaches 0 at TAIL_SECONDS, just where the rendered sound ends.
      return 0.5 * (1 - share) ** 2 * filter.next(noise(), sweep(7000, 200, share), sampleRate, 0.5).band;
    };
  },
  drop(sampleRate) {
    let phase = 0;
    return (time) => {
      if (time < 0) return 0;
      // Glides from 160 to 32 Hz in 1.4 seconds and then stays there.
      phase += (2 * Math.PI * sweep(160, 32, Math.min(1, time / 1.4))) / sampleRate;
      return 0.6 * Math.sin(phase) * Math.exp(-time * 1.6);
    };
  },
};

export interface TransitionJob {
  styles: TransitionStyle[];
  /** Seconds before the bar line. */
  lead: number;
  sampleRate: number;
}

const EDGE_SECONDS = 0.004;

function written(channels: Float32Array[], sampleRate: number): Uint8Array {
  const [left, right] = channels;
  const samples = new Float32Array(left.length * 2);
  const edge = EDGE_SECONDS * sampleRate;
  for (let i = 0; i < left.length; i++) {
    // The first and last samples become 0 and full level is reached after 4 ms, 192 samples at
    // 48000 Hz, so the cut edges don't click.
    const fade = Math.min(1, i / edge, (left.length - 1 - i) / edge);
    samples[i * 2] = left[i] * fade;
    samples[i * 2 + 1] = right[i] * fade;
  }
  return encodeWav(samples, { sampleRate }, { bitDepth: 24 });
}

/** Noise and tones that lead over a bar line. */
export function transitionSound({ styles, lead, sampleRate }: TransitionJob): Uint8Array {
  const frames = Math.round((lead + TAIL_SECONDS) * sampleRate);
  const start = Math.round(lead * sampleRate);
  const channels = [1, 2].map((channel) => {
    // Seeds differ by channel, which makes the noise wide, and by position in the list. They are
    // fixed, so the same job gives the same sound.
    const voices = styles.map((style, index) => VOICES[style](sampleRate, lead, 0x2545f491 * channel + 977 * index));
    return Float32Array.from({ length: frames }, (_, i) => {
      const time = (i - start) / sampleRate;
      return voices.reduce((sum, voice) => sum + voice(time), 0);
    });
  });
  return written(channels, sampleRate);
}

export interface ReverseEchoJob {
  sound: Place | Pieces;
  lead: number;
  sampleRate: number;
}

/** The echo of a short sound, backwards: it swells into it. */
export async function reverseEcho({ sound: source, lead, sampleRate }: ReverseEchoJob): Promise<Uint8Array> {
  const sound = 'pieces' in source ? readPieces(source) : await readSound(source);
  const [word] = resample([monoOf(sound.channels)], sound.sampleRate, sampleRate);
  const frames = Math.round(lead * sampleRate);
  const results = [1, 2].map((channel) => {
    const noise = noiseSource(0x1234567 * channel);
    const result = new Float32Array(frames);
    // Some thousand single echoes are as dense as a room.
    for (let count = 0; count < 1500; count++) {
      const delay = Math.floor(((noise() + 1) / 2) * frames);
      // Either sign, and falling to exp(-4), about 0.018, for the latest echoes.
      const gain = noise() * Math.exp((-4 * delay) / frames) * 0.08;
      for (let i = 0; i < word.length && delay + i < frames; i++) result[delay + i] += word[i] * gain;
    }
    // Reversing puts the shortest delays at the end, so the swell is loudest where the sound
    // itself is to begin. That sound is not part of the result.
    return result.reverse();
  });
  return written(results, sampleRate);
}
