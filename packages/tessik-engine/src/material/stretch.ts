const WINDOW = 2048;
const HOP = WINDOW / 2;
/** How far a piece may be moved to continue the one before smoothly. */
const SEARCH = 480;
const COARSE = 8;

const hann = Float32Array.from({ length: WINDOW }, (_, i) => 0.5 - 0.5 * Math.cos((2 * Math.PI * i) / WINDOW));

/** Where in the source a frame of the result lies. */
function sourceAt(anchors: readonly [result: number, source: number][], frame: number): number {
  let index = 0;
  while (index < anchors.length - 2 && anchors[index + 1][0] <= frame) index++;
  const [fromResult, fromSource] = anchors[index];
  const [toResult, toSource] = anchors[index + 1];
  return fromSource + ((frame - fromResult) * (toSource - fromSource)) / Math.max(toResult - fromResult, 1);
}

function likeness(samples: Float32Array, a: number, b: number, step: number): number {
  let product = 0;
  let power = 1e-9;
  for (let i = 0; i < HOP; i += step) {
    const x = samples[a + i] ?? 0;
    const y = samples[b + i] ?? 0;
    product += x * y;
    power += y * y;
  }
  return product / Math.sqrt(power);
}

/** The place near `wanted` whose sound continues that at `natural` best. */
function bestPlace(samples: Float32Array, natural: number, wanted: number): number {
  const search = (around: number, reach: number, step: number) => {
    let best = around;
    let highest = Number.NEGATIVE_INFINITY;
    for (let place = around - reach; place <= around + reach; place += step) {
      const value = likeness(samples, natural, place, step === 1 ? 2 : COARSE);
      if (value <= highest) continue;
      highest = value;
      best = place;
    }
    return best;
  };
  return search(search(wanted, SEARCH, COARSE), COARSE, 1);
}

/**
 * Bends sound to another speed, or several, and keeps its pitch (WSOLA). The anchors say which frames of the result
 * and of the source belong together.
 */
export function stretch(
  channels: Float32Array[],
  anchors: readonly [result: number, source: number][],
): Float32Array[] {
  const length = anchors.at(-1)![0];
  const results = channels.map(() => new Float32Array(length));
  const mono = new Float32Array(channels[0].length);
  for (const channel of channels) for (let i = 0; i < mono.length; i++) mono[i] += channel[i] / channels.length;
  let natural = Math.round(sourceAt(anchors, 0)) - HOP;
  for (let start = -HOP; start < length; start += HOP) {
    const wanted = Math.round(sourceAt(anchors, Math.max(start, 0))) + Math.min(start, 0);
    // At the same speed nothing is to be cut.
    const place = Math.abs(wanted - natural) <= 1 ? natural : bestPlace(mono, natural, wanted);
    for (const [index, samples] of channels.entries()) {
      const result = results[index];
      for (let i = Math.max(0, -start); i < WINDOW && start + i < length; i++) {
        result[start + i] += (samples[place + i] ?? 0) * hann[i];
      }
    }
    natural = place + HOP;
  }
  return results;
}
